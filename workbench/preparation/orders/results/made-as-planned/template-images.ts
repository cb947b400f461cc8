/*
 * Checks images that were drawn by templates against their slots, their recipes and the photos in
 * the planning context. It is entered in two ways: requireLaidOut judges the whole set when an
 * order has content version 2, and requireDrawn judges each image whatever the version, but acts
 * only on marketing and typed detail images. Nothing is returned or changed; the first mismatch
 * throws a refusal. The recipe and review checks are shared by both drawn types, and only details
 * can have a generated background.
 */
import type { Payload } from '../../../../../contract/commands/index.ts';
import {
  type ContentBundle,
  type ImageSlot,
  stylePhotoId,
} from '../../../../../contract/images/planned-image.ts';
import type { SourceImage } from '../../../../../contract/images/source-images.ts';
import { asList, isFilled, isRecord } from '../../../../../contract/payload.ts';
import type {
  BackgroundReceipt,
  DeliveredAsset,
  ImageReview,
  ImageTransform,
  ProductionInput,
  ReviewEntry,
} from '../../../../../contract/products/orders.ts';
import type { PlanningContext } from '../../../../../images/design/planning-context.ts';
import { validateDetail } from '../../../../../images/design/sop-detail-template/index.ts';
import { validateBundle } from '../../../../../images/design/sop-image-content-v2/index.ts';
import { writtenDigest } from '../../../../../platform/digest.ts';
import { refuse } from '../../../../../platform/refusal.ts';
import {
  has,
  hasPassed,
  nameOf,
  type PlannedImage,
  type RepeatedParts,
  requireSameParts,
} from './planned-order.ts';

const PLAN_PARTS: RepeatedParts = [
  ['style_references', '图片回执的风格参考与冻结请求不一致'],
  ['image_support', '图片回执的图片数量说明与冻结请求不一致'],
];

/** Fails when images that templates draw aren't laid out as ordered: in other styles, or without the product's own photo. */
export function requireLaidOut(
  receipt: Payload,
  order: ProductionInput,
  images: PlannedImage[],
  context: PlanningContext,
): void {
  // The slots that were matched with delivered images take the place of any images of the order,
  // and so the plan is validated before the receipt is looked at.
  validateBundle({ ...order, images: images.map(({ slot }) => slot) } as ContentBundle, context);
  requireSameParts(receipt, order, PLAN_PARTS);
  for (const { slot, image } of images) {
    if (slot.kind === 'sku' || slot.image_type === 'standard_hero') requirePhotoOnly({ slot, image });
    // The order's style for SKUs decides which palette is expected; without it none may be used.
    if (slot.kind === 'sku')
      requirePalette(image, context.sources, stylePhotoId(order.style_references?.sku));
  }
}

/** Fails when an image that a template draws wasn't drawn by its recipe, or when it didn't pass its review. */
export function requireDrawn({ slot, image }: PlannedImage, context: PlanningContext): void {
  if (slot.recipe?.template_id === 'M2') requireMarketing(slot, image, context);
  if (slot.image_type === 'typed_detail') requireDetail(slot, image, context);
}

/** Some images show the product's photo as it is, on a plain background. */
function requirePhotoOnly({ slot: { kind, recipe }, image }: PlannedImage): void {
  const source = kind === 'sku' ? 'local_sku_standardization' : 'local_standard_hero';
  // The whole recipe is compared, so a changed background colour is refused even if the source is
  // right.
  if (!has<DeliveredAsset>(image, { source, recipe }))
    throw refuse(`图片不是按图片计划用商品照片制作的：${nameOf(image)}`);
}

function requireMarketing(slot: ImageSlot, image: DeliveredAsset, context: PlanningContext): void {
  const { local_quality_review: review, local_quality_journal: journal } = image;
  const drawing: Partial<DeliveredAsset> = {
    source: 'local_marketing_v2',
    template_id: 'M2',
    recipe_version: 2,
  };
  // The three conditions share one message: the drawing with its recipe and photo, the transform,
  // and the review of this very image.
  if (
    !has<DeliveredAsset>(image, { ...drawing, ...recipeOf(slot, context) }) ||
    !has<ImageTransform>(image.transform, { version: 2 }) ||
    !isReviewed(image, review, journal)
  )
    throw refuse(`新营销主图回执缺少冻结配方、真实来源或对应SHA质检：${nameOf(image)}`);
}

function requireDetail(slot: ImageSlot, image: DeliveredAsset, context: PlanningContext): void {
  // The slot is validated first, so a plan that isn't valid is refused as such and not blamed on
  // the image.
  validateDetail(slot, context);
  const { width, height, recipe } = slot;
  const { detail_quality_review: review, detail_quality_journal: journal } = image;
  const drawing: Partial<DeliveredAsset> = { source: 'local_detail_template', image_type: 'typed_detail' };
  // The image's own size must fit in each case. The transform has to repeat it only when the
  // recipe has canvas version 2, so details with another canvas version pass without it.
  if (
    !has<DeliveredAsset>(image, {
      ...drawing,
      width,
      height,
      detail_type: recipe?.detail_type,
      ...recipeOf(slot, context),
    }) ||
    (recipe?.canvas_version === 2 && !has<ImageTransform>(image.transform, { version: 2, width, height })) ||
    !isReviewed(image, review, journal)
  )
    throw refuse(`详情回执缺少冻结配方、事实来源或对应SHA质检：${nameOf(image)}`);
  requireBackground(slot, image);
}

