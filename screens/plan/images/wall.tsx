import { LoadingOutlined, PictureOutlined } from '@ant-design/icons';
import type { ReactNode } from 'react';
import { IMAGE_KINDS, type ImageKind, KIND_NAMES } from '../../../contract/images/planned-image.ts';
import { StatusTag, type Tone } from '../../kit/state-colors.tsx';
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
  /** It is there, and no check has found it wrong. */
  isMade?: boolean;
  /** Something that the seller should know of this image. */
  tag?: { text: string; kind: Tone };
  isBusy?: boolean;
  /** What a model paints for this image. The image is drawn with them. */
  parts?: WallFrame[];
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

/** In characters. It fits into the narrowest frame. */
const LONGEST_PART = 6;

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
              {own.map(frame => {
                const number = frames.indexOf(frame) + 1;
                const title = numbered(number, frame.name);
                return (
                  <li key={frame.id}>
                    <Frame
                      frame={frame}
                      title={title}
                      isChosen={frame.id === chosen}
                      open={() => choose(frame.id)}
                    />
                    <small title={frame.name} aria-hidden>
                      {/* A long name breaks itself rather than leave its number alone. */}
                      {title.replace(/ (?:· )?/, gap => gap.replaceAll(' ', '\u00a0'))}
                    </small>
                    {frame.parts && (
                      <div className="image-parts">
                        <small aria-hidden>AI画的{frame.kind === 'detail' ? '背景' : '场景'}</small>
                        {frame.parts.map(part => (
                          <Part
                            key={part.id}
                            part={part}
                            number={number}
                            isChosen={part.id === chosen}
                            open={() => choose(part.id)}
                          />
                        ))}
                      </div>
                    )}
                  </li>
                );
              })}
            </ol>
          </section>
        );
      })}
    </div>
  );
}

/** Many SKUs have names that begin with a number as well, such as "24色". */
function numbered(place: number, name: string): string {
  return `${place} ${/^\d/.test(name) ? '· ' : ''}${name}`;
}

interface FrameProps {
  frame: WallFrame;
  title: string;
  isChosen: boolean;
  open(): void;
}

function Frame({ frame, title, isChosen, open }: FrameProps) {
  const { words, picture, isPhoto, tag, isBusy } = frame;
  return (
    <button
      type="button"
      className="image-frame"
      aria-label={tag ? `${title}，${tag.text}` : title}
      aria-pressed={isChosen}
      // A frame has room for four short lines.
      title={words.join('\n')}
      onClick={open}
    >
      {picture ? (
        <img src={picture} alt="" draggable={false} data-photo={isPhoto} />
      ) : (
        !isBusy && <span>{words.flatMap(line => [...inParts(line), '\n'])}</span>
      )}
      {isBusy && !picture && <LoadingOutlined aria-hidden />}
      {tag && <StatusTag kind={tag.kind}>{tag.text}</StatusTag>}
    </button>
  );
}

/** Below its image, and too small for words. */
function Part({
  part,
  number,
  isChosen,
  open,
}: { part: WallFrame; number: number } & Omit<FrameProps, 'frame' | 'title'>) {
  const { name, picture, tag, isBusy } = part;
  const title = `第 ${number} 张的${name}${tag ? `，${tag.text}` : ''}`;
  return (
    <button
      type="button"
      className="image-frame"
      data-tone={tag?.kind}
      aria-label={title}
      aria-pressed={isChosen}
      title={title}
      onClick={open}
    >
      {picture ? (
        <img src={picture} alt="" draggable={false} />
      ) : isBusy ? (
        <LoadingOutlined aria-hidden />
      ) : (
        <PictureOutlined aria-hidden />
      )}
    </button>
  );
}

/** A line breaks after "适用人群：" rather than within it. */
function inParts(line: string): ReactNode[] {
  return line
    .split(/(?<=[：，；])/)
    .map((part, index) => (part.length > LONGEST_PART ? part : <span key={index}>{part}</span>));
}
