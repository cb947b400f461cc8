import { Tooltip } from 'antd';
import {
  type LiveStatus,
  MANUAL_MARK_PHASES,
  taskRowItems,
  validMark,
} from '../../../contract/task-phases.ts';
import type { ListingTaskRow, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { FirstImage } from '../../kit/first-images.tsx';
import { StatusTag } from '../../kit/tones.tsx';
import type { Product } from '../board/index.ts';
import { lineLabel, productLines, storeShortLabel } from '../store-lines.ts';
import { LOGGED_IN_SINCE, lackedLogin, pageWord, productStanding, taskStanding } from '../task-standing.ts';
import { useBoard } from '../use-board.ts';

interface Props {
  product: Product;
}

export function NumberCell({ product: { row } }: Props) {
  return (
    <>
      <div>{row.任务编号}</div>
      <div className="task-secondary">{row.商品编码}</div>
    </>
  );
}

export function TitleCell({ product: { row } }: Props) {
  return (
    <div className="task-product">
      <FirstImage row={row} />
      <span className="task-two-lines" title={row.商品标题}>
        {row.商品标题}
      </span>
    </div>
  );
}

export function StoresCell({ product }: Props) {
  const { sku_error, items } = product.row;
  const lines = productLines(product);
  const named = new Set<string>();
  const shown = lines.map(line => ({
    key: line[0]?.task_key,
    text: line
      .map(storeShortLabel)
      .filter(label => !named.has(label) && named.add(label))
      .join('、'),
  }));
  return (
    <>
      <div className="task-lines" title={items.map(task => task.店铺后台名称).join('、')}>
        {shown.map(({ key, text }) => (
          <div key={key}>{text}</div>
        ))}
      </div>
      {lines.length === 0 && '未选店铺'}
      {sku_error && <div className="task-fault">{userErrorText(sku_error)}</div>}
    </>
  );
}

export function PhaseCell({ product: { row, liveStatus } }: Props) {
  const { phase, text, tone } = productStanding(row, liveStatus);
  const executions = row.items.flatMap(task => liveStatus[task.task_key] ?? []);
  const step = phase === 'running' && executions.find(({ state }) => state === '运行中')?.status;
  const stages = executions.map(({ store, stage }) => `${store}：${stage}`).join('；');
  return (
    <StatusTag kind={tone} className={`phase-${phase}`} title={stages || text}>
      {pageWord(step || text)}
    </StatusTag>
  );
}

/** How far each store is. One that failed, or whose result is in doubt, says why. */
export function ProgressCell({ product }: Props) {
  const { row, liveStatus } = product;
  const counted = taskRowItems(row, liveStatus);
  if (counted.length === 0) return <span className="task-secondary">尚未开始</span>;
  return (
    <div className="task-lines">
      {productLines(product).map(line => {
        const [task] = line as [ListingTaskRow];
        if (!counted.includes(task)) return <div key={task.task_key} />;
        return <StorePhase key={task.task_key} line={line} task={task} liveStatus={liveStatus} />;
      })}
    </div>
  );
}

interface StorePhaseProps {
  line: readonly ListingTaskRow[];
  /** The first of the line. */
  task: ListingTaskRow;
  liveStatus: LiveStatus;
}

function StorePhase({ line, task, liveStatus }: StorePhaseProps) {
  const tasksWithNewLogin = useBoard(state => state.tasksWithNewLogin);
  const { phase, text, tone } = taskStanding(task, liveStatus);
  const shared = line.length > 1;
  // A run that is still running, or that has ended since, counts more than an earlier mark of the seller.
  const marked = !shared && MANUAL_MARK_PHASES[validMark(task, liveStatus)?.status ?? ''] === phase;
  const needsReason = phase === 'failed' || phase === 'uncertain';
  const executions = needsReason ? line.flatMap(({ task_key }) => liveStatus[task_key] ?? []) : [];
  const reasons = executions.map(execution =>
    tasksWithNewLogin.includes(execution.task_key) ? LOGGED_IN_SINCE : shortReason(execution),
  );
  const [reason, ...others] = new Set(reasons.filter(Boolean));
  const shown = (
    <div
      className={`stage-${phase}`}
      style={{ color: `var(--result-${tone})` }}
      title={reason ? undefined : line.map(({ 店铺后台名称 }) => 店铺后台名称).join('、')}
    >
      {lineLabel(line)}：{text}
      {marked && '（人工标记）'}
      {!shared && task.replacing && ' · 更换中'}
      {reason && others.length === 0 && <span className="task-reason"> · {reason}</span>}
    </div>
  );
  if (!reason) return shown;
  const full = line.map(({ task_key, 店铺后台名称 }) => (
    <div key={task_key}>
      {店铺后台名称}：
      {tasksWithNewLogin.includes(task_key)
        ? LOGGED_IN_SINCE
        : userErrorText(liveStatus[task_key]?.error ?? '')}
    </div>
  ));
  return <Tooltip title={full}>{shown}</Tooltip>;
}

/** The column is too narrow for the sentence that asks for a login. */
function shortReason(execution: TaskExecutionStatus): string {
  return lackedLogin(execution) ? '未登录' : userErrorText(execution.error);
}
