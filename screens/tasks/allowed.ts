import { localDay } from '../../contract/days.ts';
import type { BoardState } from './board/index.ts';

/** What the seller can do at the moment. The menu of the selection is stricter than the buttons above the list. */
export const allowed = {
  chooseStores: (state: BoardState) => hasSelection(state) && isIdle(state),
  precheck: (state: BoardState) => hasTargets(state) && isIdle(state) && !state.prechecking,
  schedule: canSchedule,
  start: canStart,

  markSelection: hasSelection,
  dismissSelection: (state: BoardState) => state.failedSelectedIds.length > 0 && isIdle(state),
  scheduleSelection: (state: BoardState) => canSchedule(state) && isIdle(state),
  startSelection: (state: BoardState) => canStart(state) && isIdle(state),
  clearSelection: (state: BoardState) => hasSelection(state) && isIdle(state),
};

/** Filters and selection stay as they are while something works on them. */
export function isIdle({ taskListBusy, anyExecutionLive }: BoardState): boolean {
  return !taskListBusy && !anyExecutionLive;
}

function canSchedule(state: BoardState): boolean {
  return !state.setupRequired && hasTargets(state) && !state.taskListBusy;
}

/** The tasks of a later day are only started by a schedule, and the next start waits for the answer to the last. */
function canStart(state: BoardState): boolean {
  const { setupRequired, startInFlight, taskDate } = state;
  return !setupRequired && !startInFlight && hasTargets(state) && taskDate <= localDay(new Date());
}

function hasTargets(state: BoardState): boolean {
  return hasSelection(state) && state.targetStoreIds.length > 0;
}

function hasSelection({ selectedRecordIds }: BoardState): boolean {
  return selectedRecordIds.length > 0;
}
