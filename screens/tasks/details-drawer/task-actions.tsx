/*
 * Offers the two actions of a task row: pausing or continuing its run, and changing its state by
 * hand. The second hands the board a product row that is narrowed to this one task.
 */
import { executionKeys, isRunning, type LiveStatus } from '../../../contract/task-phases.ts';
import type { ListingTaskRow } from '../../../contract/tasks.ts';
import { RowActions, RowButton } from '../../kit/page/index.ts';
import { useTaskBoard } from '../use-board.ts';
import { toggleTaskPause } from './pause-task.ts';

interface Props {
  task: ListingTaskRow;
  liveStatus: LiveStatus;
}

export function TaskActions({ task, liveStatus }: Props) {
  const board = useTaskBoard();
  // Keys without an execution add nothing to the list.
  const running = executionKeys(task)
    .flatMap(key => liveStatus[key] ?? [])
    .filter(isRunning);
  // One paused execution is enough for the button to say 继续, even while others still run.
  const isPaused = running.some(({ paused }) => paused);
  return (
    <RowActions>
      <RowButton
        disabled={running.length === 0}
        disabledReason="任务没有在执行"
        onClick={() => toggleTaskPause(board, task.task_key, isPaused)}
      >
        {isPaused ? '继续' : '暂停'}
      </RowButton>
      <RowButton onClick={() => board.change({ statusRows: [{ ...task, items: [task] }] })}>
        修改状态
      </RowButton>
    </RowActions>
  );
}
