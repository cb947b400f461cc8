import { EditOutlined, PauseOutlined, PlayCircleOutlined } from '@ant-design/icons';
import type { ListingTaskRow, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { RUNNING_STATES } from '../phases.ts';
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
    <div className="controls">
      <ActionButton
        size="small"
        icon={execution?.paused ? <PlayCircleOutlined /> : <PauseOutlined />}
        disabled={!goesOn}
        disabledReason="任务没有在执行"
        onClick={() => toggleTaskPause(board, task.task_key)}
      >
        {execution?.paused ? '继续' : '暂停'}
      </ActionButton>
      <ActionButton
        size="small"
        icon={<EditOutlined />}
        onClick={() => board.change({ statusRows: [{ ...task, items: [task] }] })}
      >
        修改状态
      </ActionButton>
    </div>
  );
}
