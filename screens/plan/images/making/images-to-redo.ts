import { isPaidFor, retriesLeft } from '../../../../contract/images/costs.ts';
import type { RejectedSlot } from '../../../../contract/images/decisions.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { partsOf, withParts } from '../../../../contract/images/painted-parts.ts';
import type { OpenProduct, UnsavedInput } from '../../open-product/index.ts';

/** The finished images that the next run makes again. A reason is about the picture that the seller has seen. */
export function rejectedImages(
  plan: ConnectorPlanView,
  { rejected_images = [] }: Readonly<UnsavedInput>,
): RejectedSlot[] {
  return rejected_images.filter(({ id, asset_sha256, reason }) => {
    const slot = withParts(plan.slots).find(slot => slot.id === id);
    if (slot?.asset?.sha256 !== asset_sha256 || !canBeSentBack(plan, slot)) return false;
    return reason.trim() !== '' && isPaidFor(slot.production) && retriesLeft(slot) > 0;
  });
}

/** When an image stays wrong, what was painted for it may be the reason. All else has used up its tries. */
export function canBeSentBack(plan: ConnectorPlanView, slot: ConnectorSlotView): boolean {
  const { state } = plan;
  const isReason = state === 'manual_review' && slot.review?.passed === true && isPart(plan, slot);
  return slot.asset !== null && (state === 'ready' || state === 'paused' || isReason);
}

/** Keeps why an image has to be made again, until the next run. An empty reason keeps the image. */
export function rejectImage(product: OpenProduct, { id, asset }: ConnectorSlotView, reason: string): void {
  const others = product.state().unsaved.rejected_images?.filter(image => image.id !== id) ?? [];
  const isWanted = asset && reason.trim() !== '';
  const rejected = isWanted ? [...others, { id, asset_sha256: asset.sha256, reason }] : others;
  product.keepInput({ rejected_images: rejected.length > 0 ? rejected : undefined });
}

/** Why an image can't be made again. Empty when it can. */
export function whyNotAgain(
  plan: Pick<ConnectorPlanView, 'state' | 'slots'>,
  slot: ConnectorSlotView,
): string {
  if (!isPaidFor(slot.production)) return '这张用的是你的照片，不需要重新制作';
  const isOver = retriesLeft(slot) === 0 && !needsExtraTry(plan, slot);
  return isOver ? `已重做 ${slot.quality_retries} 次。其他图片做完后，可以再做一次` : '';
}

/**
 * Whether an image has no try left, so that another one needs a decision of its own. Where the seller can give up the last
 * result, that is this decision.
 */
export function needsExtraTry(
  plan: Pick<ConnectorPlanView, 'state' | 'slots'>,
  slot: ConnectorSlotView,
): boolean {
  const { state } = plan;
  const mayBeWrong = slot.review?.passed === false || isPart(plan, slot);
  const isOpen = state === 'ready' || (state === 'manual_review' && mayBeWrong);
  const hasNone = slot.asset !== null && isPaidFor(slot.production) && retriesLeft(slot) === 0;
  return isOpen && hasNone && !slot.unsettled;
}

/** Whether a picture is only painted for an image that is drawn with it. */
export function isPart({ slots }: Pick<ConnectorPlanView, 'slots'>, { id }: ConnectorSlotView): boolean {
  return slots.some(slot => partsOf(slot).some(part => part.id === id));
}

/** The reason that the seller has typed for an image as it is now. */
export function reasonFor(
  { id, asset }: ConnectorSlotView,
  { rejected_images = [] }: Readonly<UnsavedInput>,
): string {
  return rejected_images.find(image => image.id === id && image.asset_sha256 === asset?.sha256)?.reason ?? '';
}
