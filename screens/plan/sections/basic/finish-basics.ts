import type { OpenProduct } from '../../open-product/index.ts';
import { saveAttributes } from '../../open-product/save-attributes.ts';
import { factsFilled } from './attributes-from-facts.ts';
import { confirmCompleteSkus } from './skus/edit-and-confirm-skus.ts';

/**
 * Takes over all that the seller sees on the page of the basics, when they go on from there. Answers false when something
 * wasn't stored. It stays on the page then, and `place` shows why.
 */
export async function finishBasics(product: OpenProduct, place: string): Promise<boolean> {
  await factsFilled(product);
  if (!(await confirmCompleteSkus(product, place))) return false;
  if (product.state().unsaved.attributes && !(await saveAttributes(product, place))) return false;
  // The next page says what follows.
  product.tell(place, null);
  return true;
}
