import { matchRows } from '../../contract/images/sku-images-by-name.ts';
import type { Draft, DraftSku } from '../../contract/listings/drafts.ts';

/**
 * A SKU without an image takes the one that has its name, when only one can be meant. The only SKU of a product is what the
 * first main image shows. The same goes for a SKU whose image has come like this, and whose name has changed since. An image
 * that the seller has chosen stays.
 */
export function withOwnImages(draft: Draft): DraftSku[] | null {
  const { skus = [] } = draft.form;
  const isOpen = ({ image, named_image }: DraftSku) => !image || image === named_image;
  if (draft.assets.length === 0 || !skus.some(isOpen)) return null;
  const rows = matchRows(draft);
  const first = draft.assets.find(({ category }) => category === 'main')?.id;
  const isOnly = skus.length === 1;
  const next = skus.map((sku, index): DraftSku => {
    const { current = '', suggested: named = '', candidates = [] } = rows[index] ?? {};
    const isNamed = candidates.some(({ id }) => id === current);
    // It was the only SKU when it got the main image. That can show any of them now.
    if (!isOnly && !isNamed && current === first && current === sku.named_image)
      return { ...sku, image: '', named_image: '' };
    const suggested = named || (isOnly && first) || '';
    const isFree = !current || isOpen(sku);
    const isNew = suggested !== '' && suggested !== sku.named_image && suggested !== current;
    return isFree && isNew ? { ...sku, image: suggested, named_image: suggested } : sku;
  });
  return next.some((sku, index) => sku !== skus[index]) ? next : null;
}
