import { createContext, type ReactNode, useContext, useSyncExternalStore } from 'react';
import type { RoundsTable, RoundsTableState } from './table.ts';

/** The rounds of the day that is on screen. */
export const TableContext = createContext<RoundsTable | null>(null);

/** What the page around the table knows of links that failed because their stores weren't logged in, by execution. */
export interface MissingLogins {
  missing: readonly string[];
  /** Leads to the login. */
  wayOut: ReactNode;
  /** What is said of those whose stores have been logged in since, in place of the reason. */
  since: Readonly<Record<string, string>>;
}

export const LoginContext = createContext<MissingLogins>({ missing: [], wayOut: null, since: {} });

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
