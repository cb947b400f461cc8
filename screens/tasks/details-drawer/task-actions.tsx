import { RUNNING_STATES } from '../../../contract/task-phases.ts';
import type { ListingTaskRow, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { RowActions, RowButton } from '../../kit/page/index.ts';
import { useTaskBoard } from '../use-board.ts';
import { toggleTaskPause } from './pause-task.ts';

interface Props {
  task: ListingTaskRow;
  execution: TaskExecutionStatus | undefined;
}

export function TaskActions({ task, execution }: Props) {
  const board = useTaskBoard();
  // While a batch is running, all its tasks count as running, also those that have ended.
  const goesOn = execution?.execution_live && RUNNING_STATES.includes(execution.state);
  return (
    <RowActions>
      <RowButton
        disabled={!goesOn}
        disabledReason="任务没有在执行"
        onClick={() => toggleTaskPause(board, task.task_key)}
      >
        {execution?.paused ? '继续' : '暂停'}
      </RowButton>
      <RowButton onClick={() => board.change({ statusRows: [{ ...task, items: [task] }] })}>
        修改状态
      </RowButton>
    </RowActions>
  );
}
