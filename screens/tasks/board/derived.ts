import { localDay } from '../../../contract/days.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import {
  type ListingTaskRow,
  type PrecheckResult,
  type TaskExecutionStatus,
  taskKey,
} from '../../../contract/tasks.ts';
import { statusTone } from '../../kit/tones.tsx';
import { missingTasks } from '../allowed-actions.ts';
import { filterTaskRows } from '../listed-products.ts';
import { isDismissible, lackedLogin, type ProductTaskRow, taskItemStatus, taskRowStatus } from '../phases.ts';
import type { BoardFacts, BoardState, Product } from './state.ts';

/** Everything that is computed from the facts. */
export function boardState(facts: BoardFacts): BoardState {
  const { taskDate, liveStatus, selectedRecordIds, currentPage, pageSize } = facts;
  const taskRows = facts.taskRows ?? [];
  const productRows = groupByProduct(taskRows);
  const products = Object.fromEntries(productRows.map(row => [row.record_id, productOf(row, facts)]));
  const { taskQuery: query, storeFilter: store, phaseFilter: phase } = facts;
  const shown = filterTaskRows(productRows, { query, store, phase }, liveStatus);
  const visibleRows = shown.map(row => row.record_id);
  const executions = Object.values(liveStatus);
  const state = {
    ...facts,
    products,
    visibleRows,
    pageRows: visibleRows.slice((currentPage - 1) * pageSize, currentPage * pageSize),
    ...startable(taskRows, facts),
    dismissibleIds: selectedRecordIds.filter(id => isDismissible(products[id]?.phase)),
    tasksWithoutLogin: tasksWithoutLogin(facts),
    taskListBusy: facts.syncing || facts.startUnclear || facts.autoStartPending,
    anyExecutionLive: executions.some(({ execution_live }) => execution_live),
    activeBatchStates: executions.filter(
      entry => entry.execution_live && entry.batch_label && isOfBatch(entry, taskDate),
    ),
  };
  return { ...state, startBlockedReason: startBlockedReason(state) };
}

/** The stores in which the selected products can be published, and those that have them already. */
function startable(
  taskRows: readonly ListingTaskRow[],
  { liveStatus, selectedRecordIds, chosenStoreIds }: BoardFacts,
): Pick<BoardState, 'storeOptions' | 'publishedStoreIds' | 'targetStoreIds' | 'startTaskKeys'> {
  const done = taskRows.filter(row => taskItemStatus(row, liveStatus) === 'success');
  const published = new Set(done.map(row => row.task_key));
  const open = new Set(taskRows.map(row => row.task_key).filter(key => !published.has(key)));
  const storeOptions = storesOf(taskRows);
  const hasAll = (storeId: string) => selectedRecordIds.every(id => published.has(taskKey(id, storeId)));
  const publishedStoreIds =
    selectedRecordIds.length > 0 ? storeOptions.map(store => store.record_id).filter(hasAll) : [];
  const targetStoreIds = chosenStoreIds.filter(
    id => storeOptions.some(store => store.record_id === id) && !publishedStoreIds.includes(id),
  );
  return {
    storeOptions,
    publishedStoreIds,
    targetStoreIds,
    startTaskKeys: selectedRecordIds
      .flatMap(id => targetStoreIds.map(storeId => taskKey(id, storeId)))
      .filter(key => open.has(key)),
  };
}

/** Whether an execution belongs to a batch that may have run for this day. */
export function isOfBatch({ batch_id, publish_date }: TaskExecutionStatus, taskDate: string): boolean {
  return batch_id !== '' && (!publish_date || publish_date === taskDate);
}

/** The day's tasks that failed because the store was not logged in. */
export function failedForLogin({
  liveStatus,
  taskDate,
}: Pick<BoardFacts, 'liveStatus' | 'taskDate'>): TaskExecutionStatus[] {
  return Object.values(liveStatus).filter(entry => lackedLogin(entry) && isOfBatch(entry, taskDate));
}

function tasksWithoutLogin(facts: BoardFacts): string[] {
  const { storeLogins } = facts;
  const isLoggedIn = ({ task_key, finished_at }: TaskExecutionStatus) =>
    storeLogins?.some(
      ({ record_id, login_status, last_checked = 0 }) =>
        task_key.endsWith(`:${record_id}`) &&
        statusTone(login_status) === 'success' &&
        last_checked * 1000 > Date.parse(finished_at),
    );
  const failed = storeLogins ? failedForLogin(facts) : [];
  // Once the seller has settled a task, it needs no login any more.
  return failed.flatMap(execution =>
    execution.manual_state || isLoggedIn(execution) ? [] : execution.task_key,
  );
}

function groupByProduct(taskRows: readonly ListingTaskRow[]): ProductTaskRow[] {
  const products = Map.groupBy(taskRows, row => row.record_id);
  return [...products.values()].map(items => ({ ...(items[0] as ListingTaskRow), items }));
}

function productOf(row: ProductTaskRow, { liveStatus, precheckResults }: BoardFacts): Product {
  const executionKeys = row.items.flatMap(({ task_key, multi_link }) => [
    task_key,
    ...(multi_link?.items ?? []).map(({ execution_key }) => execution_key),
  ]);
  return {
    row,
    phase: taskRowStatus(row, liveStatus),
    liveStatus: Object.fromEntries(
      executionKeys.flatMap(key => {
        const execution = liveStatus[key];
        return execution ? [[key, execution]] : [];
      }),
    ),
    precheckResults: row.items
      .map(({ task_key }) => precheckResults[task_key])
      .filter((result): result is PrecheckResult => result !== undefined),
  };
}

function storesOf(taskRows: readonly ListingTaskRow[]): StoreRecord[] {
  const stores = new Map<string, StoreRecord>();
  for (const { store_record_id: record_id, 店铺编号, 店铺后台名称 } of taskRows)
    stores.set(record_id, { record_id, name: 店铺后台名称, 店铺编号, 店铺后台名称 });
  return [...stores.values()];
}

function startBlockedReason(state: Omit<BoardState, 'startBlockedReason'>): string {
  if (state.setupRequired) return '请先在设置中连接飞书';
  if (!state.taskListBusy && onlyPausedLeft(state)) return '请先在“详情”中继续已暂停的任务，或“停止全部”';
  if (state.taskListBusy || state.anyExecutionLive) return '有任务正在处理，请稍候';
  const missing = missingTasks(state);
  if (missing) return missing;
  return state.taskDate > localDay(new Date()) ? '发布日期还没到，现在不能启动，可以定时启动' : '';
}

/** Paused tasks don't end by themselves. So nobody is told to wait for them. */
function onlyPausedLeft({ liveStatus }: Pick<BoardFacts, 'liveStatus'>): boolean {
  const open = Object.values(liveStatus).filter(entry => entry.execution_live && !entry.finished_at);
  return open.length > 0 && open.every(({ paused }) => paused);
}
