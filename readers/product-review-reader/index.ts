import { setTimeout as pause } from 'node:timers/promises';
import { isComplaint, type ReviewEvidence } from '../../contract/product-reference.ts';
import type { ForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { pageScript } from '../../platform/page-script.ts';
import { evidence, NOT_SELECTED } from './evidence.ts';
import { EXPAND_ARROW, type ReviewSnapshot } from './snapshot.ts';

export const SNAPSHOT = await pageScript(new URL('./snapshot.page.ts', import.meta.url));
export const POINT = await pageScript(new URL('./point.page.ts', import.meta.url));

const AFTER_CLICK_MS = 400;

const ALL_REVIEWS = ['查看全部', '查看全部评价'];
const EXPAND = ['展开', '展开全部', '更多', '查看更多', '展开更多'];

/** Collects what buyers complain about from the product page that the window shows. `guard` fails when nobody waits any more. */
export async function read(
  window: Pick<ForeignWindow, 'run' | 'click'>,
  goodsId: string,
  guard: () => void,
): Promise<ReviewEvidence> {
  async function look(): Promise<ReviewSnapshot> {
    guard();
    // The page can't reach the script, so the answer has this form.
    return (await window.run(SNAPSHOT)) as ReviewSnapshot;
  }

  /** False when there isn't exactly one such element that can be clicked. */
  async function click(...labels: string[]): Promise<boolean> {
    guard();
    const point = await window.run(POINT, { labels, id: goodsId });
    if (!point) return false;
    guard();
    await window.click(point as { x: number; y: number });
    await pause(AFTER_CLICK_MS);
    return true;
  }

  let shown = await look();
  if (shown.product_id !== goodsId) return evidence(shown, goodsId);
  const showsAll = () => shown.tags.some(({ label }) => label === '全部');
  if (!showsAll()) {
    await click(...ALL_REVIEWS);
    shown = await look();
  }
  if (shown.product_id === goodsId && showsAll() && !shown.expanded) {
    const isClicked = await click(...EXPAND);
    if (!isClicked && shown.expander_collapsed) await click(EXPAND_ARROW);
    shown = await look();
  }
  const { expanded } = shown;
  const found = evidence(shown, goodsId, expanded);
  if (found.status !== NOT_SELECTED) return found;
  const complaint = found.tags.find(isComplaint);
  if (!complaint || !(await click(complaint.text))) return found;
  return evidence(await look(), goodsId, expanded);
}
