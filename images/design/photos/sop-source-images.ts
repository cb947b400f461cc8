/*
 * Turns the attachments of a job into a frozen list of source photos and decides which of them an
 * order may use. `freezeSources` makes that list; `sourceImages` reads it back from an order, or
 * freezes the attachments when the order has none. Both bring the many words for a role down to
 * one `SourceImageRole` through the same map. `classify` works at the other end and writes the
 * seller's statements into the attachments, from which a later freeze takes them.
 * `imageDiagnostics` changes nothing and explains, by the same conditions that `sourceImages`
 * filters with, why a photo was left out.
 */
import {
  type ImageDiagnostics,
  type SourceImage,
  type SourceImageRole,
  STYLE_DOMAINS,
  type StyleDomain,
} from '../../../contract/images/source-images.ts';
import { LONGEST_UNIT } from '../../../contract/limits.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { Attachment, ReferenceBinding } from '../../../contract/products/attachments.ts';
import {
  isOpenOrder,
  type ProductionInput,
  type ProductionRequest,
} from '../../../contract/products/orders.ts';
import { isQualification } from '../../../contract/products/photos.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { refuse } from '../../../platform/refusal.ts';

export type ImageOrder = Pick<ProductionRequest, 'id' | 'state' | 'input_revision' | 'input'>;
/** A photo of an order, in its list of photos or among its attachments. */
type OrderedPhoto = Partial<Attachment> & Pick<Partial<SourceImage>, 'confirmed'>;
/**
 * Both fields or neither. The empty object lets callers spread the result without adding undefined
 * keys.
 */
type DepictedPair = Pick<SourceImage, 'depicted_quantity' | 'depicted_unit'>;

/** The roles of photos that show the product itself. */
export const anchorRoles: ReadonlySet<SourceImageRole> = new Set([
  'product_primary',
  'product_front',
  'product_back',
  'product_side',
  'product_detail',
]);

/**
 * `sku` and `unused` are in neither set, so `imageSnapshots` returns no photo with these roles.
 */
const STYLE_ROLES: ReadonlySet<SourceImageRole> = new Set([
  'style_reference',
  'reference',
  'white_bg',
  'detail',
]);

/** Each role with the words that templates and older records have for it. */
const ROLE_WORDS: Record<SourceImageRole, string[]> = {
  product_primary: ['产品主图'],
  product_front: ['产品正面'],
  product_back: ['产品背面'],
  product_side: ['产品侧面'],
  product_detail: ['产品细节'],
  style_reference: [
    'main_reference',
    'detail_reference',
    'sku_reference',
    '主图参考',
    '详情参考',
    'SKU参考',
    '风格参考',
  ],
  reference: ['参考图'],
  white_bg: ['白底图'],
  detail: ['详情图'],
  sku: ['SKU图'],
  unused: ['不用于本次生成', '不使用'],
};

/**
 * Each role is also a word for itself, so stored roles and template words take the same lookup:
 * `主图参考` and `style_reference` both give `style_reference`. A Map is needed because a plain object
 * would also find inherited names such as `constructor`.
 */
const ROLES = new Map<unknown, SourceImageRole>(
  (Object.keys(ROLE_WORDS) as SourceImageRole[]).flatMap(role =>
    [role, ...ROLE_WORDS[role]].map(word => [word, role] as const),
  ),
);

/** How many pieces a photo shows, and in which unit. Nothing when neither is given. */
export function depictedOf(image: { depicted_quantity?: unknown; depicted_unit?: unknown }): DepictedPair {
  const { depicted_quantity: quantity, depicted_unit: unit } = image;
  if (quantity === undefined && unit === undefined) return {};
  // Only undefined counts as not given. A null quantity beside a unit goes on to the next check
  // and is refused there.
  if (quantity === undefined || unit === undefined) throw refuse('图片的图示数量和单位必须一起填写', 400);
  // `isSafeInteger` is false for text, so '2' is refused and not converted. `Number` merely
  // satisfies the compiler here.
  if (!Number.isSafeInteger(quantity) || Number(quantity) < 1) throw refuse('图片图示数量必须为正整数', 400);
  const depicted_unit = typeof unit === 'string' ? unit.trim() : '';
  // The length is taken after trimming, so spaces around the unit don't count towards the limit.
  if (depicted_unit === '' || depicted_unit.length > LONGEST_UNIT)
    throw refuse(`图片图示单位必须为 1 至 ${LONGEST_UNIT} 个字`, 400);
  return { depicted_quantity: Number(quantity), depicted_unit };
}

