import { useState } from 'react';
import type { ImageSlot } from '../../contract/rounds/state.ts';
import { LargePhotos } from '../kit/large-photos.tsx';
import { useAnswer } from '../kit/use-answer.ts';
import type { OpenRound } from './open-round/index.ts';
import { useOpenRound, useRound } from './use-round.ts';
import './slot-thumbnail.css';

interface Props {
  linkId: string;
  slot: Pick<ImageSlot, 'slot_id' | 'display_index'>;
  versionId: string;
}

/** A main image of a link, as wide as its place. A click shows it large, with the link's other images beside it. */
export function SlotThumbnail({ linkId, slot, versionId }: Props) {
  const round = useOpenRound();
  /** Undefined until the image was shown large for the first time. */
  const [large, setLarge] = useState<string | null>();
  const key = `round-image ${linkId} ${slot.slot_id} ${versionId}`;
  const { content, failure, read } = useAnswer(key, () => round.thumbnail(linkId, slot.slot_id, versionId));
  if (!content)
    return failure ? (
      <button type="button" className="round-image" title={failure} onClick={read}>
        重新读取
      </button>
    ) : (
      <div className="round-image" />
    );
  return (
    <>
      <button
        type="button"
        className="round-image"
        aria-label={`放大图片${slot.display_index}`}
        onClick={() => setLarge(versionId)}
      >
        <img src={content} alt={`主图 ${slot.display_index}`} draggable={false} />
      </button>
      {large !== undefined && (
        <LargeImages {...{ linkId, versionId }} slotId={slot.slot_id} shown={large} show={setLarge} />
      )}
    </>
  );
}

interface LargeProps {
  linkId: string;
  slotId: string;
  versionId: string;
  shown: string | null;
  show(versionId: string | null): void;
}

/** A version that isn't used stands behind the one that is, so that the seller can compare them. */
function LargeImages({ linkId, slotId, versionId, shown, show }: LargeProps) {
  const round = useOpenRound();
  const images = useRound(({ images }) => images.links[linkId]);
  const versions = (images?.order ?? []).flatMap(id => {
    const used = images?.slots.find(({ slot_id }) => slot_id === id)?.current_version_id ?? '';
    const shownHere = id === slotId ? [...new Set([used, versionId])] : [used];
    return shownHere.filter(Boolean).map(version => ({ slot: id, version }));
  });
  const question = versions.map(({ slot, version }) => `${slot} ${version}`).join('\n');
  const { content = [] } = useAnswer(`round-images ${linkId} ${question}`, () =>
    Promise.all(versions.map(({ slot, version }) => readLarge(round, linkId, slot, version))),
  );
  return <LargePhotos photos={content.filter(({ address }) => address)} shown={shown} show={show} />;
}

async function readLarge(round: OpenRound, linkId: string, slotId: string, version: string) {
  // One that can't be read is left out.
  return { key: version, address: await round.thumbnail(linkId, slotId, version).catch(() => '') };
}
