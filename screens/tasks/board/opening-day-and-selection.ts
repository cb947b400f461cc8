import { localDay } from '../../../contract/days.ts';
import { parseStored, readStored } from '../../kit/storage.ts';
import {
  isHandedOver,
  readLatestTaskHandoff,
  readTaskHandoff,
  SELECTED_PRODUCTS,
  TASK_DATE,
  TASK_STORES,
} from '../../kit/task-handoff.ts';
import { readLastRun } from './last-run.ts';
import type { BoardFacts } from './state.ts';

/** The stores that were chosen when the page was closed. Products that were interrupted go on in the same ones. */
export const CHOSEN_STORES = 'tasks.stores';
/** The date that was chosen when the page was closed. */
export const LAST_TASK_DATE = 'publish.taskdate';

/** The facts with which the page opens. The listing builder has chosen them, or the seller on the last visit. */
export function openingFacts(): BoardFacts {
  const handoff = readTaskHandoff();
  const autoStart = isHandedOver(handoff) ? handoff : null;
  const builderStores = takeFromSession(TASK_STORES);
  const builderDate = takeFromSession(TASK_DATE);
  const today = localDay(new Date());
  const date = autoStart?.publish_date || builderDate || lastDate(today);
  const taskDate = /^\d{4}-\d{2}-\d{2}$/.test(date) ? date : today;
  return {
    tab: 'single',
    taskDate,
    taskRows: null,
    liveStatus: {},
    liveStatusRead: false,
    storeLogins: null,
    precheckResults: {},
    openDays: [],
    taskSchedules: null,
    taskReadFailure: '',
    liveReadFailure: '',
    scheduleReadFailure: '',
    lastRun: readLastRun(taskDate),
    setupRequired: false,

    taskQuery: '',
    storeFilter: '',
    phaseFilter: '',
    selectedRecordIds: autoStart ? [autoStart.product_record_id] : savedSelection(),
    chosenStoreIds: autoStart?.store_ids ?? textList(builderStores ?? readStored(CHOSEN_STORES)),
    currentPage: 1,
    pageSize: 10,

    syncing: false,
    prechecking: false,

    pendingStart: null,
    startError: '',
    startInFlight: false,
    startUnclear: false,
    autoStartPending: autoStart !== null,
    handoffNotice: '',
    latestHandoff: readLatestTaskHandoff(),

    detailsRecordId: '',
    skuRecordId: '',
    linksRecordId: '',
    roundToPublish: '',
    statusRows: null,
    copyingRecordId: '',
    scheduleDialogOpen: false,
  };
}

/** The date of the last visit, unless that day is over. */
function lastDate(today: string): string {
  const date = readStored(LAST_TASK_DATE) ?? '';
  return date > today ? date : today;
}

/** Earlier versions have stored task keys, which begin with the product's record id. */
function savedSelection(): string[] {
  const recordIds = textList(readStored(SELECTED_PRODUCTS)).map(entry => entry.split(':', 1)[0] as string);
  return [...new Set(recordIds)];
}

function textList(json: string | null): string[] {
  const list = parseStored(json);
  return Array.isArray(list) ? list.map(String) : [];
}

/** Reads a value that is only for the next visit, and removes it. */
function takeFromSession(key: string): string | null {
  const value = sessionStorage.getItem(key);
  sessionStorage.removeItem(key);
  return value;
}
