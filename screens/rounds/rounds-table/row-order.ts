import type { MultiLinkTaskRow, RoundPhase } from '../../../contract/rounds/publishing.ts';

/** What the seller has to look at comes first. */
export const FIRST: readonly RoundPhase[] = ['running', 'paused', 'uncertain', 'failed', 'pending', 'missed'];

export const LAST: readonly RoundPhase[] = [
  'waiting',
  'generating',
  'cancelled',
  'planned',
  'success',
  'inactive',
];

export const ORDER = [...FIRST, ...LAST];

/** The rounds by id. Those that are on screen already keep their order, whatever becomes of them; new ones come first. */
export function inOrder(rows: readonly MultiLinkTaskRow[], before: readonly string[]): string[] {
  const ids = rows
    .toReversed()
    .toSorted((one, other) => ORDER.indexOf(one.state) - ORDER.indexOf(other.state))
    .map(({ plan_id }) => plan_id);
  return [...ids.filter(id => !before.includes(id)), ...before.filter(id => ids.includes(id))];
}
