import type { BoardFacts, BoardState } from './state.ts';

/** Removes everything that doesn't exist any more from the seller's choices. Null when everything still exists. */
export function fittingChoices(state: BoardState): Partial<BoardFacts> | null {
  const { taskRows, selectedRecordIds, visibleRows, currentPage } = state;
  if (taskRows && !state.taskListBusy && !state.anyExecutionLive) {
    const shown = new Set(visibleRows);
    const selected = selectedRecordIds.filter(id => shown.has(id));
    if (selected.length < selectedRecordIds.length) return { selectedRecordIds: selected };
  }
  const lastPage = Math.max(1, Math.ceil(visibleRows.length / state.pageSize));
  return currentPage > lastPage ? { currentPage: lastPage } : null;
}
