import { createContext, type ReactNode } from 'react';
import { followedContext } from '../../kit/followed-context.ts';
import type { RoundsTable } from './table.ts';

/** The rounds of the day that is on screen. */
export const [TableContext, useRoundsTable, useTableState] = followedContext<RoundsTable>(
  'Rounds are only listed in their table',
);

/** What the page around the table knows of links that failed because their stores weren't logged in, by execution. */
export interface MissingLogins {
  missing: readonly string[];
  /** Leads to the login. */
  wayOut: ReactNode;
  /** What is said of those whose stores have been logged in since, in place of the reason. */
  since: Readonly<Record<string, string>>;
}

export const LoginContext = createContext<MissingLogins>({ missing: [], wayOut: null, since: {} });
