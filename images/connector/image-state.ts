import { isPaidFor, retriesLeft } from '../../contract/images/costs.ts';
import { partsOf, withParts } from '../../contract/images/painted-parts.ts';
import type { ImageInProduction } from '../../contract/images/planned-image.ts';
import type { ConnectorPlan, ConnectorSlot, MadeSlot, PaintedPicture } from './plan-fields.ts';

/** All pictures that were painted for the same part, the last one at the end. */
export function paintedUntilNow({ made_before = [], attempt, asset, quality_review_attempt }: MadeSlot) {
  return [...made_before, { attempt, asset, quality_review_attempt }] satisfies PaintedPicture[];
}

/** The image as `images/design` takes it: as it was planned, without the prompt of its last attempt. */
export function plannedImage(slot: ConnectorSlot): ImageInProduction {
  return { ...slot, prompt_bundle: undefined };
}

/** An image of a plan, or a part of one. */
export function findPicture({ slots }: Pick<ConnectorPlan, 'slots'>, id: unknown): ConnectorSlot | undefined {
  return withParts(slots).find(slot => slot.id === id);
}

/** Whether a picture is only a part of an image. */
export function isPart({ scene_card, detail_background }: ConnectorSlot): boolean {
  return scene_card !== undefined || detail_background !== undefined;
}

/** Whether a picture is to be drawn when what it needs from a model is there. */
export function waitsForParts(slot: ConnectorSlot): boolean {
  return !partsOf(slot).every(hasPassed);
}

const WRONG_PRODUCT = '商品主体与产品锚点不一致';
const WRONG_SETTING = '画面不像所要的环境';

const UNDRAWN: Partial<ConnectorSlot> = {
  state: 'queued',
  asset: undefined,
  review: undefined,
  fits_set: undefined,
  error: undefined,
};

/**
 * Changes pictures, those that are parts as well. An image is drawn anew when one of its parts has to be painted anew. All others
 * stay the same objects, so that only what has changed is written to disk.
 */
export function changePictures(
  slots: readonly ConnectorSlot[],
  change: (slot: ConnectorSlot) => Partial<ConnectorSlot> | undefined,
): ConnectorSlot[] {
  return slots.map(slot => {
    const { scene_cards, detail_visual } = slot;
    const whole = {
      ...slot,
      ...(scene_cards && { scene_cards: changePictures(scene_cards, change) }),
      ...(detail_visual && { detail_visual: changePictures([detail_visual], change)[0] }),
    };
    const changes = change(whole);
    const parts = partsOf(slot);
    if (!changes && partsOf(whole).every((part, place) => part === parts[place])) return slot;
    const changed = { ...whole, ...changes };
    return changed.asset && waitsForParts(changed) ? { ...changed, ...UNDRAWN } : changed;
  });
}

/** Whether a request was sent whose result nobody knows. */
export function isUnanswered({ state }: Pick<ConnectorSlot, 'state'>): boolean {
  return state === 'submitting' || state === 'submitted';
}

/** Whether a person has said how the last call has ended. Its answer may still be found. */
export function isSettled({ asset, attempt, settled }: ConnectorSlot): boolean {
  return !asset && settled !== undefined && settled.call_id === attempt?.id;
}

/** Whether the image itself has passed. The seller may have found another fault since. */
export function hasPassed({ asset, review }: ConnectorSlot): boolean {
  return Boolean(asset && review?.passed && review.anchor_verified && review.asset_sha256 === asset.sha256);
}

/** Whether a model still has to look at the image. It doesn't look again at what the seller has sent back. */
export function isUnchecked(slot: ConnectorSlot): slot is MadeSlot {
  const { asset, review } = slot;
  return asset !== undefined && review?.asset_sha256 !== asset.sha256;
}

/** Whether a run makes another image in the place of one that has failed. */
export function canBeMadeAgain(slot: ConnectorSlot): boolean {
  return isPaidFor(slot.production) && retriesLeft(slot) > 0 && !slot.review?.repeats_faults;
}

/** Whether a part has failed and isn't painted again, unless a person gives up the last picture. */
export function isStuckPart(slot: ConnectorSlot): boolean {
  const isChecked = slot.asset !== undefined && slot.quality_review_attempt !== undefined;
  return isPart(slot) && isChecked && !hasPassed(slot) && !canBeMadeAgain(slot);
}

/** What was wrong with a picture, for the next try. A model doesn't always say it. */
export function faultsOf(slot: ConnectorSlot): string[] {
  const { issues = [] } = slot.review?.checks ?? {};
  return issues.length > 0 ? [...issues] : [isPart(slot) ? WRONG_SETTING : WRONG_PRODUCT];
}

/** Whether the image was paid with this plan. One that was taken over wasn't. */
export function isPaidHere({ attempt, reused_from }: ConnectorSlot): boolean {
  return attempt !== undefined && attempt.id !== reused_from?.attempt_id;
}

export function isPassthrough({ production }: Pick<ConnectorSlot, 'production'>): boolean {
  return production.method === 'source_passthrough';
}
