import { useEffect, useState, useSyncExternalStore } from 'react';
import { startPolling } from '../kit/polling.ts';
import { tellFailure } from '../kit/tell-failure.ts';
import { createRunRecords, type RunRecords, type RunRecordsState } from './run-records.ts';

export const REFRESH_MS = 1500;

/** The records while the page is open. They are read again while the seller looks at the page. */
export function useRunRecords(): [RunRecords, RunRecordsState] {
  const [records] = useState(() => createRunRecords(tellFailure));
  const state = useSyncExternalStore(records.subscribe, records.state);
  useEffect(() => {
    void records.load();
    const endPolling = startPolling({ everyMs: () => REFRESH_MS, read: records.refresh });
    return () => {
      endPolling();
      records.end();
    };
  }, [records]);
  return [records, state];
}
