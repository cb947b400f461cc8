import { randomUUID } from 'node:crypto';
import { USUAL_STOCK } from '../contract/skus/new-sku.ts';
import type { OfferExtract, OfferSku } from '../contract/sourcing/offers.ts';
import type {
  ImageSummary,
  SourcingPreview,
  SourcingRow,
  SourcingSettings,
} from '../contract/sourcing/preview.ts';
import { costFor } from './costs.ts';
import { revise } from './offer-edits.ts';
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
