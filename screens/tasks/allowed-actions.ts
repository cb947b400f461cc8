import { localDay } from '../../contract/days.ts';
import { isInStore } from '../../contract/task-phases.ts';
import type { BoardState } from './board/index.ts';

/** What the seller can do at the moment. The menu of the selection is stricter than the buttons above the list. */
export const allowed = {
  chooseStores: (state: BoardState) => hasSelection(state) && isIdle(state),
  precheck: (state: BoardState) => hasTargets(state) && isIdle(state) && !state.prechecking,
  schedule: canSchedule,
  start: canStart,

  markSelection: hasSelection,
  dismissSelection: (state: BoardState) => state.dismissibleIds.length > 0 && isIdle(state),
  scheduleSelection: (state: BoardState) => canSchedule(state) && isIdle(state),
  startSelection: (state: BoardState) => canStart(state) && isIdle(state),
  clearSelection: (state: BoardState) => hasSelection(state) && isIdle(state),
};

/** Why no selected task can be checked or started. Empty when one can. */
export function missingTasks(state: Omit<BoardState, 'startBlockedReason'>): string {
  const { selectedRecordIds, targetStoreIds, startTaskKeys, products, liveStatus } = state;
  const tasks = selectedRecordIds.flatMap(id => products[id]?.row.items ?? []);
  if (tasks.some(task => task.multi_link) && tasks.every(task => isInStore(task, liveStatus)))
    return '所选商品在全部店铺都已上架，链接请到“多链接任务”里启动或重试';
  if (selectedRecordIds.length === 0 || targetStoreIds.length === 0) return '请先勾选任务并选择目标店铺';
  return startTaskKeys.length === 0 ? '所选商品在目标店铺没有待上架的任务' : '';
}

/** Why the selected tasks can't be started now. Empty when they can. */
export function startBlockedReason(state: Omit<BoardState, 'startBlockedReason'>): string {
  if (state.setupRequired) return '请先在设置中连接飞书';
  if (!state.taskListBusy && onlyPausedLeft(state)) return '请先在“详情”中继续已暂停的任务，或点“停止全部”';
  if (state.taskListBusy || state.anyExecutionLive) return '有任务正在处理，请稍候';
  const missing = missingTasks(state);
  if (missing) return missing;
  return state.taskDate > localDay(new Date()) ? '发布日期还没到，现在不能启动，可以定时启动' : '';
}

/** Paused tasks don't end by themselves. So nobody is told to wait for them. */
function onlyPausedLeft({ liveStatus }: Pick<BoardState, 'liveStatus'>): boolean {
  const open = Object.values(liveStatus).filter(entry => entry.execution_live && !entry.finished_at);
  return open.length > 0 && open.every(({ paused }) => paused);
}

/** The seller can't change filters and selection while the tasks are being read or published. */
export function isIdle({ taskListBusy, anyExecutionLive }: BoardState): boolean {
  return !taskListBusy && !anyExecutionLive;
}

function canSchedule(state: BoardState): boolean {
  return !state.setupRequired && hasTargets(state) && !state.taskListBusy;
}

/**
 * Only a schedule can start the tasks of a later day. And the next start has to wait for the answer to the last one.
 */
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
