import { localDay } from '../../../contract/days.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import {
  executionKeys,
  groupByProduct,
  isInStore,
  type ProductTaskRow,
  taskRowStatus,
} from '../../../contract/task-phases.ts';
import { type ListingTaskRow, type PrecheckResult, taskKey } from '../../../contract/tasks.ts';
import { startBlockedReason } from '../allowed-actions.ts';
import { filterTaskRows } from '../listed-products.ts';
import { isDismissible } from '../task-standing.ts';
import { isOfBatch } from './batch-counts.ts';
import { loginsSince } from './missing-logins.ts';
import type { BoardFacts, BoardState, Product } from './state.ts';

/** Everything that is computed from the facts. */
export function boardState(facts: BoardFacts): BoardState {
  const { taskDate, liveStatus, selectedRecordIds, currentPage, pageSize, latestHandoff } = facts;
  const taskRows = facts.taskRows ?? [];
  const productRows = groupByProduct(taskRows);
  const products = Object.fromEntries(productRows.map(row => [row.record_id, productOf(row, facts)]));
  const { taskQuery: query, storeFilter: store, phaseFilter: phase } = facts;
  const shown = filterTaskRows(productRows, { query, store, phase }, liveStatus);
  const visibleRows = shown.map(row => row.record_id);
  const filtered = Boolean(query || store || phase);
  const executions = Object.values(liveStatus);
  const state = {
    ...facts,
    today: localDay(new Date()),
    products,
    // On another day, neither the product nor its stores are known.
    shownHandoff: latestHandoff?.publish_date === taskDate ? latestHandoff : null,
    visibleRows,
    pageRows: visibleRows.slice((currentPage - 1) * pageSize, currentPage * pageSize),
    dayDone: facts.taskRows !== null && visibleRows.length === 0 && (taskRows.length === 0 || !filtered),
    ...startable(taskRows, facts),
    dismissibleIds: selectedRecordIds.filter(id => isDismissible(products[id]?.phase)),
    ...loginsSince(facts),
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
  const done = taskRows.filter(row => isInStore(row, liveStatus));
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

function productOf(row: ProductTaskRow, { liveStatus, precheckResults }: BoardFacts): Product {
  return {
    row,
    phase: taskRowStatus(row, liveStatus),
    liveStatus: Object.fromEntries(
      row.items.flatMap(executionKeys).flatMap(key => {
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
