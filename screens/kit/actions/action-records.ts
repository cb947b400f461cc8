import { useSyncExternalStore } from 'react';
import type { ActionStatus } from '../action-result.ts';
import type { ActionTarget } from '../window-events.ts';
import { actionOutcome } from './outcome.ts';

/** One run of an action. */
export interface ActionRecord {
  readonly key: string;
  readonly label: string;
  /** The page on which the action started. */
  readonly page: string;
  /** From the start of the action until its outcome is known. */
  running: boolean;
  /** How many commands and promises of the action haven't ended yet. */
  open: number;
  /** The action has sent a command or returned a promise. Only then does it have an outcome to show. */
  async: boolean;
  /** The assistant does the work. Its own pages show the progress. */
  assistant: boolean;
  cancelled: boolean;
  result?: unknown;
  failure?: { error: unknown };
  status?: ActionStatus;
  text: string;
  /** The original message of the failure without secrets, when `text` is different. */
  rawError: string;
  target?: ActionTarget;
  dismissed: boolean;
  /** When the outcome became known, in milliseconds since the epoch; 0 before that. */
  endedAt: number;
  timer?: ReturnType<typeof setTimeout>;
  readonly settled: PromiseWithResolvers<unknown>;
}

const MOST_RECORDS = 150;

/** In the order in which they started. A control may run again while an earlier run is still open. */
const records = new Set<ActionRecord>();
const listeners = new Set<() => void>();
let version = 0;
let page = '';
let active: ActionRecord | undefined;

/**
 * Runs an action, and settles with its outcome. The commands that it sends at once and the promise that it returns
 * belong to it. It ends when all of them have ended.
 */
export function runTrackedAction(key: string, label: string, action: () => unknown): Promise<unknown> {
  return startAction(key, label, action).settled.promise;
}

/** The same for a control that needs the record of its own run. Other runs may have the same key. */
export function startAction(key: string, label: string, action: () => unknown): ActionRecord {
  const record = startRecord(key, label);
  const outer = active;
  active = record;
  try {
    const value = action();
    if (isThenable(value)) attachCommand(record, value);
    else record.result ??= value;
  } catch (error) {
    attachCommand(record, Promise.reject(error));
  } finally {
    active = outer;
  }
  finishActionRecord(record);
  return record;
}

function startRecord(key: string, label: string): ActionRecord {
  for (const earlier of records) if (earlier.key === key && !earlier.running) records.delete(earlier);
  const record: ActionRecord = {
    key,
    label,
    page,
    running: true,
    open: 0,
    async: false,
    assistant: false,
    cancelled: false,
    text: '',
    rawError: '',
    dismissed: false,
    endedAt: 0,
    settled: Promise.withResolvers(),
  };
  records.add(record);
  return record;
}

/** The action that is being started at this moment. */
export function activeAction(): ActionRecord | undefined {
  return active;
}

/** Adds work to an action. The action waits for it and takes over its outcome. */
export function attachCommand(record: ActionRecord, work: PromiseLike<unknown>): void {
  record.open += 1;
  record.async = true;
  notifyActionStore();
  const end = () => {
    record.open -= 1;
    finishActionRecord(record);
  };
  work.then(
    result => {
      // When the handler returns nothing, the answer of its last command is the result.
      if (result !== undefined) record.result = result;
      end();
    },
    error => {
      record.failure = { error };
      end();
    },
  );
}

/** Ends an action when all its work has ended. It also waits for work that ends at the same moment. */
export function finishActionRecord(record: ActionRecord): void {
  clearTimeout(record.timer);
  record.timer = setTimeout(() => {
    if (record.open > 0) return;
    record.running = false;
    if (record.async) {
      Object.assign(record, actionOutcome(record));
      record.endedAt = Date.now();
      prune();
      notifyActionStore();
    } else records.delete(record);
    if (record.failure) record.settled.reject(record.failure.error);
    else record.settled.resolve(record.result);
  }, 0);
}

function prune(): void {
  for (const oldest of records) {
    if (records.size <= MOST_RECORDS) return;
    if (!oldest.running) records.delete(oldest);
  }
}

/** The run with this key that hasn't ended. If there is none, the last one. */
export function getActionRecord(key: string): ActionRecord | undefined {
  let last: ActionRecord | undefined;
  for (const record of records) {
    if (record.key !== key) continue;
    if (record.running) return record;
    last = record;
  }
  return last;
}

export function dismissActionRecord(record: ActionRecord): void {
  if (record.dismissed) return;
  record.dismissed = true;
  notifyActionStore();
}

/** To be called when another page opens. The outcomes of earlier actions are then not shown any more. */
export function setActionPage(next: string): void {
  if (next === page) return;
  page = next;
  for (const record of records) record.dismissed = true;
  notifyActionStore();
}

/** All runs that are still known, in the order in which they started. */
export function actionRecords(): ActionRecord[] {
  return [...records];
}

export function subscribeActionStore(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function notifyActionStore(): void {
  version += 1;
  for (const listener of listeners) listener();
}

/** Renders a component again at every change of the store. */
export function useActionStore(): number {
  return useSyncExternalStore(subscribeActionStore, () => version);
}

/** Whether a run still has open work. The control is drawn again only when this changes. */
export function useRunning(find: () => ActionRecord | undefined): boolean {
  return useSyncExternalStore(subscribeActionStore, () => {
    const record = find();
    return Boolean(record?.running && record.async);
  });
}

function isThenable(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as PromiseLike<unknown> | null | undefined)?.then === 'function';
}
