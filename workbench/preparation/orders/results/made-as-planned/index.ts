import type { Payload } from '../../../../../contract/commands/index.ts';
import { IMAGE_KINDS, type ImageSlot } from '../../../../../contract/images/planned-image.ts';
import { asList, isFilled, isRecord } from '../../../../../contract/payload.ts';
import type { DeliveredAsset, ProductionInput } from '../../../../../contract/products/orders.ts';
import { planningContext } from '../../../../../images/design/planning-context.ts';
import { same } from '../../../../../platform/digest.ts';
import { refuse } from '../../../../../platform/refusal.ts';
import { requireDesigned } from './designed-images.ts';
import { nameOf, type PlannedImage } from './planned-order.ts';
import { requireDrawn, requireLaidOut } from './template-images.ts';

/** The images of the plan that an order was made from; none when it has no plan. */
export function plannedSlots({ image_plan: slots = [] }: ProductionInput): ImageSlot[] {
  const isPlan = Array.isArray(slots) && slots.every(isSlot);
  if (!isPlan || new Set(slots.map(({ id }) => id)).size < slots.length) throw refuse('图片计划结构无效');
  return slots;
}

/** What was planned for an image: its order is its place among the planned images of its kind. */
export function slotOf(
  slots: ImageSlot[],
  { kind, order }: Pick<DeliveredAsset, 'kind' | 'order'>,
): ImageSlot | undefined {
  return slots.filter(slot => slot.kind === kind)[order - 1];
}

/** Fails when images aren't what was planned, or when one of them was made in another way. */
export function requirePlanned(
  receipt: Payload,
  order: ProductionInput,
  slots: ImageSlot[],
  delivered: DeliveredAsset[],
): void {
  const images = matchPlan(slots, delivered);
  const context = planningContext(order);
  if (order.image_content_version === 3) requireDesigned(receipt, order, images, context);
  if (order.image_content_version === 2) requireLaidOut(receipt, order, images, context);
  if (order.image_content_version) for (const image of images) requirePhotos(image);
  for (const image of images) requireDrawn(image, context);
}

/** Fails when an image wasn't made from the photos of its plan. It may show another SKU then. */
function requirePhotos({ slot: { reference_ids }, image }: PlannedImage): void {
  const { lineage, source_asset_id: subject } = image;
  const used = asList(isRecord(lineage) && lineage.source_refs).map(photo => isRecord(photo) && photo.id);
  if (!reference_ids.every(id => used.includes(id)) || (subject && !reference_ids.some(id => id === subject)))
    throw refuse(`图片没有按图片计划使用所选的照片：${nameOf(image)}`);
}

/** Puts each planned image beside the delivered one. Fails when one is missing, or shows other SKUs. */
function matchPlan(slots: ImageSlot[], delivered: DeliveredAsset[]): PlannedImage[] {
  const made = delivered.filter(({ kind }) => kind !== 'qualification');
  const unplanned = made.find(image => !slotOf(slots, image));
  if (unplanned) throw refuse(`图片计划中没有这张图片：${nameOf(unplanned)}`);
  return slots.map(slot => {
    const { kind, sku_ids } = slot;
    const image = made.find(one => slotOf(slots, one) === slot);
    const order = slots.filter(other => other.kind === kind).indexOf(slot) + 1;
    if (!image) throw refuse(`缺少图片计划中的图片：${nameOf({ kind, order })}`);
    if (!same(image.sku_ids ?? [], sku_ids)) throw refuse(`图片的SKU与图片计划不一致：${nameOf(image)}`);
    return { slot, image };
  });
}

function isSlot(slot: unknown): slot is ImageSlot {
  if (!isRecord(slot)) return false;
  const { id, kind, sku_ids } = slot;
  return (
    isFilled(id) &&
    IMAGE_KINDS.some(known => known === kind) &&
    Array.isArray(sku_ids) &&
    sku_ids.every(sku => typeof sku === 'string')
  );
}
