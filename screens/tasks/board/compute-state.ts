import { localDay } from '../../../contract/days.ts';
import {
  executionKeys,
  groupByProduct,
  type ProductTaskRow,
  taskRowStatus,
} from '../../../contract/task-phases.ts';
import type { PrecheckResult } from '../../../contract/tasks.ts';
import { startBlockedReason } from '../allowed-actions.ts';
import { isDismissible } from '../dismiss-products.ts';
import { filterTaskRows } from '../search-and-filter.ts';
import { isOfBatch } from './batch-counts.ts';
import { loginsSince } from './missing-logins.ts';
import { startable } from './startable-tasks.ts';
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