/** The photos among the attachments as they are now. What a photo doesn't say itself, the template's rows say. */
export function freezeSources(
  attachments: Attachment[],
  pathOf: (attachment: Attachment) => string = ({ path = '' }) => path,
  bindings: ReferenceBinding[] = [],
): SourceImage[] {
  return attachments.flatMap((attachment): SourceImage | [] => {
    const { dimensions, name, sha256 } = attachment;
    // Rows are matched by the attachment's own `id`, even when it has a different `asset_id`.
    const rows = bindings.filter(binding => binding.attachment_id === attachment.id);
    // Without dimensions it is a document. The rows are judged together with the attachment, so a
    // row that marks a qualification removes a photo whose own role is fine.
    if (!dimensions || isQualification([attachment, ...rows])) return [];
    const asset_id = attachment.asset_id || attachment.id;
    // Throws for an unknown domain, as `depictedOf` below does for half a pair, so one bad
    // attachment stops the whole freeze.
    const style_domain = styleDomain(attachment.style_domain);
    // The photo's own role is tried first, then role and kind of each row in order. `??` asks the
    // rows for SKUs only when the photo has no list: an empty list means that it shows the product
    // in general.
    return {
      asset_id,
      id: asset_id,
      path: pathOf(attachment),
      role: firstRole([attachment.role, ...rows.flatMap(row => [row.role, row.kind])]),
      ...(style_domain && ({ style_domain } satisfies Partial<SourceImage>)),
      ...skuIds(attachment.sku_ids ?? rows.flatMap(row => row.sku_ids ?? [row.sku_id])),
      ...depictedOf(attachment),
      confirmed: true,
      name,
      sha256,
      dimensions: { ...dimensions },
    };
  });
}

/** The usable photos of an order, as they were when it was made. */
export function sourceImages(input: ProductionInput): SourceImage[] {
  // An empty frozen list is still a list and gives no photos; it doesn't fall back to the
  // attachments. In that fallback no rows are passed, so the attachments' own words decide.
  if (!input.source_images) return freezeSources(input.attachments ?? []);
  // `sku_ids` is taken out before the spread. Otherwise an empty list would stay in the photo,
  // where `skuIds` means to leave the key off.
  return input.source_images.filter(isUsable).map(
    ({ sku_ids, ...image }): SourceImage => ({
      ...image,
      id: image.asset_id,
      role: firstRole([image.role]),
      ...skuIds(sku_ids),
      ...depictedOf(image),
    }),
  );
}

/** The photos that show the product itself, and those that only show a style. */
export function imageSnapshots(list: SourceImage[]) {
  const images = sourceImages({ source_images: list });
  return {
    product_anchor_images: images.filter(({ role }) => anchorRoles.has(role)),
    style_reference_images: images.filter(({ role }) => STYLE_ROLES.has(role)),
  };
}

/**
 * Changes what the attachments show, as the seller says. They can only show SKUs of the product. A refusal leaves all of
 * them as they were.
 */
