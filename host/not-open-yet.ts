import { NOT_OPEN_YET } from '../contract/recognized-messages.ts';
import { Refusal } from '../platform/refusal.ts';

/** The host's commands that have no function yet. */
export const commandsNotOpenYet = {
  'sop.product_classification_recommend': () => unavailable('类目推荐'),
};

async function unavailable(feature: string): Promise<never> {
  throw new Refusal(`${feature}${NOT_OPEN_YET}`, { status: 503, code: 'not_open_yet' });
}
