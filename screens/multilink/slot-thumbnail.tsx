import type { ImageSlot, MultiLinkPlanState } from '../../contract/rounds/state.ts';
import { LinkThumbnail } from './link-thumbnail.tsx';
import type { LinkImage } from './open-round/index.ts';

interface Props {
  linkId: string;
  slot: Pick<ImageSlot, 'slot_id' | 'display_index'>;
  versionId: string;
}

/** A main image of a link. A version that isn't used stands behind the one that is, so that the seller can compare them. */
export function SlotThumbnail({ linkId, slot: { slot_id, display_index }, versionId }: Props) {
  return (
    <LinkThumbnail
      linkId={linkId}
      image={{ slot_id, version_id: versionId }}
      name={`图片${display_index}`}
      beside={round => versionsOf(round, linkId, { [slot_id]: versionId })}
    />
  );
}

function versionsOf(
  { images }: MultiLinkPlanState,
  linkId: string,
  also: Record<string, string>,
): LinkImage[] {
  const { order = [], slots = [] } = images.links[linkId] ?? {};
  return order.flatMap(slot_id => {
    const used = slots.find(slot => slot.slot_id === slot_id)?.current_version_id;
    const versions = [...new Set([used, also[slot_id]])];
    return versions.flatMap(version_id => (version_id ? { slot_id, version_id } : []));
  });
}
