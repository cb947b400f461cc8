/*
 * Checks the image list of a receipt against its order, the product and the draft, and refuses at
 * the first rule that is broken. Entries are first checked one by one for review, format and size,
 * then together for unique places, traces to the source photos, number, SKUs and certificates. The
 * later checks rely on the earlier ones, so their order matters. Slots planned in the order's
 * input replace the usual numbers and can change the size of a detail image. Nothing is written
 * here, and the files themselves aren't opened.
 */
import { extname } from 'node:path';
import type { Payload } from '../../../../contract/commands/index.ts';
import { IMAGE_EXTENSIONS } from '../../../../contract/images/formats.ts';
import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import { DETAIL, type ImageSize, LOW_DETAIL, SQUARE } from '../../../../contract/images/sizes.ts';
import { MOST_DETAILS, MOST_IMAGES } from '../../../../contract/limits.ts';
import { isFilled, isRecord } from '../../../../contract/payload.ts';
import type { DeliveredAsset, ProductionInput } from '../../../../contract/products/orders.ts';
import { isQualification } from '../../../../contract/products/photos.ts';
import { requirement, validate } from '../../../../images/plans/sop-image-lineage.ts';
import { same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { currentQualification } from '../../product-basics/certificates.ts';
import type { Preparation, ProductDraft } from '../../record.ts';
import { plannedSlots, requirePlanned, slotOf } from './made-as-planned/index.ts';

type Kind = DeliveredAsset['kind'];

const MAIN_IMAGES = 10;

/** The size of each kind, and the refusal of any other. Null: a certificate can have any size. */
const SIZES: Record<Kind, [size: ImageSize, refusal: string] | null> = {
  main: [SQUARE, '主图必须1024×1024'],
  detail: [DETAIL, '详情切片尺寸与冻结计划不一致'],
  sku: [SQUARE, 'SKU图必须1024×1024'],
  qualification: null,
};

/** The images of a receipt, checked as far as that is possible without their files. */
export function readImages(
  receipt: Payload,
  input: ProductionInput,
  preparation: Preparation,
  draft: Pick<ProductDraft, 'form' | 'assets'>,
): DeliveredAsset[] {
  const { assets } = receipt;
  if (!Array.isArray(assets) || assets.length < 1 || assets.length > MOST_IMAGES)
    throw refuse('缺少真实图片成果');
  // Empty when the order has no planned slots. The checks below then fall back to the usual sizes,
  // and to one image for each SKU.
  const slots = plannedSlots(input);
  const images = assets.map(image => readImage(image, slots));
  // Numbers are counted per kind: `main:1` and `detail:1` can stand together, but a second
  // `main:1` makes the set smaller than the list.
  const places = new Set(images.map(({ kind, order }) => `${kind}:${order}`));
  if (places.size < images.length) throw refuse('图片顺序重复');

  requireTraces(images, input);
  if (slots.length > 0 || input.image_content_version) requirePlanned(receipt, input, slots, images);
  else requireUsualNumber(images);
  requireSkuImages(images, draft.form, slots);
  requireCertificates(images, input, preparation, draft);
  return images;
}

/** Fails when an image doesn't come from the photos of its order. Without photos, there is nothing to trace it to. */
function requireTraces(
  images: DeliveredAsset[],
  { lineage_requirement, source_images }: ProductionInput,
): void {
  if (!isRecord(lineage_requirement) || !lineage_requirement.required) return;
  // The references are worked out again from the photos of the input. If they differ from the
  // frozen ones, the images can't be judged by either.
  const { frozen_source_refs } = requirement({ source_images });
  if (!same(frozen_source_refs, lineage_requirement.frozen_source_refs))
    throw refuse('图片回执lineage冻结来源与当前请求来源不一致');
  if (frozen_source_refs.length === 0) return;
  // A certificate isn't made from product photos, so it has no trace to check.
  for (const image of images) if (image.kind !== 'qualification') validate(image, source_images);
}

function readImage(image: unknown, slots: ImageSlot[]): DeliveredAsset {
  if (!isReviewed(image)) throw refuse('图片分类、顺序或视觉审核依据缺失');
  const { kind, path, sha256, width, height, original_document, source_evidence } = image;
  if (kind === 'qualification' && !(original_document && source_evidence))
    throw refuse('资质图片缺少原件或来源依据');
  // `main-3.PNG` becomes `png`. A path that isn't a string gives false and one without an
  // extension an empty string; both are refused below.
  const format = typeof path === 'string' && extname(path).slice(1).toLowerCase();
  if (!format || !IMAGE_EXTENSIONS.includes(format) || typeof sha256 !== 'string')
    throw refuse('图片类型或哈希不匹配');
  // A certificate is compared with its own width and height, so the empty refusal isn't reached by
  // a normal size.
  const [usual, refusal] = SIZES[kind] ?? [{ width, height }, ''];
  const size = isLowDetail(slotOf(slots, image)) ? LOW_DETAIL : usual;
  if (width !== size.width || height !== size.height) throw refuse(refusal);
  return image;
}

function isLowDetail(slot: ImageSlot | undefined): boolean {
  return slot?.image_type === 'typed_detail' && slot.recipe?.canvas_version === 2;
}

/**
 * `Object.hasOwn` keeps inherited names such as `toString` from passing as a kind.
 * `visual_checked` must be exactly true, not just truthy.
 */
function isReviewed(image: unknown): image is DeliveredAsset {
  if (!isRecord(image)) return false;
  const { kind, order, visual_checked, visual_evidence } = image;
  return (
    typeof kind === 'string' &&
    Object.hasOwn(SIZES, kind) &&
    Number.isSafeInteger(order) &&
    Number(order) >= 1 &&
    visual_checked === true &&
    isFilled(visual_evidence)
  );
}

function requireUsualNumber(images: DeliveredAsset[]): void {
  const details = countInRow(images, 'detail');
  if (countInRow(images, 'main') !== MAIN_IMAGES || details < 1 || details > MOST_DETAILS)
    throw refuse(`需要${MAIN_IMAGES}张主图和1至${MOST_DETAILS}张详情图，顺序从1开始并且连续`);
}

/** How many images of a kind there are; 0 when one is missing between them. */
function countInRow(images: DeliveredAsset[], kind: Kind): number {
  // This works only because `readImages` has already refused duplicates and orders below 1. The
  // orders 1, 2, 4 have the maximum 4 but the length 3, so the result is 0. With duplicates, 1, 3,
  // 3 would pass as complete. The leading 0 covers a kind without images.
  const orders = images.filter(image => image.kind === kind).map(({ order }) => order);
  return Math.max(0, ...orders) === orders.length ? orders.length : 0;
}

/** The plan says which SKUs get an image of their own. */
function requireSkuImages(
  images: DeliveredAsset[],
  { skus }: ProductDraft['form'],
  planned: ImageSlot[],
): void {
  // One image can show several SKUs, but a SKU can't be claimed twice, neither by two images nor
  // within one.
  const shown = images
    .filter(({ kind }) => kind === 'sku')
    .flatMap(({ sku_ids }) => {
      if (!Array.isArray(sku_ids) || sku_ids.length === 0) throw refuse('缺少SKU映射');
      return sku_ids;
    });
  const ids = new Set(skus.map(({ id }) => id));
  if (new Set(shown).size < shown.length || !shown.every(id => ids.has(id)))
    throw refuse('SKU映射错误或重复');
  // The ids are unique and known by now, so comparing the numbers is enough to find a SKU without
  // an image.
  if (planned.length === 0 && shown.length < ids.size) throw refuse('每个SKU必须有明确图片');
}

/**
 * A certificate that was ordered comes with the images. Whatever else is open about certificates is settled before the listing
 * is published. It doesn't make paid images worse.
 */
function requireCertificates(
  images: DeliveredAsset[],
  { qualification: ordered, attachments = [] }: ProductionInput,
  preparation: Preparation,
  { form, assets }: Pick<ProductDraft, 'form' | 'assets'>,
): void {
  // Both the order and the product as it is now must require a certificate. If either doesn't, its
  // absence is no reason to refuse the images.
  const isNeeded = [ordered, preparation.qualification].every(answer => answer?.status === 'required');
  if (!isNeeded || currentQualification(preparation, form)) return;
  const isOrdered = attachments.some(file => isQualification([file]));
  // A certificate that the seller has put into the draft counts as much as a delivered one.
  const isThere =
    images.some(({ kind }) => kind === 'qualification') ||
    assets.some(({ category }) => category === 'qualification');
  if (isOrdered && !isThere)
    throw refuse('缺少要求的真实资质，请在商品填写页的资质图中添加，再重新提交这些图片');
}
