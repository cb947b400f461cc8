import type { JobView } from '../../contract/jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Step } from './work.ts';

/** Takes over what was made for an order. `body` is the receipt of its producer. */
export const acceptReceipt: Step<JobView> = async () => {
  throw refuse('商品准备功能尚未开放', 503);
};
