import { randomUUID } from 'node:crypto';
import { USUAL_STOCK } from '../contract/listings/drafts.ts';
import type { OfferExtract, OfferSku } from '../contract/sourcing/offers.ts';
import type {
  ImageSummary,
  PreviewPatch,
  SkuPatch,
  SourcingContent,
  SourcingPreview,
  SourcingRow,
  SourcingSettings,
} from '../contract/sourcing/preview.ts';
import { refuse } from '../platform/refusal.ts';
import { isGiven } from '../skus/tables/source-rows.ts';
import { isSameAmount, sellingPrice } from './amounts.ts';
import { costFor } from './costs.ts';
import { findings } from './findings.ts';
import { withSelection } from './plan-pictures.ts';
import { finalValues, inOneLine, normalizeSkuFacts, sourceSpecs } from './spec-texts.ts';

const ONLY_SKU = '默认';

/** Some SKUs are no goods: traders pay a difference, a fee or a deposit by them. */
const PAYMENT = /差价|补(?:差|邮|运费)|(?:运费|邮费|[定订]金)(?:专|链接)|^(?:运费|邮费|[定订]金)$/;

const NO_IMAGES: ImageSummary = {
  total: 0,
  saved: 0,
  failed: 0,
  limited: 0,
  ai_selected: 0,
  selected_counts: { primary: 0, sku: 0, detail: 0 },
};

/** An offer as the seller first sees it: every SKU with its cost and its price. */
export function prepare(
  offer: OfferExtract,
  // A sidecar that was never told a mode may leave it out.
  { multiplier, image_mode = null }: Pick<SourcingSettings, 'multiplier' | 'image_mode'>,
  record_id: string = randomUUID(),
): SourcingPreview {
  const skus = baseRows(offer, multiplier);
  const hasUnknownCost = skus.length > 1 && skus.some(({ cost }) => cost === null);
  return revise({
    record_id,
    source: offer,
    title: offer.title,
    source_url: offer.url,
    skus,
    images: [],
    image_summary: NO_IMAGES,
    missing: [...offer.missing, ...(hasUnknownCost ? (['per_sku_cost'] as const) : [])],
    omitted: skus.flatMap(({ active, specification }) =>
      active ? [] : `SKU“${specification}”不像商品，默认移出`,
    ),
    category_recommendations: [],
    image_mode,
    image_mode_inherited: image_mode !== null,
    brand_adopted: false,
    qualification_adopted: false,
    category_path: '',
    bundle: false,
    bundle_quantities: [1, 3, 5],
    row_overrides: {},
    can_undo: false,
  });
}

/** The preview with what the seller has changed of it as a whole, with new prices, errors and pictures for its plan. */
export function revise(preview: SourcingContent, patch: PreviewPatch = {}): SourcingPreview {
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
  return path
    .split(/[→>]/)
    .map(level => level.trim())
    .join(' → ');
}

function baseRows(offer: OfferExtract, multiplier: SourcingSettings['multiplier']): SourcingRow[] {
  const { specs, notes } = normalizeSkuFacts(offer);
  const ids = distinctIds(offer.skus);
  const isPayment = specs.map(values => PAYMENT.test(values.join(' ')));
  const hasGoods = isPayment.includes(false);
  return offer.skus.map((sku, index) => {
    const read = specs[index] ?? [];
    const values = read.length === 0 && offer.skus.length === 1 ? [ONLY_SKU] : read;
    const source_specs = sourceSpecs(sku);
    const specification = values.join(' ');
    const unit = inOneLine(sku.unit || offer.unit || offer.unit_label);
    return {
      id: ids[index] ?? '',
      source_specs: source_specs.length > 0 ? source_specs : values,
      ...finalValues(values),
      specification,
      ...costFor(offer, sku),
      shipping_fee: offer.shipping_fee,
      multiplier,
      stock: USUAL_STOCK,
      quantity: 1,
      active: !hasGoods || !isPayment[index],
      image_url: sku.image,
      image_name: '',
      price: null,
      manual_price: false,
      unit: specification.includes(unit) ? '' : unit,
      note: notes[index] ?? '',
    };
  });
}

/** What the seller changes of a row is kept by its id, so no two rows may share one. Pages repeat ids, or have none. */
function distinctIds(skus: OfferSku[]): string[] {
  const ids = new Set<string>();
  for (const [index, sku] of skus.entries()) {
    let id = sku.id || String(index + 1);
    while (ids.has(id)) id += `-${index + 1}`;
    ids.add(id);
  }
  return [...ids];
}

function revisedRow(row: SourcingRow, patch: SkuPatch): SourcingRow {
  const isNew = (name: 'cost' | 'shipping_fee' | 'multiplier' | 'price') =>
    patch[name] !== undefined && !isSameAmount(patch[name], row[name]);
  const hasNewBasis = isNew('cost') || isNew('shipping_fee') || isNew('multiplier');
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
  if (!hasNewBasis && isNew('price') && isGiven(patch.price))
    return { ...next, price: patch.price ?? null, manual_price: true };
  if (!hasNewBasis && row.manual_price) return next;
  return { ...next, price: sellingPrice(next), manual_price: false };
}
