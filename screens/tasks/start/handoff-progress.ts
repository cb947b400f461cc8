import { RUN_PUBLISHED } from '../../../contract/runs.ts';
import {
  countedExecutions,
  isUnclear,
  type LiveStatus,
  taskItemStatus,
  validMark,
} from '../../../contract/task-phases.ts';
import type { ListingTaskRow, PrecheckResult, TaskExecutionStatus } from '../../../contract/tasks.ts';
import { userErrorText } from '../../kit/error-text.ts';
import type { Tone } from '../../kit/state-colors.tsx';
import {
  type HandoffProgress,
  type HandoffState,
  handoffTaskKeys,
  type TaskHandoff,
} from '../../kit/task-handoff.ts';
import { LOGGED_IN_SINCE } from '../board/missing-logins.ts';
import { publishedLinks, taskStanding } from '../state-words.ts';
import { storeShortLabel } from '../store-lines.ts';

/** How far a product is that was handed over. */
export interface HandoffLines {
  /** Until its tasks can be started. */
  steps: HandoffLine[];
  stores: HandoffLine[];
  result: HandoffLine;
  /** Why the hand-off has stopped, unless a store says the same. */
  reason?: HandoffLine;
  /**
   * Whether a store has worked on the product since it was handed over. It doesn't matter how this was started. From then
   * on, the stores say more than what has stopped the hand-off.
   */
  begun: boolean;
}

export interface HandoffLine {
  label: string;
  text: string;
  /** The key of the task that it is about. */
  task?: string;
  /** The name of the store, whose label is only its code. */
  storeName?: string;
  tone: Tone;
}

/** The text for a step that wasn't reached because the hand-off has stopped before it. */
const HALTED: Partial<Record<HandoffState, string>> = {
  blocked: '已停止',
  needs_confirmation: '等待人工确认',
  cancelled: '已取消',
  unconfirmed: '待核对',
  uncertain: '待核对',
};
const IN_DOUBT: readonly HandoffState[] = ['unconfirmed', 'uncertain'];
const DONE = '✓';
const HELD_STATES = ['失败', '已暂停', '已取消'];

export function HandoffProgressList(
  handoff: TaskHandoff,
  rows: readonly ListingTaskRow[],
  liveStatus: LiveStatus,
  prechecks: Readonly<Record<string, PrecheckResult>>,
  tasksWithNewLogin: readonly string[] = [],
): HandoffLines {
  const tasks = handoffTaskKeys(handoff);
  const begun = tasks.filter(key => {
    const row = rows.find(({ task_key }) => task_key === key);
    const entries = row ? countedExecutions(row, liveStatus) : [liveStatus[key]];
    const since = entries.flatMap(entry => entrySince(handoff.created_at, entry) ?? []);
    return since.some(({ state }) => state !== '已计划');
  });
  const hasProduct = (key: string) =>
    rows.some(row => row.task_key === key && taskItemStatus(row, liveStatus) === 'success');
  // After that, the stores' own answers show the progress, whatever the result of the automatic start is.
  const allBegun = tasks.every(key => begun.includes(key) || hasProduct(key));
  const state = allBegun ? 'started' : handoff.state;
  const checked = handoff.progress?.validated || tasks.every(key => prechecks[key]?.ok);
  const progress = allBegun ? { synced: true, validated: checked } : (handoff.progress ?? {});
  const halted = HALTED[state];
  const waiting = IN_DOUBT.includes(state) ? '待核对' : halted ? '未启动' : '等待执行';

  const stores = tasks.map((key, index): HandoffLine => {
    const row = rows.find(({ task_key }) => task_key === key);
    const entry = entrySince(handoff.created_at, liveStatus[key]);
    const storeName = row?.店铺后台名称 || entry?.store || `店铺${index + 1}`;
    // It stays the same while the store begins to work.
    const about = { label: row ? storeShortLabel(row) : storeName, storeName, task: key };
    // The seller's own mark counts as much as the store's answer.
    const phase = row && taskItemStatus(row, liveStatus);
    const mark = row && validMark(row, liveStatus);
    // Its row may be gone from the task table.
    const published = row ? phase === 'success' : entry?.status === RUN_PUBLISHED;
    if (published) return { ...about, text: mark?.status ?? RUN_PUBLISHED, tone: 'success' };
    if (phase === 'cancelled' && mark && Date.parse(mark.at) >= handoff.created_at)
      return { ...about, text: mark.status, tone: 'warning' };
    const links = row && begun.includes(key) ? publishedLinks(row, liveStatus) : '';
    if (row && links) {
      const { text, tone } = taskStanding(row, liveStatus);
      return { ...about, text: `${text}（${links} 条）`, tone };
    }
    if (entry && tasksWithNewLogin.includes(key)) return { ...about, text: LOGGED_IN_SINCE, tone: 'warning' };
    return { ...about, ...storeProgress(entry, prechecks[key], waiting) };
  });
  const published = stores.filter(({ tone }) => tone === 'success').length;
  const underWay = stores.some(({ tone }) => tone === 'info');
  // The reason can be what one of the stores has said.
  const reason = stores.some(({ text }) => progress.reason?.includes(text)) ? '' : progress.reason;
  const stopped =
    !underWay && (halted !== undefined || stores.some(({ tone }) => tone === 'error' || tone === 'warning'));

  return {
    steps: [
      step('检查资料', DONE),
      step('创建商品', DONE),
      step('加入上架列表', DONE),
      step('同步上架任务', progress.synced ? DONE : (halted ?? '进行中…')),
      step('数据预检', progress.validated ? DONE : precheckText(state, progress, halted)),
    ],
    stores,
    result: result(published, stores.length, stopped, state),
    reason: reason ? { label: '说明', text: reason, tone: 'warning' } : undefined,
    begun: state === 'started' || begun.length > 0,
  };
}

