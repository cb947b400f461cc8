import { LoadingOutlined } from '@ant-design/icons';
import type { ReactNode } from 'react';
import { IMAGE_KINDS, type ImageKind, KIND_NAMES } from '../../../contract/image-suite.ts';
import { StatusTag, type Tone } from '../../kit/tones.tsx';
import './wall.css';

/** One image on the wall: what is planned for it, and later the image itself. Its place never changes. */
export interface WallFrame {
  id: string;
  kind: ImageKind;
  /** What the image is for, such as “核心卖点”. */
  name: string;
  /** The planned texts, shown until there is an image. */
  words: string[];
  /** The finished image, or the photo that shows what it will be like. */
  picture?: string;
  isPhoto?: boolean;
  /** Something that the seller should know of this image. */
  tag?: { text: string; kind: Tone };
  isBusy?: boolean;
}

interface Props {
  /** In the order of the plan. Their numbers count through all kinds. */
  frames: WallFrame[];
  /** Beside the name of each kind, such as "10 张" or "3/13". */
  countOf(frames: WallFrame[]): ReactNode;
  /** The id of the image that is open in the drawer. */
  chosen?: string;
  choose(id: string): void;
}

/** All images of a listing at once. A click opens one of them. */
export function Wall({ frames, countOf, chosen, choose }: Props) {
  return (
    <div className="image-wall">
      {IMAGE_KINDS.map(kind => {
        const own = frames.filter(frame => frame.kind === kind);
        if (own.length === 0) return null;
        return (
          <section key={kind} aria-label={KIND_NAMES[kind]}>
            <h3>
              {KIND_NAMES[kind]}
              <small>{countOf(own)}</small>
            </h3>
            <ol data-kind={kind}>
              {own.map(frame => (
                <li key={frame.id}>
                  <Frame frame={frame} isChosen={frame.id === chosen} open={() => choose(frame.id)} />
                  <small title={frame.name}>
                    {frames.indexOf(frame) + 1} {frame.name}
                  </small>
                </li>
              ))}
            </ol>
          </section>
        );
      })}
    </div>
  );
}

function Frame({ frame, isChosen, open }: { frame: WallFrame; isChosen: boolean; open(): void }) {
  const { name, words, picture, isPhoto, tag, isBusy } = frame;
  return (
    <button type="button" className="image-frame" aria-label={name} aria-pressed={isChosen} onClick={open}>
      {picture ? (
        <img src={picture} alt={name} draggable={false} data-photo={isPhoto} />
      ) : (
        !isBusy && <span>{words.join('\n')}</span>
      )}
      {isBusy && !picture && <LoadingOutlined aria-hidden />}
      {tag && <StatusTag kind={tag.kind}>{tag.text}</StatusTag>}
    </button>
  );
}
