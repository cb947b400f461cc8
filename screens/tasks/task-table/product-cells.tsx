import { Tooltip } from 'antd';
import { normalizeStoreCode } from '../../../contract/stores.ts';
import type { ListingTaskRow } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import type { Product } from '../board/index.ts';
import {
  type LiveStatus,
  MANUAL_MARK_PHASES,
  type ProductTaskRow,
  TASK_PHASE_COLORS,
  TASK_PHASE_LABELS,
  type TaskPhase,
  taskItemStatus,
  taskRowItems,
  validMark,
} from '../phases.ts';
import { storeLines } from '../store-lines.ts';
import { FirstImage } from './first-images.tsx';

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

export function StoresCell({ product: { row } }: Props) {
  return (
    <>
      <div className="task-two-lines" title={row.items.map(task => task.店铺后台名称).join('、')}>
        {storeLabels(row) || '未选店铺'}
      </div>
      {row.sku_error && <div className="task-fault">{userErrorText(row.sku_error)}</div>}
    </>
  );
}

export function PhaseCell({ product: { row, phase, liveStatus } }: Props) {
  const executions = row.items.flatMap(task => liveStatus[task.task_key] ?? []);
  const running = phase === 'running' && executions.find(({ state }) => state === '运行中')?.status;
  const stages = executions.map(({ store, stage }) => `${store}：${stage}`).join('；');
  return (
    <span
      className={`task-phase phase-${phase}`}
      style={{ color: TASK_PHASE_COLORS[phase] }}
      title={stages || TASK_PHASE_LABELS[phase]}
    >
      {running || TASK_PHASE_LABELS[phase]}
    </span>
  );
}

export function ProgressCell({ product }: Props) {
  const { row, liveStatus } = product;
  const tasks = taskRowItems(row, liveStatus);
  if (tasks.length === 0) return <span className="task-secondary">尚未开始</span>;
  return (
    <div className="task-store-phases">
      {storeLines(tasks, task => taskItemStatus(task, liveStatus)).map(alike => {
        const [task] = alike as [ListingTaskRow];
        const phase = taskItemStatus(task, liveStatus);
        return alike.length === 1 ? (
          <StorePhase key={task.task_key} phase={phase} task={task} liveStatus={liveStatus} />
        ) : (
          <div key={phase} {...lookOf(phase)} title={alike.map(storeShortLabel).join('、')}>
            {alike.length} 家：{TASK_PHASE_LABELS[phase]}
          </div>
        );
      })}
    </div>
  );
}

interface StorePhaseProps {
  phase: TaskPhase;
  task: ListingTaskRow;
  liveStatus: LiveStatus;
}

function StorePhase({ phase, task, liveStatus }: StorePhaseProps) {
  // A run that is still running, or that has ended since, counts more than an earlier mark of the seller.
  const marked = MANUAL_MARK_PHASES[validMark(task, liveStatus)?.status ?? ''] === phase;
  const error = liveStatus[task.task_key]?.error ?? '';
  const reason = (phase === 'failed' || phase === 'uncertain') && userErrorText(error);
  const line = (
    <div {...lookOf(phase)} title={reason ? undefined : task.店铺后台名称}>
      {storeShortLabel(task)}：{TASK_PHASE_LABELS[phase]}
      {marked && '（人工标记）'}
      {task.replacing && ' · 更换中'}
    </div>
  );
  return reason ? <Tooltip title={`${task.店铺后台名称}：${reason}`}>{line}</Tooltip> : line;
}

function lookOf(phase: TaskPhase) {
  return { className: `task-store-phase stage-${phase}`, style: { color: TASK_PHASE_COLORS[phase] } };
}

/** The store of a task, with the shortest text that no other store has. */
function storeShortLabel(task: ListingTaskRow): string {
  return normalizeStoreCode(task.店铺编号 || task.店铺后台名称 || task.store_record_id);
}

/** The stores that the product is for, each once. */
function storeLabels({ items, completion_store_ids: chosen = [] }: ProductTaskRow): string {
  const tasks = chosen.length > 0 ? items.filter(task => chosen.includes(task.store_record_id)) : items;
  return [...new Set(tasks.map(storeShortLabel))].join('、');
}
