import { type ChannelIdentity, isSameChannel } from '../../../contract/images/channels.ts';
import type { PaidImage } from '../../../contract/images/costs.ts';
import { shownDesign } from '../../../contract/images/designs.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../contract/images/making.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { photoId } from '../../../contract/products/photos.ts';
import { same } from '../../kit/merge-changes.ts';
import type { PlannedJob } from '../open-product/index.ts';

/** An image that is there, or paid. `src` leads to its file. */
export type MadeImage = PaidImage & Pick<ConnectorSlotView, 'src'>;

/** What an image is made from. When all of that is the same, an order takes over the picture that is there. */
const INGREDIENTS = [
  'kind',
  'copy',
  'manual_theme',
  'width',
  'height',
] as const satisfies (keyof ImageSlot)[];

/**
 * The images that earlier orders of the product have made already, or paid: they cost nothing again. The host looks at the
 * files as well, and its question about the costs has the last word.
 */
export function madeBefore(
  images: ImageSlot[],
  { preparation }: Pick<PlannedJob, 'preparation'>,
  plans: ConnectorPlanView[],
  channel: ChannelIdentity | undefined,
): Map<string, MadeImage> {
  const photos = new Map(preparation.attachments?.map(photo => [photoId(photo), photo.sha256]));
  const slots = plans
    .filter(({ profile, state }) => channel && state !== 'working' && isSameChannel(profile, channel))
    .flatMap(({ slots, references }) => {
      // Another photo can have taken the place of one that was used.
      const gone = references.filter(({ id, sha256 }) => photos.get(id) !== sha256).map(({ id }) => id);
      return slots.map(slot => ({ slot, gone }));
    });
  const found = images.flatMap(image => {
    const equal = slots
      .filter(({ slot, gone }) => isSame(image, slot) && !image.reference_ids.some(id => gone.includes(id)))
      .map(({ slot }) => slot);
    // What was found wrong is made anew, although even earlier orders may have it as well.
    const refused = equal.findLastIndex(slot => slot.quality_retries > 0 || isWrong(slot));
    const made = equal.slice(Math.max(0, refused)).findLast(isUsable);
    return made ? [[image.id, takenOver(made, image)] as const] : [];
  });
  return new Map(found);
}

/** As the host takes an image over: with all its tries, and when it has passed, it is only made again if the seller agrees. */
function takenOver(
  { asset, src, state, review, production }: ConnectorSlotView,
  { id }: ImageSlot,
): MadeImage {
  return { id, asset, src, state, review, production, fits_set: review !== null };
}

function isWrong({ review }: ConnectorSlotView): boolean {
  return review !== null && !(review.passed && review.anchor_verified);
}

/** Finished and not found wrong, or paid and on its way. */
function isUsable(slot: ConnectorSlotView): boolean {
  return slot.asset ? !isWrong(slot) : slot.state === 'received';
}

function isSame(image: ImageSlot, slot: ConnectorSlotView): boolean {
  const { design, instance_key } = image.recipe ?? {};
  return (
    design !== undefined &&
    same(shownDesign(slot.recipe?.design), shownDesign(design)) &&
    slot.recipe?.instance_key === instance_key &&
    INGREDIENTS.every(key => (image[key] ?? '') === (slot[key] ?? ''))
  );
}
