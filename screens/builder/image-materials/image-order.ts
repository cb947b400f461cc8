import type { DraftAsset } from '../../../contract/listings/drafts.ts';

/** The order of the main images after one was moved to the place of another. Undefined when nothing changes. */
export function orderAfterMove(assets: DraftAsset[], moved: string, onto: string): string[] | undefined {
  const order = assets.filter(({ category }) => category === 'main').map(({ id }) => id);
  const from = order.indexOf(moved);
  const to = order.indexOf(onto);
  if (from < 0 || to < 0 || from === to) return undefined;
  return order.toSpliced(from, 1).toSpliced(to, 0, moved);
}
