import { useState } from 'react';
import type { MultiLinkPlanState } from '../../contract/rounds/state.ts';
import { LargePhotos } from '../kit/large-photos.tsx';
import { useAnswer } from '../kit/use-answer.ts';
import { imageKey, type LinkImage, type OpenRound } from './open-round/index.ts';
import { useOpenRound, useRound } from './use-round.ts';
import './link-thumbnail.css';

interface Props {
  linkId: string;
  image: LinkImage;
  /** What the seller calls it. */
  name: string;
  /** What else there is to know about its file. */
  title?: string;
  /** The images of the link among which it is shown large. */
  beside(round: MultiLinkPlanState): LinkImage[];
}

/** An image of a link, as wide as its place. A click shows it large, with others beside it. */
export function LinkThumbnail({ linkId, image, name, title, beside }: Props) {
  const round = useOpenRound();
  /** Undefined until the image was shown large for the first time. */
  const [large, setLarge] = useState<string | null>();
  const { content, failure, read } = useAnswer(`round-image ${linkId} ${imageKey(image)}`, () =>
    round.thumbnail(linkId, image),
  );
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
        aria-label={`放大${name}`}
        title={title}
        onClick={() => setLarge(imageKey(image))}
      >
        <img src={content} alt={name} draggable={false} />
      </button>
      {large !== undefined && <LargeImages linkId={linkId} beside={beside} shown={large} show={setLarge} />}
    </>
  );
}

interface LargeProps extends Pick<Props, 'linkId' | 'beside'> {
  shown: string | null;
  show(image: string | null): void;
}

function LargeImages({ linkId, beside, shown, show }: LargeProps) {
  const round = useOpenRound();
  const images = beside(useRound(round => round));
  const question = images.map(imageKey).join('\n');
  const { content = [] } = useAnswer(`round-images ${linkId} ${question}`, () =>
    Promise.all(images.map(image => readLarge(round, linkId, image))),
  );
  return <LargePhotos photos={content.filter(({ address }) => address)} shown={shown} show={show} />;
}

async function readLarge(round: OpenRound, linkId: string, image: LinkImage) {
  // One that can't be read is left out.
  return { key: imageKey(image), address: await round.thumbnail(linkId, image).catch(() => '') };
}