export function classify(
  attachments: Attachment[],
  payload: { images?: unknown; source_images?: unknown },
  productSkus: readonly string[],
): Attachment[] {
  // The first array wins even when it is empty. Anything that isn't an array counts as not given.
  const entries: unknown[] = [payload.images, payload.source_images].find(Array.isArray) ?? [];
  if (entries.length === 0) throw refuse('请提供当前已上传图片的明确角色', 400);
  // Every entry is checked before the first attachment is written to. Checking and writing in one
  // loop would leave earlier photos changed when a later entry is refused.
  const changes = entries.map(entry => checkedChange(entry, attachments, productSkus));
  // Compares the attachments found, not the ids given, since two entries can name one photo by
  // different keys.
  if (new Set(changes.map(({ attachment }) => attachment)).size < changes.length) throw unknownPhoto();

  for (const { attachment, role, sku_ids, style_domain, depicted, clear_depicted } of changes) {
    attachment.role = role;
    attachment.sku_ids = sku_ids;
    // A style reference without a new domain keeps its old one; the next line removes it for any
    // other role.
    if (style_domain) attachment.style_domain = style_domain;
    if (role !== 'style_reference') delete attachment.style_domain;
    // `source_images` are frozen photos, which have no such mark of their own.
    if (clear_depicted && entries === payload.images) {
      // Clearing wins over a pair in the same entry. Without clearing, an entry that gives no pair
      // has an empty `depicted`, and the old quantity and unit stay.
      delete attachment.depicted_quantity;
      delete attachment.depicted_unit;
    } else Object.assign(attachment, depicted);
  }
  return attachments;
}

/** Sources that were looked at since carry an `error` when they can't be used any more. */
export function imageDiagnostics(
  job: {
    id: string;
    preparation?: Pick<PreparationRecord, 'attachments' | 'operation_plan' | 'confirmed'>;
  },
  request?: ImageOrder,
  sources = sourceImages(request?.input ?? {}),
): ImageDiagnostics {
  const { attachments = [], operation_plan, confirmed } = job.preparation ?? {};
  // `??` goes on to the confirmed list only when no plan with a list was adopted, so an adopted
  // empty list counts as 0 photos. With neither list the count is null.
  const confirmedImages = operation_plan?.adopted?.source_images ?? confirmed?.source_images;
  const { product_anchor_images, style_reference_images } = imageSnapshots(confirmedImages ?? []);
  // A request that is no longer open has no eligible photos, however good they are.
  const eligible = request && isOpenOrder(request) ? sources.filter(({ error }) => !error) : [];
  return {
    job_id: job.id,
    builder_image_count: attachments.filter(({ dimensions }) => dimensions).length,
    confirmed_version_image_count: confirmedImages?.length ?? null,
    product_anchor_image_count: product_anchor_images.length,
    style_reference_image_count: style_reference_images.length,
    confirmed_version_id: confirmed ? `preparation:${confirmed.revision}` : null,
    execution_bound_version_id: request ? `preparation:${request.input_revision}` : null,
    execution_request_id: request?.id ?? null,
    request_state: request?.state ?? null,
    eligible_image_count: eligible.length,
    filtered_out_images: request ? leftOut(request, sources, eligible) : [],
  };
}

function firstRole(words: unknown[]): SourceImageRole {
  // Unknown words are skipped and don't end the search. For undefined, undefined, `产品主图` the
  // result is `product_primary`; with no known word it is `reference`.
  return words.map(word => ROLES.get(word)).find(role => role !== undefined) ?? 'reference';
}

function styleDomain(value: unknown): StyleDomain | undefined {
  if (value === undefined || value === null) return undefined;
  // An empty string is a given value and is refused, unlike undefined and null.
  const domain = STYLE_DOMAINS.find(known => known === value);
  if (!domain) throw refuse('风格参考域必须为主图、详情或SKU', 400);
  return domain;
}

