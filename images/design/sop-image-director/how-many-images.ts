/*
 * Settles how many main, detail and SKU images a product gets, and holds a list of images to those
 * numbers. One path takes the numbers from an earlier contract, or from defaults for a confirmed
 * plan, and returns a new contract whose total is the sum of its parts. The other counts real
 * images by kind and compares each count with that contract. Neither path changes its arguments,
 * and a wrong number ends in a thrown refusal.
 */
import type {
  CountContract,
  CountSource,
  ImageCounts,
  ImageInProduction,
  ImageKind,
} from '../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { skuIdentity } from '../../../contract/products/confirmed-facts.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';

/** The plan that a seller has confirmed gets a contract even when nobody has asked for numbers. */
const CONFIRMED_PLAN = 'confirmed_product_plan';
/** There is one image for each SKU of the product. */
const FOLLOWS_SKUS = 'current_confirmed_skus';
/**
 * With no earlier contract, a confirmed plan for 2 SKUs gets 10 + 13 + 2 = 25 images.
 */
const MAIN = 10;
const DETAIL = 13;
/** Of main images, and of detail images. No listing shows more. */
const MOST = 100;

/**
 * Written into a contract that brings no list of its own; the counting below doesn't read it.
 */
const EXCLUSIONS = [
  'source_photo',
  'thumbnail',
  'style_reference',
  'background',
  'local_draft',
  'quality_rejected',
  'superseded',
  'legacy_scene_card',
];

export interface CountRequest {
  skus?: DraftSku[];
  contract?: CountContract | null;
  source?: Partial<CountSource> | null;
}

/** The numbers of images that a product gets. Null when its plan has promised none. */
export function resolveCountContract({ skus = [], contract, source }: CountRequest): CountContract | null {
  // What the caller says about the source goes before what the contract remembers.
  const kind = source?.kind ?? contract?.source?.kind;
  if (!contract && kind !== CONFIRMED_PLAN) return null;

  const follows = source?.current_sku === true || contract?.source?.current_sku === true;
  // The NaN is harmless: a total is compared only when the contract brought its own numbers.
  const promised = contract?.final_delivery ?? { main: MAIN, detail: DETAIL, sku: skus.length, total: NaN };
  const [main, detail] = [Number(promised.main), Number(promised.detail)];
  if (![main, detail].every(count => isCount(count, 1) && count <= MOST))
    throw refuse(`图片数量有误：主图和详情图各要 1 至 ${MOST} 张`);

  const sku_policy = contract?.sku_policy ?? FOLLOWS_SKUS;
  // A contract with another SKU policy keeps its promised number, however many SKUs there are now.
  const changed = sku_policy === FOLLOWS_SKUS && Number(promised.sku) !== skus.length;
  if (changed && !follows)
    throw refuse(`图片规划是按 ${promised.sku} 个SKU做的，现在有 ${skus.length} 个。请重新规划图片`);
  const sku = changed ? skus.length : Number(promised.sku);
  const total = main + detail + sku;
  // After a change the old total has to differ, so it isn't compared: 10 + 13 + 2 = 25 becomes 10
  // + 13 + 1 = 24.
  if (!isCount(sku, 0) || (contract?.final_delivery && !changed && Number(promised.total) !== total))
    throw refuse('图片数量有误：各类图片相加与总数不符');

  return {
    version: 1,
    source: sourceOf({ ...contract?.source, ...filled(source) }, kind, follows, skus),
    final_delivery: { main, detail, sku, total },
    sku_policy,
    exclusions: [...new Set(contract?.exclusions ?? EXCLUSIONS)],
    production: { local_final: 0, scene_card_child: 0 },
  };
}

/** Counts the images. Refuses them when they are not what the contract promises; the message begins with the label. */
export function validateCounts(
  contract: CountContract,
  images: Pick<ImageInProduction, 'kind' | 'scene_card' | 'scene_cards'>[],
  label = '图片规划',
): ImageCounts {
  if (!contract?.final_delivery) throw refuse(`${label}不完整，请重新规划图片`);
  if (!Array.isArray(images) || !images.every(image => Object.hasOwn(COUNTED, image?.kind)))
    throw refuse(`${label}里有不属于主图、详情图或SKU图的图片`);
  // Even an empty `scene_cards` list is refused, because an empty array is truthy.
  if (images.some(image => image.scene_card || image.scene_cards))
    throw refuse(`${label}里混入了场景卡，场景卡不能算作成品图`);
  const { local_final = 0, scene_card_child = 0 } = contract.production ?? {};
  if (local_final !== 0 || scene_card_child !== 0) throw refuse(`${label}把本地草图或场景卡算成了成品图`);

  // A copy, since the loop adds to it and `COUNTED` has to stay at zero.
  const counts: ImageCounts = { ...COUNTED, total: images.length };
  for (const { kind } of images) counts[kind] += 1;
  for (const key of ['main', 'detail', 'sku', 'total'] as const) {
    const promised = contract.final_delivery[key];
    // No conversion here: a promised '10' in quotes differs from 10.
    if (promised !== counts[key])
      throw refuse(`${label}数量不一致：${key}合同${promised}张，实际${counts[key]}张`);
  }
  return counts;
}

const COUNTED: Readonly<Record<ImageKind, 0>> = { main: 0, detail: 0, sku: 0 };

function isCount(value: number, least: number): boolean {
  return Number.isSafeInteger(value) && value >= least;
}

/**
 * Without this, an undefined member of the new source would wipe out the contract's value when
 * spread over it. Zero stays, so revision 0 survives.
 */
function filled<T extends object>(record: T | null | undefined): Partial<T> {
  const members = Object.entries(record ?? {}).filter(([, value]) => value !== undefined && value !== null);
  return Object.fromEntries(members) as Partial<T>;
}

/** With `current_sku`, the digest says for which SKUs the contract holds now. */
function sourceOf(
  { id, revision = null, digest }: Partial<CountSource>,
  kind = CONFIRMED_PLAN,
  follows: boolean,
  skus: DraftSku[],
): CountSource {
  const source = {
    kind,
    id: id ?? null,
    revision,
    ...(follows && ({ current_sku: true } satisfies Partial<CountSource>)),
  };
  if (digest && !follows) return { ...source, digest };
  // Sorted by id, so that the order in which the SKUs are listed doesn't change the digest.
  const sku_fingerprint = skus.map(skuIdentity).sort((a, b) => (String(a.id) < String(b.id) ? -1 : 1));
  return { ...source, digest: canonicalDigest({ kind, id: source.id, sku_fingerprint }) };
}