function precheckText(state: HandoffState, progress: HandoffProgress, halted: string | undefined): string {
  if (state === 'already_published') return '已完成店铺，无需执行';
  if (state === 'selection_only') return '已预选，启动前再检查';
  if (state === 'started') return '未完成';
  return halted ?? (progress.synced ? '进行中…' : '等待同步');
}

/** Earlier work of the store says nothing about this hand-off. */
function entrySince(
  created_at: number,
  entry: TaskExecutionStatus | undefined,
): TaskExecutionStatus | undefined {
  const earlier = entry?.finished_at && Date.parse(entry.finished_at) < created_at;
  return earlier ? undefined : entry;
}

function storeProgress(
  entry: TaskExecutionStatus | undefined,
  precheck: PrecheckResult | undefined,
  waiting: string,
): Pick<HandoffLine, 'text' | 'tone'> {
  const message = entry ? entry.error : precheck?.error || (precheck?.ok === false ? '数据预检未通过' : '');
  const held = entry && (entry.paused || HELD_STATES.includes(entry.state) || isUnclear(entry));
  if (message || held) {
    const words = new Set([entry?.paused ? '已暂停' : entry?.state, entry?.status]);
    // A task that only needs an approval has no fault.
    const awaits = entry ? entry.state !== '失败' : precheck?.requires_confirmation && !precheck.error;
    return {
      text: userErrorText(message) || [...words].filter(Boolean).join(' · '),
      tone: awaits ? 'warning' : 'error',
    };
  }
  if (entry?.state === '运行中') return { text: `进行中 · ${entry.stage}`, tone: 'info' };
  return { text: entry?.stage || waiting, tone: 'neutral' };
}

function step(label: string, text: string): HandoffLine {
  const tones: Record<string, Tone> = { [DONE]: 'success', '进行中…': 'info' };
  return { label, text, tone: tones[text] ?? 'neutral' };
}

function result(published: number, stores: number, stopped: boolean, state: HandoffState): HandoffLine {
  const line = { label: '最终结果' };
  if (published === stores) return { ...line, text: '全部店铺已发布', tone: 'success' };
  const count = `${published}/${stores} 店铺已发布`;
  if (IN_DOUBT.includes(state)) return { ...line, text: `待核对，${count}`, tone: 'warning' };
  if (stopped) return { ...line, text: `未全部完成，${count}`, tone: 'warning' };
  if (state === 'selection_only') return { ...line, text: `等待手动启动，${count}`, tone: 'neutral' };
  return { ...line, text: `进行中，${count}`, tone: 'info' };
}