/** Fails when a detail image has a generated background that wasn't planned, or one that nobody has checked. */
function requireBackground({ recipe }: ImageSlot, image: DeliveredAsset): void {
  const { background_sha256 = null, detail_visual_receipts } = image;
  const receipts = asList(detail_visual_receipts).filter(isRecord);
  // A planned background needs exactly one receipt, and an unplanned one none. Two receipts for
  // one planned background are refused as well.
  if (receipts.length !== (recipe?.visual?.mode === 'ai_background' ? 1 : 0))
    throw refuse(`详情底图回执与已采用计划不一致：${nameOf(image)}`);
  const [receipt] = receipts;
  // After the count above, this happens only when no background was planned. The image may then
  // not name one either; a missing digest was read as null.
  if (!receipt) {
    if (background_sha256 !== null) throw refuse(`本地详情不应有未授权底图：${nameOf(image)}`);
    return;
  }
  const { asset_sha, review, qa_journal, fee_ledger, attempt } = receipt;
  // One completed check of this background without text is enough, so failed entries may stand
  // beside it in the journal.
  const isFree = (entry: unknown) =>
    has<ReviewEntry>(entry, { status: 'completed', output_sha256: asset_sha }) &&
    showsNoText((entry as Payload).result);
  const attempt_id = isRecord(attempt) && attempt.id;
  // An unfilled digest has to be refused first: has takes a missing value as equal to a missing
  // one, so entries without any digest would match otherwise. Then the image, the review, the
  // journal and the fee entry must all point to the same background, and the fee entry also to the
  // receipt's attempt.
  if (
    !isFilled(asset_sha) ||
    asset_sha !== background_sha256 ||
    !hasPassed(review, asset_sha) ||
    !asList(qa_journal).some(isFree) ||
    !asList(fee_ledger).some(entry =>
      has<BackgroundReceipt['fee_ledger'][number]>(entry, { attempt_id, generated_asset_sha: asset_sha }),
    )
  )
    throw refuse(`详情底图缺少对应的生成记录或复核：${nameOf(image)}`);
}

function showsNoText(result: unknown): boolean {
  const observed =
    isRecord(result) && result.passed === true && isRecord(result.checks) && result.checks.observed_text;
  // The reviewer must have stated the text as a string; if the field is missing, that isn't taken
  // as no text. Blanks alone count as none, while 新品 does not.
  return typeof observed === 'string' && observed.trim() === '';
}

/** What an image keeps of the recipe that it was drawn by. */
function recipeOf({ recipe, fact_ids }: ImageSlot, { sources }: PlanningContext): Partial<DeliveredAsset> {
  // The photo comes from the context and not from the image, so the image can't vouch for its own
  // source. A recipe that names a photo unknown there is refused.
  const photo = sources.find(({ asset_id }) => asset_id === recipe?.primary_asset_id);
  if (!photo) throw refuse('图片计划缺少产品主图');
  const { asset_id: source_asset_id, sha256: source_sha256 } = photo;
  return { recipe, recipe_digest: writtenDigest(recipe), fact_ids, source_asset_id, source_sha256 };
}

/**
 * The review and the journal must both name the digest of the image. The result within the journal
 * must have passed too, so a completed entry with a failed result isn't enough.
 */
function isReviewed(image: DeliveredAsset, review: unknown, journal: unknown): boolean {
  return (
    hasPassed(review, image.sha256) &&
    has<ReviewEntry>(journal, { status: 'completed', output_sha256: image.sha256 }) &&
    has<ImageReview>((journal as Payload).result, { passed: true, anchor_verified: true })
  );
}

/** Fails when the colours of a SKU's image come from another photo than the chosen one. */
function requirePalette(image: DeliveredAsset, sources: SourceImage[], chosen: string | undefined): void {
  const isColoured = has<ImageTransform>(image.transform, { style_palette_version: 2 });
  // Without a chosen style, a coloured image is refused and a plain one is done.
  if (!chosen) {
    if (isColoured) throw refuse(`SKU回执包含未授权参考图配色：${nameOf(image)}`);
    return;
  }
  const sha256 = sources.find(({ asset_id }) => asset_id === chosen)?.sha256;
  const palette = isRecord(image.transform) && image.transform.style_palette;
  // Both the id and the digest of the palette's photo count. If cold was chosen, a palette of cold
  // with the digest of another photo is refused.
  if (!isColoured || !has<SourceImage>(palette, { asset_id: chosen, sha256 }))
    throw refuse(`SKU回执未安全应用已选参考图配色：${nameOf(image)}`);
}
