/*
 * Renders the cells of a product's row: number, title, stores, overall phase and the progress of
 * its stores. The stores and progress cells both lay out the lines of productLines, so a store's
 * progress stands level with its label. Words and tones come from productStanding and
 * taskStanding. A failed or doubtful store adds its reason, short in the line and in full in the
 * tooltip.
 */
import { Tooltip } from 'antd';
import {
  countedExecutions,
  type LiveStatus,
  MANUAL_MARK_PHASES,
  taskRowItems,
  validMark,
} from '../../../contract/task-phases.ts';
import type { ListingTaskRow, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { FirstImage } from '../../kit/first-images.tsx';
import { StatusTag } from '../../kit/state-colors.tsx';
import type { Product } from '../board/index.ts';
import { LOGGED_IN_SINCE, lackedLogin } from '../board/missing-logins.ts';
import { pageWord, productStanding, publishedLinks, taskStanding } from '../state-words.ts';
import { lineLabel, productLines, storeShortLabel } from '../store-lines.ts';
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
  // Shared by all lines, so a label is written only where it first occurs: two tasks with STORE1
  // show ST1 once. A line left without labels still renders its empty div. The filter below can
  // test and record in one expression because Set.add returns the set, which is truthy.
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
  // While the product is running, the status of the execution at work, such as 保存中, replaces the
  // general word. With no execution at work, or an empty status, the text of the standing is
  // shown.
  const step =
    phase === 'running' && Object.values(liveStatus).find(({ state }) => state === '运行中')?.status;
  const stages = row.items.flatMap(task => stageIn(task, liveStatus)).join('；');
  return (
    <StatusTag kind={tone} className={`phase-${phase}`} title={stages || text}>
      {pageWord(step || text)}
    </StatusTag>
  );
}

/** What a store does, or has done last. Nothing when it was never started. */
function stageIn(task: ListingTaskRow, liveStatus: LiveStatus): string[] {
  const executions = countedExecutions(task, liveStatus);
  // The execution at work speaks for the store; without one, the first in the list does.
  const current = executions.find(({ state }) => state === '运行中') ?? executions[0];
  if (!current) return [];
  // With several executions and none at work, the stage of a single one would mislead, so the word
  // for the whole task is used.
  const isOneOfMany = executions.length > 1 && current.state !== '运行中';
  return [`${current.store}：${isOneOfMany ? taskStanding(task, liveStatus).text : current.stage}`];
}

/** How far each store is. One that failed, or whose result is in doubt, says why. */
export function ProgressCell({ product }: Props) {
  const { row, liveStatus } = product;
  const counted = taskRowItems(row, liveStatus);
  if (counted.length === 0) return <span className="task-secondary">尚未开始</span>;
  return (
    <div className="task-lines">
      {productLines(product).map(line => {
        // The cast relies on productLines giving no empty line.
        const [task] = line as [ListingTaskRow];
        // The empty div holds the place of a store that isn't counted, so that the lines below
        // stay level with the stores cell.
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
  // The manual mark and the replacing note belong to a single task, so a line that stands for
  // several shows neither.
  const shared = line.length > 1;
  // A run that is still running, or that has ended since, counts more than an earlier mark of the seller.
  const marked = !shared && MANUAL_MARK_PHASES[validMark(task, liveStatus)?.status ?? ''] === phase;
  const needsReason = phase === 'failed' || phase === 'uncertain';
  // Gathers the reasons of one task, without blanks or repeats: two executions with the same error
  // give one entry. The caller picks the short or the full wording, but a task with a new login
  // gets LOGGED_IN_SINCE in either case.
  const reasonsOf = (task: ListingTaskRow, reasonOf: (execution: TaskExecutionStatus) => string) => {
    const reasons = countedExecutions(task, liveStatus).map(execution =>
      tasksWithNewLogin.includes(execution.task_key) ? LOGGED_IN_SINCE : reasonOf(execution),
    );
    return [...new Set(reasons.filter(Boolean))];
  };
  // The outer Set merges equal reasons across the tasks of the line. A single reason is written
  // into the line; with two or more, others isn't empty and they are left to the tooltip.
  const [reason, ...others] = new Set(needsReason ? line.flatMap(task => reasonsOf(task, shortReason)) : []);
  const published = publishedLinks(task, liveStatus);
  const shown = (
    <div
      className={`stage-${phase}`}
      style={{ color: `var(--result-${tone})` }}
      title={reason ? undefined : line.map(({ 店铺后台名称 }) => 店铺后台名称).join('、')}
    >
      {lineLabel(line)}：{text}
      {marked && '（人工标记）'}
      {published && (
        <span className="task-links">
          <span>（</span>
          {published}
          <span> 条）</span>
        </span>
      )}
      {!shared && task.replacing && ' · 更换中'}
      {reason && others.length === 0 && <span className="task-reason"> · {reason}</span>}
    </div>
  );
  // The native title is set only when there is no reason, so it doesn't compete with the Tooltip.
  if (!reason) return shown;
  const full = line.map(task => (
    <div key={task.task_key}>
      {task.店铺后台名称}：{reasonsOf(task, ({ error }) => userErrorText(error)).join('；')}
    </div>
  ));
  return <Tooltip title={full}>{shown}</Tooltip>;
}

/** The column is too narrow for the sentence that asks for a login. */
function shortReason(execution: TaskExecutionStatus): string {
  return lackedLogin(execution) ? '未登录' : userErrorText(execution.error);
}
