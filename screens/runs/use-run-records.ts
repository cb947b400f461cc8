import { message } from 'antd';
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { PageCommand, PayloadArguments, ResultOf } from '../../contract/commands/index.ts';
import { invokeCommand } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { createRunRecords, type RunRecords, type RunRecordsState } from './run-records.ts';

const REFRESH_MS = 1500;

/** The page's records for as long as it is on show. They are kept up to date while the seller can see them. */
export function useRunRecords(): [RunRecords, RunRecordsState] {
  const [records] = useState(() => createRunRecords({ invoke: invokeLater, report: showFailure }));
  const state = useSyncExternalStore(records.subscribe, records.state);
  useEffect(() => {
    void records.load({});
    const timer = setInterval(() => {
      if (document.visibilityState === 'visible' && document.hasFocus()) void records.refresh();
    }, REFRESH_MS);
    return () => {
      clearInterval(timer);
      records.end();
    };
  }, [records]);
  return [records, state];
}

/** The page itself shows how its reads go. Sent after the click, they don't count as work of the button. */
async function invokeLater<T extends PageCommand>(
  type: T,
  ...payload: PayloadArguments<T>
): Promise<ResultOf<T>> {
  await null;
  return invokeCommand(type, ...payload);
}

function showFailure(failure: unknown): void {
  void message.error(userErrorText(failure));
}
