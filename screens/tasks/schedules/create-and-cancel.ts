import { message } from 'antd';
import { localDay } from '../../../contract/days.ts';
import { taskItemStatus } from '../../../contract/task-phases.ts';
import type { ScheduleState, TaskSchedule } from '../../../contract/tasks.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { isTypingTaken } from '../../kit/unsaved-texts.ts';
import { missingTasks } from '../allowed-actions.ts';
import type { TaskBoard } from '../board/index.ts';
import { openAfterTwins } from '../start/index.ts';
import { approveDuplicates } from '../start/questions.ts';
import { runTimeFault } from './run-time.ts';

const FINAL: readonly ScheduleState[] = ['已执行', '失败', '已错过', '已取消', '已停止'];

export function scheduleCancellable({ state }: TaskSchedule): boolean {
  return !FINAL.includes(state);
}

export async function openScheduleDialog(board: TaskBoard): Promise<void> {
  if (!isTypingTaken()) return;
  const missing = missingTasks(board.state());
  if (missing) {
    void message.warning(missing);
  } else if (board.state().taskDate < localDay(new Date())) {
    void message.warning('这一天已经过去，请用“启动”直接上架');
  } else {
    await openAfterTwins(board, scheduleTwins => board.change({ scheduleTwins, scheduleDialogOpen: true }));
  }
}

/**
 * Schedules the selected products for a local time of the open day. Otherwise the dialog stays as it is, and shows the
 * returned reason.
 */
export async function createSchedule(board: TaskBoard, runAt: string): Promise<string> {
  const { startTaskKeys, targetStoreIds, taskDate, taskRows, liveStatus } = board.state();
  const fault = runTimeFault(runAt, taskDate) || missingTasks(board.state());
  if (fault) {
    void message.warning(fault);
    return '';
  }
  const plan = { task_keys: [...startTaskKeys], store_ids: [...targetStoreIds], run_at: runAt };
  try {
    await invokeInBackground('tasks.schedule.create', plan);
  } catch (failure) {
    return userErrorText(failure);
  }
  const cancelled = taskRows?.filter(
    task => startTaskKeys.includes(task.task_key) && taskItemStatus(task, liveStatus) === 'cancelled',
  );
  // Publishing them a second time needs the seller's approval, and the seller can't be asked at that time.
  if (cancelled?.length) void message.info(`定时上架计划已创建，不含 ${cancelled.length} 条已取消的任务`);
  else void message.success('定时上架计划已创建');
  board.change({ scheduleDialogOpen: false, selectedRecordIds: [] });
  await refreshPlans(board);
  return '';
}

/** False when it is unknown whether anything was cancelled. */
export async function cancelSchedules(ids: readonly string[]): Promise<boolean> {
  try {
    const { results, schedules } = await invokeInBackground('tasks.schedule.cancel', {
      schedule_ids: [...ids],
    });
    const failed = results.filter(({ ok }) => !ok);
    if (failed.length > 0) void message.error(failed.map(({ error }) => userErrorText(error)).join('；'));
    else if (schedules.some(({ state }) => state === '已停止'))
      void message.success('计划已停止，已提交给店铺的商品不会撤回');
    else void message.success('计划已取消');
    return true;
  } catch (failure) {
    tellFailure(failure);
    return false;
  }
}

export async function confirmScheduleDuplicate(
  board: TaskBoard,
  { id, error, duplicate_token }: TaskSchedule,
): Promise<void> {
  if (!(await board.ask(approveDuplicates(error)))) return;
  try {
    const approval = { schedule_id: id, token: duplicate_token };
    await invokeInBackground('tasks.schedule.confirm', approval);
  } catch (failure) {
    tellFailure(failure);
  }
  // This is also done after a refusal, because something has changed since the seller was asked.
  await refreshPlans(board);
}

/** Reads the schedules again, and the states of the tasks, which show whether a task is scheduled. */
export async function refreshPlans(board: TaskBoard): Promise<void> {
  await Promise.allSettled([board.reloadLiveStatus(), board.refreshSchedules()]);
}
