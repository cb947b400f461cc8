import type { ProductionRequest } from '../../contract/preparation.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Step } from './work.ts';

/** Opens the order for a module of the product, or returns the one that is still good. `body` has the `module`. */
export const openRequest: Step<ProductionRequest> = async () => {
  throw refuse('商品准备功能尚未开放', 503);
};
