import type { DraftAsset } from '../../../contract/drafts.ts';

/** The main images after one was moved onto another, whose place it takes; nothing when that moves none. */
export function orderAfterMove(assets: DraftAsset[], moved: string, onto: string): string[] | undefined {
  const order = assets.filter(({ category }) => category === 'main').map(({ id }) => id);
  const from = order.indexOf(moved);
  const to = order.indexOf(onto);
  if (from < 0 || to < 0 || from === to) return undefined;
  return order.toSpliced(from, 1).toSpliced(to, 0, moved);
}
