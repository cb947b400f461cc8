import { message } from 'antd';
import { useState } from 'react';
import type { RecordDeletion } from '../../../contract/assistant.ts';
import { readStored, SELECTED_PLAN, writeStored } from '../../kit/storage.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { fireWindowEvent } from '../../kit/window-events.ts';
import { useAssistant } from '../assistant-context.ts';
import { clearAssistantRecords, STILL_DELETING } from '../clear-records.ts';

export interface Deletion {
  /** One deletion at a time. */
  busy: boolean;
  remove(record: Pick<RecordDeletion, 'kind' | 'id' | 'session_id'>): Promise<void>;
  clear(): Promise<void>;
}

/** Deletes what the assistant remembers, and tells in passing when that has failed. `refresh` reads the lists again. */
export function useDeletion(refresh: () => Promise<unknown>): Deletion {
  const assistant = useAssistant();
  const [busy, setBusy] = useState(false);

  async function run(request: Parameters<typeof clearAssistantRecords>[0]): Promise<void> {
    setBusy(true);
    try {
      const ended = await clearAssistantRecords(request);
      if (ended === 'open') void message.info(STILL_DELETING);
      if (ended === 'done' && request.action === 'delete') forgetCurrent(request);
    } catch (failure) {
      tellFailure(failure);
    }
    // Also after a failure: it can be gone all the same.
    await Promise.all([refresh(), assistant.read()]);
    setBusy(false);
  }

  return {
    busy,
    remove: record => run({ action: 'delete', session_id: assistant.state().session?.id, ...record }),
    clear: () => run({ action: 'clear' }),
  };
}

/** A product that the seller has removed isn't the one that they mean when they name none. */
function forgetCurrent({ kind, id }: RecordDeletion): void {
  const isProduct = kind === 'product' || kind === 'current_product';
  if (!isProduct || readStored(SELECTED_PLAN) !== id) return;
  writeStored(SELECTED_PLAN, null);
  fireWindowEvent('plan-list-changed');
}
