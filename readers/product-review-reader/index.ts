import { setTimeout as pause } from 'node:timers/promises';
import {
  isComplaint,
  type ReviewEvidence,
  type ReviewTag,
} from '../../contract/products/buyer-complaints.ts';
import type { ForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { pageScript } from '../../platform/page-script.ts';
import { nullWhenChanged } from '../reading-window.ts';
import { evidence, NOT_SELECTED } from './evidence.ts';
import { type ClickPoint, EXPAND_ARROW, type ReviewSnapshot } from './snapshot.ts';

export const SNAPSHOT = await pageScript(new URL('./snapshot.page.ts', import.meta.url));
export const POINT = await pageScript(new URL('./point.page.ts', import.meta.url));

const AFTER_CLICK_MS = 400;

/** An element is clicked once it has stayed where it is so many times in a row, and the page as long as it is. */
const AT_REST = 3;
const REST_PAUSE_MS = 100;

const WAITING = { tries: 20, pauseMs: 250 };
/** What a click brings may come from a server, and with a bad line that takes long. */
const TRIES_AFTER_CLICK = 60;

const ALL_REVIEWS = ['查看全部', '查看全部评价'];
const EXPAND = ['展开', '展开全部', '展开更多', '更多标签', '全部标签'];

/** Collects what buyers complain about from the product page that the window shows. `guard` fails when nobody waits any more. */
export async function read(
  window: Pick<ForeignWindow, 'run' | 'click'>,
  goodsId: string,
  guard: () => void,
): Promise<ReviewEvidence> {
  let hasClicked = false;

  async function look(): Promise<ReviewSnapshot> {
    guard();
    // The page can't reach the script, so the answer has this form.
    return (await window.run(SNAPSHOT)) as ReviewSnapshot;
  }

  /** False when there isn't exactly one such element that can be clicked. */
  async function click(...labels: string[]): Promise<boolean> {
    const find = async () => {
      guard();
      return (await window.run(POINT, { labels, id: goodsId })) as ClickPoint | null;
    };
    let point = await find();
    // Pictures that are still coming push the element away from under the mouse.
    for (let tries = 0, same = 0; point && same < AT_REST && tries < WAITING.tries; tries += 1) {
      await pause(REST_PAUSE_MS);
      const next = await find();
      same = JSON.stringify(next) === JSON.stringify(point) ? same + 1 : 0;
      point = next;
    }
    if (!point) return false;
    guard();
    await window.click(point);
    hasClicked = true;
    await pause(AFTER_CLICK_MS);
    return true;
  }

  /** Undefined when the page doesn't come so far. */
  async function lookUntil(
    isReached: (shown: ReviewSnapshot) => boolean | Promise<boolean>,
  ): Promise<ReviewSnapshot | undefined> {
    for (let tries = 0; tries < (hasClicked ? TRIES_AFTER_CLICK : WAITING.tries); tries += 1) {
      const found = await look()
        .then(async shown => ((await isReached(shown)) ? shown : null))
        .catch(nullWhenChanged);
      if (found) return found;
      await pause(WAITING.pauseMs);
    }
    return undefined;
  }

  let shown = await look();
  if (shown.product_id !== goodsId) return evidence(shown, goodsId);
  let isOpened = false;
  // The reviews may come after the rest of the page. Some pages show only a few of them at first.
  const all = await lookUntil(async shown => {
    if (showsAll(shown)) return true;
    if (!isOpened) isOpened = await click(...ALL_REVIEWS);
    return false;
  });
  shown = all ?? (await look());
  if (shown.product_id === goodsId && showsAll(shown) && !shown.expanded) {
    // What is written so may also unfold another part of the page.
    if (await click(...EXPAND)) shown = await look();
    if (!shown.expanded && shown.expander_collapsed && (await click(EXPAND_ARROW))) shown = await look();
  }
  const { expanded } = shown;
  const found = evidence(shown, goodsId, expanded);
  const complaint = found.tags.find(isComplaint);
  if (found.status !== NOT_SELECTED || !complaint || !(await click(complaint.text))) return found;
  const filtered = saysEverybody(complaint, shown) ? await look() : await lookUntil(showsOthers(shown));
  return evidence(filtered ?? { ...(await look()), cards: [] }, goodsId, expanded);
}

function showsAll({ tags }: ReviewSnapshot): boolean {
  return tags.some(({ label }) => label === '全部');
}

/** Then the same reviews stay when the tag is selected. */
function saysEverybody({ count_text }: ReviewTag, { tags }: ReviewSnapshot): boolean {
  const all = tags.find(({ label }) => label === '全部')?.count_text;
  return count_text === all && /^\d+$/.test(count_text ?? '');
}

/** The page goes on showing all reviews until those behind the tag have come. Praise would count as a complaint. */
function showsOthers(earlier: ReviewSnapshot): (shown: ReviewSnapshot) => boolean {
  let last = '';
  return shown => {
    const texts = textsOf(shown);
    const isSettled = texts !== '' && texts !== textsOf(earlier) && texts === last;
    last = texts;
    return isSettled;
  };
}

function textsOf({ cards }: ReviewSnapshot): string {
  return cards.map(({ text }) => text).join('\n');
}