/** Left out when the photo belongs to no SKU. */
function skuIds(ids: unknown[] = []): Pick<SourceImage, 'sku_ids'> {
  // The set keeps the order in which ids first appear: s1, s2, s1 gives s1, s2.
  const sku_ids = [...new Set(ids.filter(isId))];
  return sku_ids.length > 0 ? { sku_ids } : {};
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/**
 * The guard promises everything but `id`, which `flaw` doesn't check; `sourceImages` sets it from
 * `asset_id`.
 */
function isUsable(image: Partial<SourceImage>): image is Omit<SourceImage, 'id'> {
  return flaw(image) === undefined;
}

/** Why no image can be made from a frozen photo. */
function flaw(image: OrderedPhoto): string | undefined {
  // The first flaw found is the reason reported, so the order of these lines shows in the
  // diagnostics.
  if (!image.dimensions) return 'missing_dimensions';
  if (image.confirmed !== true) return 'not_confirmed';
  if (!image.asset_id) return 'missing_asset_id';
  if (!image.path) return 'missing_path';
  if (!image.sha256) return 'missing_sha256';
  // Needed because `firstRole` would quietly turn an unknown role into `reference`.
  if (!ROLES.has(image.role)) return 'unsupported_role';
  return undefined;
}

function checkedChange(entry: unknown, attachments: Attachment[], productSkus: readonly string[]) {
  // An entry that isn't an object becomes an empty one, names no photo and gets the same refusal
  // as an unknown id.
  const change = isRecord(entry) ? entry : {};
  const id = change.attachment_id || change.asset_id || change.id;
  // An attachment with an `asset_id` is found by that alone; its own `id` then doesn't match.
  const attachment = attachments.find(({ asset_id, id: own }) => (asset_id || own) === id);
  if (!attachment) throw unknownPhoto();

  const role = ROLES.get(change.role);
  // Fewer roles than `ROLES` knows: `reference`, `white_bg`, `detail` and `sku` can be read from
  // records, but a seller can't choose them here.
  if (role === undefined || !(anchorRoles.has(role) || role === 'style_reference' || role === 'unused'))
    throw refuse(`请为图片“${attachment.name}”选择产品图、风格参考或不使用`, 400);
  // The list has to be given, even if empty, so that a photo without SKUs is a statement and not
  // an omission.
  if (!Array.isArray(change.sku_ids) || !change.sku_ids.every(isId))
    throw refuse('sku_ids必须为SKU编号数组，可为空数组', 400);
  if (!change.sku_ids.every(id => productSkus.includes(id)))
    throw refuse('图片关联SKU必须属于当前商品，通用锚点请使用空sku_ids', 400);
  // Only describes the change; `classify` writes it. The quantity is checked even when it is to be
  // cleared, so half a pair is refused either way.
  return {
    attachment,
    role,
    sku_ids: [...new Set(change.sku_ids)],
    style_domain: role === 'style_reference' ? styleDomain(change.style_domain) : undefined,
    depicted: depictedOf(change),
    clear_depicted: change.clear_depicted === true,
  };
}

function unknownPhoto() {
  return refuse('图片重分类必须引用当前已上传图片且不能重复', 400);
}

/** The photos of an order that it doesn't use. */
function leftOut(
  request: ImageOrder,
  sources: SourceImage[],
  eligible: SourceImage[],
): ImageDiagnostics['filtered_out_images'] {
  // Starts from the order's raw list, because unusable photos are already missing from `sources`
  // and would go unreported.
  const images: OrderedPhoto[] = request.input.source_images ?? request.input.attachments ?? [];
  return images.flatMap(image => {
    const asset_id = image.asset_id || image.id;
    if (eligible.some(source => source.asset_id === asset_id)) return [];
    const error = sources.find(source => source.asset_id === asset_id)?.error;
    return { asset_id, reason: whyLeftOut(image, request, error) };
  });
}

function whyLeftOut(image: OrderedPhoto, request: ImageOrder, error?: string): string {
  // The order of reasons matters: a closed request explains all its photos, then comes an error
  // found later. A document among plain attachments is `missing_dimensions` before `not_frozen`
  // can apply. `not_selected` remains for a photo without a flaw that isn't eligible.
  if (!isOpenOrder(request)) return `request_not_open:${request.state}`;
  if (error) return error;
  if (!image.dimensions) return 'missing_dimensions';
  if (!request.input.source_images) return 'not_frozen';
  return flaw(image) ?? 'not_selected';
}
