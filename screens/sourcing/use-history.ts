/*
 * Polls one page of the decided offers. The query is kept outside React's state, so each reading
 * takes the newest one, and useSyncExternalStore renders its changes.
 */
import { useState, useSyncExternalStore } from 'react';
import type { RecordPage, RecordQuery } from '../../contract/sourcing/records.ts';
import { invokeInBackground } from '../kit/command.ts';
import { followedState } from '../kit/followed-state.ts';
import { usePolled } from '../kit/polling.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';

export const REFRESH_MS = 5000;
export const PAGE_SIZE = 10;

type Query = Pick<RecordQuery, 'status'> & { page: number };

/** The offers that were decided on. While another part of the list is being read, the last one stays on show. */
export function useHistory() {
  const [query] = useState(() => followedState<Query>({ page: 1, status: undefined }));

  async function readPage(): Promise<RecordPage> {
    const { page, status } = query.state();
    const asked = { page, page_size: PAGE_SIZE, ...(status && { status }) };
    const found = await invokeInBackground('sourcing1688.records_list', asked, READ_LIMIT);
    // If page 3 is asked for and 20 offers are left, the last page is 2, so the query moves there
    // and is read again. An empty list still counts as one page, which keeps page 1 valid.
    const lastPage = Math.max(Math.ceil(found.total / PAGE_SIZE), 1);
    if (page <= lastPage) return found;
    query.change({ page: lastPage });
    return readPage();
  }

  const list = usePolled(REFRESH_MS, readPage);
  return {
    ...list,
    query: useSyncExternalStore(query.subscribe, query.state),
    ask(part: Partial<Query>): void {
      query.change(part);
      void list.read();
    },
  };
}

export type History = ReturnType<typeof useHistory>;
