import { same } from '../../kit/merge-changes.ts';
import { SAVE_LIMIT } from '../../kit/time-limit.ts';
import { settleTyping } from '../../kit/unsaved-texts.ts';
import type { OpenProduct } from './index.ts';

/** Where the page of the basics shows the outcome. */
export const ATTRIBUTES_PLACE = 'basic.attributes';
export const ATTRIBUTES_SAVED = { kind: 'success', text: '商品属性已保存' } as const;

/** Answers whether they are stored. `place` is where the page shows the outcome. */
export async function saveAttributes(product: OpenProduct, place = ATTRIBUTES_PLACE): Promise<boolean> {
  settleTyping();
  const { attributes: draft } = product.state().unsaved;
  if (!draft) {
    product.tell(place, { kind: 'success', text: '没有需要保存的修改' });
    return true;
  }
  const { edited: sent } = draft;
  // So the seller can also take a change back while it is being saved.
  product.keepInput({ attributes: { edited: sent, before: sent, isSaving: true } });
  const answer = await product.act(
    'sop.preparation_attributes_save',
    { attributes: sent },
    { place, saves: ['attributes'], limit: SAVE_LIMIT },
  );
  const { job, unsaved } = product.state();
  const { attributes: stored = [] } = job?.form ?? {};
  // Sometimes only the answer is lost.
  const isSaved = answer !== undefined || same(stored, sent);
  const before = isSaved ? stored : draft.before;
  const { edited } = unsaved.attributes ?? { edited: isSaved ? stored : sent };
  product.keepInput({ attributes: same(edited, before) ? undefined : { edited, before } });
  if (isSaved) product.tell(place, ATTRIBUTES_SAVED);
  return isSaved;
}
