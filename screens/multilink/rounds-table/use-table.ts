import { followedContext } from '../../kit/followed-context.ts';
import type { RoundsTable } from './table.ts';

/** The rounds of the day that is on screen. */
export const [TableContext, useRoundsTable, useTableState] = followedContext<RoundsTable>(
  'Rounds are only listed in their table',
);
