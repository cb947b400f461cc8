import { CloseOutlined } from '@ant-design/icons';
import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { shortTime } from '../kit/short-time.ts';
import { type BatchCounts, batchCounts, dismissLastRun } from './board/index.ts';
import { LoginLink } from './login-link.tsx';
import { TASK_PHASE_COLORS } from './phases.ts';
import { useBoard, useTaskBoard } from './use-board.ts';

const ENDINGS: readonly [ending: keyof BatchCounts, label: string, color: string][] = [
  ['published', '已发布', TASK_PHASE_COLORS.success],
  ['failed', '失败', TASK_PHASE_COLORS.failed],
  ['toConfirm', '待确认', TASK_PHASE_COLORS.uncertain],
  ['cancelled', '已取消', TASK_PHASE_COLORS.cancelled],
];

/** The progress of the running batch, or the result of the last batch of the day. */
export function BatchSummary() {
  const running = useBoard(state => state.activeBatchStates);
  return running.length > 0 ? <BatchProgress executions={running} /> : <LastRun />;
}

function BatchProgress({ executions }: { executions: readonly TaskExecutionStatus[] }) {
  const counts = batchCounts(executions);
  const ended = ENDINGS.reduce((sum, [ending]) => sum + counts[ending], 0);
  return (
    <span className="task-batch">
      <span>
        已处理 {ended}/{executions.length}：
      </span>
      {ENDINGS.map(([ending, label, color]) => (
        <span key={ending} style={{ color }}>
          {label} {counts[ending]}
        </span>
      ))}
    </span>
  );
}

function LastRun() {
  const board = useTaskBoard();
  const lastRun = useBoard(state => state.lastRun);
  if (!lastRun) return null;
  return (
    <span className="task-batch">
      上次上架 {shortTime(lastRun.finished_at)} · {lastRun.result}
      <RefusedLogin batchId={lastRun.batch_id} />
      <ActionButton type="text" size="small" icon={<CloseOutlined />} onClick={() => dismissLastRun(board)}>
        关闭
      </ActionButton>
    </span>
  );
}

/** What the seller can do when a store took no product because its browser isn't logged in. */
function RefusedLogin({ batchId }: { batchId: string }) {
  const refused = useBoard(({ liveStatus, tasksWithoutLogin }) =>
    tasksWithoutLogin.some(key => liveStatus[key]?.batch_id === batchId),
  );
  return refused && <LoginLink />;
}
