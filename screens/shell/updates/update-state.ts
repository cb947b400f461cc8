import { useSyncExternalStore } from 'react';
import type { MaintenanceRecord, UpdateState } from '../../../contract/updates.ts';
import { invokeCommand, invokeInBackground } from '../../kit/command.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { NO_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';

/** What the window knows about updates. The top bar, the dialog and the version page share it. */
interface Updates {
  update: UpdateState;
  maintenance: MaintenanceRecord;
}

export type UpdateCommand = 'updates.check' | 'updates.download' | 'updates.install';

const NO_UPDATE: UpdateState = { phase: 'idle', version: '', notes: '', percent: 0, error: '' };

let updates: Updates = { update: NO_UPDATE, maintenance: { maintenance: false } };
const listeners = new Set<() => void>();
let unsubscribe = () => {};
const maintenanceReads = onlyNewest();

export function useUpdates(): Updates {
  return useSyncExternalStore(follow, () => updates);
}

/** Sends a command to the updater and shows its answer. */
export async function askUpdater(command: UpdateCommand): Promise<UpdateState> {
  const tell = (error: string) => learn({ update: { ...updates.update, error } });
  tell('');
  try {
    const update = await invokeInBackground(command, {}, NO_LIMIT);
    if (!('phase' in update)) throw new Error(update.message);
    learn({ update });
    return update;
  } catch (failure) {
    // The update stays ready. The seller may come back minutes later, and then reads why it wasn't installed.
    if (command === 'updates.install') tell(failureText(failure));
    throw failure;
  } finally {
    void readMaintenance();
  }
}

export async function readUpdate(): Promise<void> {
  const before = updates.update;
  const update = await invokeInBackground('updates.status', {}, NO_LIMIT).catch(() => null);
  // An event that came meanwhile is newer than this answer. A test version answers without a phase.
  if (update && updates.update === before) learn({ update: { ...NO_UPDATE, ...update } });
}

export async function readMaintenance(): Promise<void> {
  const isNewest = maintenanceReads.begin();
  const maintenance = await invokeInBackground('system.update_status', {}, NO_LIMIT).catch(() => null);
  if (maintenance && isNewest()) learn({ maintenance });
}

export async function finishMaintenance(): Promise<void> {
  const maintenance = await invokeCommand('system.finish_update');
  maintenanceReads.dropOpen();
  learn({ maintenance });
}

function learn(news: Partial<Updates>): void {
  updates = { ...updates, ...news };
  for (const listener of listeners) listener();
}

function follow(listener: () => void): () => void {
  listeners.add(listener);
  if (listeners.size === 1) {
    unsubscribe = window.listingApp.onUpdate(update => learn({ update }));
    void readUpdate();
  }
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) unsubscribe();
  };
}
