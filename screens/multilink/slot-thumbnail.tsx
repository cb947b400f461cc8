import type { ImageSlot } from '../../contract/rounds/state.ts';
import { useAnswer } from '../kit/use-answer.ts';
import { useOpenRound } from './use-round.ts';

interface Props {
  linkId: string;
  slot: Pick<ImageSlot, 'slot_id' | 'display_index'>;
  versionId: string;
}

/** A main image of a link, as wide as its place. */
export function SlotThumbnail({ linkId, slot, versionId }: Props) {
  const round = useOpenRound();
  const key = `round-image ${linkId} ${slot.slot_id} ${versionId}`;
  const { content } = useAnswer(key, () => round.thumbnail(linkId, slot.slot_id, versionId));
  return (
    <div className="round-image">{content && <img src={content} alt={`主图 ${slot.display_index}`} />}</div>
  );
}
