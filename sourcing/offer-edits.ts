/*
 * Applies the seller's changes to a preview and derives again all that depends on them. `revise`
 * merges the patch into a new content object, has `revisedRow` settle the price of each SKU, then
 * passes the result through `findings` and `withSelection`. A change that isn't acceptable is
 * refused by throwing, so the caller keeps the preview it had.
 */
import { isGiven } from '../contract/payload.ts';
import type {
  PreviewPatch,
  SkuPatch,
  SourcingContent,
  SourcingPreview,
  SourcingRow,
} from '../contract/sourcing/preview.ts';
import { refuse } from '../platform/refusal.ts';
import { findings } from './offer-faults.ts';
import { withSelection } from './plan-pictures.ts';
import { isSameAmount, sellingPrice } from './selling-price.ts';
import { inOneLine } from './spec-texts.ts';

/** The preview with what the seller has changed of it as a whole, with new prices, errors and pictures for its plan. */
export function revise(preview: SourcingContent, patch: PreviewPatch = {}): SourcingPreview {
  // Only a field that is undefined keeps its old value. A null in the patch replaces it.
  const {
    image_mode = preview.image_mode,
    brand_adopted = preview.brand_adopted,
    qualification_adopted = preview.qualification_adopted,
    category_path = preview.category_path,
    bundle = preview.bundle,
    bundle_quantities = preview.bundle_quantities,
    skus,
  } = patch;
  // Any choice of the seller holds for this offer alone. A page that sends the whole preview back has none to tell.
  const hasNoChoice = patch.image_mode === undefined || patch.image_mode_inherited === true;
  // Patches are matched to rows by position, so a list of another length could change the wrong
  // SKU.
  if (skus && skus.length !== preview.skus.length)
    throw refuse('SKU数量对不上，请从“采集历史”重新打开这款商品');
  if (image_mode !== null && image_mode !== 'product' && image_mode !== 'reference')
    throw refuse('请选择有效的图片用途');
  const content: SourcingContent = {
    ...preview,
    image_mode,
    image_mode_inherited: preview.image_mode_inherited && hasNoChoice,
    brand_adopted,
    qualification_adopted,
    category_path: categoryPath(category_path),
    bundle,
    bundle_quantities,
    skus: preview.skus.map((row, index) => revisedRow(row, skus?.[index] ?? {})),
  };
  return withSelection({ ...content, ...findings(content) });
}

/** The levels of a category as all pages write them. */
export function categoryPath(path: string): string {
  // Empty levels are kept: "A>B>" becomes three levels with an empty last one, which
  // `contentFaults` reports.
  return path
    .split(/[→>]/)
    .map(level => level.trim())
    .join(' → ');
}

function revisedRow(row: SourcingRow, patch: SkuPatch): SourcingRow {
  // A page may send back values that haven't changed, so only a different amount counts as new.
  const isNew = (name: 'cost' | 'shipping_fee' | 'multiplier' | 'price') =>
    patch[name] !== undefined && !isSameAmount(patch[name], row[name]);
  const hasNewBasis = isNew('cost') || isNew('shipping_fee') || isNew('multiplier');
  // A new cost, fee or multiplier would overwrite the price typed by hand, so it needs
  // `replace_manual_price`.
  if (hasNewBasis && row.manual_price && !patch.replace_manual_price)
    throw refuse('手填售价需明确授权后才能重算');

  const {
    cost = row.cost,
    shipping_fee = row.shipping_fee,
    multiplier = row.multiplier,
    stock = row.stock,
    source_specs = row.source_specs,
    specification = row.specification,
    value1 = row.value1,
    value2 = row.value2,
    note = row.note,
  } = patch;
  const next: SourcingRow = {
    ...row,
    cost,
    shipping_fee,
    multiplier,
    stock,
    source_specs,
    specification: inOneLine(specification),
    value1: inOneLine(value1),
    value2: inOneLine(value2),
    note: inOneLine(note),
  };
  // A typed price counts only while its basis stays the same. When cost and price both change, the
  // price is calculated and the typed one ignored.
  if (!hasNewBasis && isNew('price') && isGiven(patch.price))
    return { ...next, price: patch.price ?? null, manual_price: true };
  if (!hasNewBasis && row.manual_price) return next;
  return { ...next, price: sellingPrice(next), manual_price: false };
}
