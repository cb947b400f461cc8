/*
 * Shows one line with the number of points of each kind, the first few points with their buttons
 * and the heads of the folds; below it come the full list of reasons and the content of the open
 * folds. It settles nothing itself: a point's button passes its way to goTo, an image's button its
 * id to choose, and the head of a fold a new list of keys to setOpen. The only state kept here is
 * whether the full list is shown. Adopted steps replace the counts, the points and that list,
 * while the folds remain.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { ActionButton, useFocusInPlace } from '../../../kit/actions/index.ts';
import { StatusTag, type Tone } from '../../../kit/state-colors.tsx';
import { FoldButton } from '../fold-button.tsx';
import type { WallFrame } from '../wall.tsx';
import type { OpenPoint, WayOut } from './missing-in-images.ts';

/** What is rarely needed stands folded at the end of the line. */
export interface Fold {
  /**
   * Identifies the fold in the list of open ones and in React, so two folds must not share it.
   */
  key: string;
  title: string;
  /** What it holds, in a few words. */
  note?: string;
  content: ReactNode;
}

interface Props {
  points: OpenPoint[];
  /** In place of what is missing, when nothing can be settled here any more. */
  adopted?: ReactNode;
  /**
   * Their order matters: an image's place here plus one is the number shown for it in the full
   * list.
   */
  frames: WallFrame[];
  folds: Fold[];
  /** The keys of the open folds. */
  open: string[];
  setOpen(keys: string[]): void;
  goTo(way: WayOut): void;
  choose(image: string): void;
}

/**
 * The counts appear in this order. A kind without points still shows its 0, as small text instead
 * of a coloured tag.
 */
const COUNTS: readonly [kind: OpenPoint['kind'], label: string, tone: Tone][] = [
  ['error', '错误', 'error'],
  ['open', '要处理', 'warning'],
  ['waiting', '提醒', 'warning'],
];

/** The others are behind a button. */
const MOST_SHOWN = 2;

/** What is missing in the planned images, with the button that settles it, and the heads of the folds. */
export function PointsLine({ points, adopted, frames, folds, open, setOpen, goTo, choose }: Props) {
  const [showsAll, showAll] = useState(false);
  // The page shows errors above the line.
  const texts = points.filter(({ kind }) => kind !== 'error');
  const details = texts.flatMap(({ images }) => images).length;
  // Also true for few points if they cover several images, because the line doesn't say which: one
  // point with 3 images gives 3 > 1. Two points with one image each give 2 > 2, so there is
  // nothing more to show.
  const hasMore = texts.length > MOST_SHOWN || details > texts.length;
  // Passes on the whole new list and leaves the other folds alone: with 'sources' open, flipping
  // 'photos' gives both keys, and flipping it again leaves 'sources'.
  const flip = (key: string) =>
    setOpen(open.includes(key) ? open.filter(known => known !== key) : [...open, key]);
  // A point without a way, such as images that couldn't follow a change, gets no button. The
  // aria-label adds the point's text because several buttons can have the same label, as when both
  // main and detail images need facts.
  const way = ({ way, text }: OpenPoint) =>
    way && (
      <ActionButton
        size="small"
        uiRole="functional"
        icon={null}
        aria-label={`${way.label}：${text}`}
        onClick={() => goTo(way)}
      >
        {way.label}
      </ActionButton>
    );
  // The different keys make React replace the element when the images are adopted, instead of
  // reusing the one with the status role. In the full list, an image's own needs_processing text
  // comes before the text of its point.
  return (
    <>
      <div className="suite-line">
        {adopted ? (
          <Points key="adopted">{adopted}</Points>
        ) : (
          <Points key="open" role="status">
            {COUNTS.map(([kind, label, tone]) => {
              const of = points.filter(point => point.kind === kind);
              // A point about the whole listing names no images and counts as one: a missing main
              // photo and a point about 3 images make 1 + 3 = 4.
              const count = of.reduce((sum, { images }) => sum + Math.max(images.length, 1), 0);
              const text = `${label} ${count}`;
              return count > 0 ? (
                <StatusTag key={kind} kind={tone}>
                  {text}
                </StatusTag>
              ) : (
                <small key={kind}>{text}</small>
              );
            })}
            {texts.length === 0 && <span className="hint">当前图片规划无待处理摘要</span>}
            {texts.slice(0, MOST_SHOWN).map(point => (
              <span key={point.text} className="suite-point">
                {point.text} {way(point)}
              </span>
            ))}
            {hasMore && (
              <ActionButton
                type="text"
                size="small"
                icon={null}
                aria-expanded={showsAll}
                onClick={() => showAll(!showsAll)}
              >
                {showsAll ? '收起' : '查看全部'}
              </ActionButton>
            )}
          </Points>
        )}
        <div className="fold-buttons">
          {folds.map(({ key, title, note }) => (
            <FoldButton
              key={key}
              name={title}
              note={note}
              isOpen={open.includes(key)}
              open={() => flip(key)}
            />
          ))}
        </div>
      </div>
      {hasMore && showsAll && !adopted && (
        <section className="suite-part" aria-label="图片规划需要处理">
          {texts.some(({ kind }) => kind === 'waiting') && (
            <p className="hint">
              以下仅影响资料不足的可选图片，已有足够资料的图片规划可继续使用。本页不会补造商品事实。
            </p>
          )}
          <ul className="suite-reasons">
            {texts.flatMap(point =>
              point.images.map(image => (
                <li key={image.id}>
                  <ActionButton type="text" size="small" icon={null} onClick={() => choose(image.id)}>
                    {frames.findIndex(({ id }) => id === image.id) + 1}{' '}
                    {frames.find(({ id }) => id === image.id)?.name}
                  </ActionButton>
                  <span>{sellerText(image.needs_processing ?? '') || point.text}</span>
                </li>
              )),
            )}
          </ul>
        </section>
      )}
      {folds
        .filter(({ key }) => open.includes(key))
        .map(({ key, title, content }) => (
          <section key={key} className="suite-part" aria-label={title}>
            {content}
          </section>
        ))}
    </>
  );
}

function Points(props: ComponentProps<'div'>) {
  // The ref and the class come after the spread, so the props can't replace them.
  return <div {...props} ref={useFocusInPlace('suite-points')} className="suite-points" />;
}
