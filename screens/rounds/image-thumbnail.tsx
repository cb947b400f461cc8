import type { ImageEntry, ImageSlot } from '../../contract/rounds/state.ts';
import { LinkThumbnail } from './link-thumbnail.tsx';
import type { LinkImage } from './open-round/index.ts';

interface Props {
  linkId: string;
  slot: Pick<ImageSlot, 'slot_id' | 'display_index'>;
  versionId: string;
}

/** A version of a main image. When it is shown large, the link's other main images stand beside it. */
export function SlotThumbnail({ linkId, slot: { slot_id, display_index }, versionId }: Props) {
  return (
    <LinkThumbnail
      linkId={linkId}
      image={{ slot_id, version_id: versionId }}
      name={`图片${display_index}`}
      beside={({ images }) => imagesBeside(images.links[linkId] as ImageEntry, slot_id, versionId)}
    />
  );
}

/** A version that isn't used stands behind the one that is, so that the seller can compare them. */
function imagesBeside({ order, slots }: ImageEntry, slotId: string, versionId: string): LinkImage[] {
  return order.flatMap(slot_id => {
    const used = slots.find(slot => slot.slot_id === slot_id)?.current_version_id ?? '';
    const versions = slot_id === slotId ? [...new Set([used, versionId])] : [used];
    return versions.filter(Boolean).map(version_id => ({ slot_id, version_id }));
  });
}
