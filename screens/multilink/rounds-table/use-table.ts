import { type ComponentType, createContext, useContext, useSyncExternalStore } from 'react';
import type { RoundsTable, RoundsTableState } from './table.ts';

/** The rounds of the day that is on screen. */
export const TableContext = createContext<RoundsTable | null>(null);

/** Says what links need whose stores weren't logged in. The page around the table knows it. */
export type LoginNotice = ComponentType<{ executionIds: readonly string[] }>;
export const LoginContext = createContext<LoginNotice>(() => null);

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
