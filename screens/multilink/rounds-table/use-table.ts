import { createContext, useContext, useSyncExternalStore } from 'react';
import type { RoundsTable, RoundsTableState } from './table.ts';

/** The rounds of the day that is on screen. */
export const TableContext = createContext<RoundsTable | null>(null);

export function useRoundsTable(): RoundsTable {
  const table = useContext(TableContext);
  if (!table) throw new Error('Rounds are only listed in their table');
  return table;
}

/** A part of the state. The component is drawn again only when this part is another object. */
export function useTableState<T>(choose: (state: RoundsTableState) => T): T {
  const table = useRoundsTable();
  return useSyncExternalStore(table.subscribe, () => choose(table.state()));
}
