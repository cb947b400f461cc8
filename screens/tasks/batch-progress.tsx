import { ArrowRightOutlined, CloseOutlined } from '@ant-design/icons';
import { RUN_PUBLISHED } from '../../contract/runs.ts';
import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import { ActionButton, changeAround } from '../kit/actions/index.ts';
import { shortTime } from '../kit/short-time.ts';
import type { Tone } from '../kit/state-colors.tsx';
import { handoffTaskKeys, type TaskHandoff } from '../kit/task-handoff.ts';
import {
  type BatchCounts,
  type BoardState,
  batchCounts,
  dismissLastRun,
  type LastRunRecord,
} from './board/index.ts';
import { EarlierDays, OneDayLink } from './earlier-days.tsx';
import { LoginLink } from './login-link.tsx';
import { useBoard, useTaskBoard } from './use-board.ts';

type Count = readonly [place: keyof BatchCounts, label: string, tone: Tone];

const ENDINGS: readonly Count[] = [
  ['published', '已发布', 'success'],
  ['failed', '失败', 'error'],
  ['toConfirm', '待确认', 'warning'],
  ['cancelled', '已取消', 'neutral'],
];
const OPEN: readonly Count[] = [
  ['running', '进行中', 'info'],
  ['queued', '等待执行', 'neutral'],
  ['paused', '已暂停', 'warning'],
];

/** The progress of the running batch, or else the result of the last one, or else the other days with open products. */
export function BatchSummary() {
  const running = useBoard(state => state.activeBatchStates);
  const lastRun = useBoard(untoldRun);
  if (running.length > 0) return <BatchProgress executions={running} />;
  return lastRun ? <LastRun lastRun={lastRun} /> : <EarlierDays listNamesThem />;
}

/**
 * The last batch of the day, unless the card of the product that was handed over says the same, or the seller has settled
 * everything that it has left open.
 */
function untoldRun({ lastRun, liveStatus, liveStatusRead, shownHandoff }: BoardState): LastRunRecord | null {
  if (!lastRun) return null;
  const executions = Object.values(liveStatus).filter(({ batch_id }) => batch_id === lastRun.batch_id);
  const open = executions.filter(({ status }) => status !== RUN_PUBLISHED);
  if (open.length > 0 && open.every(({ manual_state }) => manual_state)) return null;
  if (!shownHandoff) return lastRun;
  const told = executions.length > 0 && executions.every(({ task_key }) => isOnCard(task_key, shownHandoff));
  return told || !liveStatusRead ? null : lastRun;
}

function isOnCard(key: string, handoff: TaskHandoff | null): boolean {
  return handoff !== null && handoffTaskKeys(handoff).includes(key);
}

function BatchProgress({ executions }: { executions: readonly TaskExecutionStatus[] }) {
  const counts = batchCounts(executions);
  const ended = ENDINGS.reduce((sum, [ending]) => sum + counts[ending], 0);
  const waitsForSeller = counts.paused > 0 && counts.running + counts.queued === 0;
  const open = OPEN.filter(([place]) => counts[place] > 0 && !waitsForSeller);
  return (
    <span className="task-batch">
      <span>
        已处理 {ended}/{executions.length}：
      </span>
      {[...ENDINGS, ...open].map(([place, label, tone]) => (
        <span key={place} style={{ color: `var(--result-${tone})` }}>
          {label} {counts[place]}
        </span>
      ))}
      {waitsForSeller && <PausedTasks executions={executions.filter(({ paused }) => paused)} />}
      <RefusedLogin batchIds={executions.map(({ batch_id }) => batch_id)} />
    </span>
  );
}

/** The batch goes on when the seller continues these. While it is open, they can't be filtered for. */
function PausedTasks({ executions }: { executions: readonly TaskExecutionStatus[] }) {
  const board = useTaskBoard();
  const product = useBoard(({ products }) =>
    Object.keys(products).find(id => executions.some(({ task_key }) => products[id]?.liveStatus[task_key])),
  );
  return (
    <>
      <span style={{ color: 'var(--result-warning)' }}>请继续 {executions.length} 条已暂停的任务</span>
      {product && (
        <ActionButton
          className="task-link"
          type="link"
          size="small"
          icon={<ArrowRightOutlined />}
          onClick={() => board.change({ detailsRecordId: product })}
        >
          打开详情
        </ActionButton>
      )}
    </>
  );
}

function LastRun({ lastRun }: { lastRun: LastRunRecord }) {
  const board = useTaskBoard();
  return (
    <span className="task-batch">
      上次上架 {shortTime(lastRun.finished_at)} · {lastRun.result}
      <RefusedLogin batchIds={[lastRun.batch_id]} />
      <ActionButton
        type="text"
        size="small"
        icon={<CloseOutlined />}
        onClick={({ currentTarget }) => changeAround(currentTarget, () => dismissLastRun(board))}
      >
        关闭
      </ActionButton>
      <OneDayLink />
    </span>
  );
}

/** What the seller can do when a store took no product because its browser isn't logged in. The card says it itself. */
function RefusedLogin({ batchIds }: { batchIds: readonly string[] }) {
  const refused = useBoard(({ liveStatus, tasksWithoutLogin, shownHandoff }) =>
    tasksWithoutLogin.some(
      key => batchIds.includes(liveStatus[key]?.batch_id ?? '') && !isOnCard(key, shownHandoff),
    ),
  );
  return refused && <LoginLink />;
}
