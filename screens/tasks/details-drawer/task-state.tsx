import type { ListingTaskRow } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { ToneTag } from '../../kit/tone-tag.tsx';
import { LoginLink } from '../login-link.tsx';
import {
  type LiveStatus,
  statusWordColor,
  TASK_PHASE_COLORS,
  TASK_PHASE_LABELS,
  taskItemStatus,
  validMark,
} from '../phases.ts';
import { useBoard } from '../use-board.ts';

/** The state of a task, the seller's own mark, and the reason of a failure. */
export function TaskState({ task, liveStatus }: { task: ListingTaskRow; liveStatus: LiveStatus }) {
  const execution = liveStatus[task.task_key];
  const marked = validMark(task, liveStatus);
  const phase = taskItemStatus(task, liveStatus);
  const text = execution?.display_status || TASK_PHASE_LABELS[phase];
  const error = execution?.error ?? '';
  const lacksLogin = useBoard(({ tasksWithoutLogin }) => tasksWithoutLogin.includes(task.task_key));
  return (
    <>
      <ToneTag color={marked ? 'default' : stateColor(text)}>
        {text}
        {marked && !text.includes('人工') && '（已处理）'}
      </ToneTag>
      {marked && (
        <>
          <div className="task-secondary">已改为：{marked.status}</div>
          <div className="task-secondary">系统状态：{task.任务状态 || task.status}</div>
        </>
      )}
      {/* Once a person has settled it, it calls for nothing more. */}
      {error && !marked && (
        <div className="task-fault" style={{ color: TASK_PHASE_COLORS[phase] }}>
          {userErrorText(error)}
        </div>
      )}
      {lacksLogin && !marked && <LoginLink />}
    </>
  );
}

function stateColor(text: string): string {
  return text === TASK_PHASE_LABELS.paused || text === '暂停中' ? 'orange' : statusWordColor(text);
}
