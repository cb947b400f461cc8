import { RUN_FAILED, RUN_PUBLISHED } from '../../contract/runs.ts';
import {
  type LiveStatus,
  type ProductTaskRow,
  TASK_PHASE_LABELS,
  type TaskPhase,
  taskItemStatus,
  taskRowItems,
  taskRowStatus,
} from '../../contract/task-phases.ts';
import { type ListingTaskRow, TASK_UNCONFIRMED, type TaskExecutionStatus } from '../../contract/tasks.ts';
import { TASK_PHASE_TONES, type Tone } from '../kit/tones.tsx';

/** The words of executions, tasks and schedules for which this page has others. */
const PAGE_WORDS: Readonly<Record<string, string>> = {
  上架中: TASK_PHASE_LABELS.running,
  执行中: TASK_PHASE_LABELS.running,
  [RUN_FAILED]: TASK_PHASE_LABELS.failed,
  [RUN_PUBLISHED]: TASK_PHASE_LABELS.success,
  [TASK_UNCONFIRMED]: TASK_PHASE_LABELS.uncertain,
};

/** What the seller reads about a task or a product. */
export interface Standing {
  phase: TaskPhase;
  text: string;
  tone: Tone;
}

/** While a batch is running, only one of its tasks is being worked on. The others wait for their turn. */
export function taskStanding(item: ListingTaskRow, liveStatus: LiveStatus): Standing {
  const phase = taskItemStatus(item, liveStatus);
  const live = liveStatus[item.task_key];
  if (phase === 'running' && live?.paused) return { phase, text: '暂停中', tone: 'warning' };
  if (phase === 'running' && live?.state === '等待') return { phase, text: '等待执行', tone: 'neutral' };
  return { phase, text: TASK_PHASE_LABELS[phase], tone: TASK_PHASE_TONES[phase] };
}

/** A product is being worked on when one of its tasks is. */
export function productStanding(product: ProductTaskRow, liveStatus: LiveStatus): Standing {
  const phase = taskRowStatus(product, liveStatus);
  const text = TASK_PHASE_LABELS[phase];
  const alike = taskRowItems(product, liveStatus)
    .map(item => taskStanding(item, liveStatus))
    .filter(standing => standing.phase === phase);
  return (
    alike.find(standing => standing.text === text) ??
    alike[0] ?? { phase, text, tone: TASK_PHASE_TONES[phase] }
  );
}

/** A state as this page says it. */
export function pageWord(word: string): string {
  return PAGE_WORDS[word] ?? word;
}

/**
 * Whether the seller may remove a product from the list. A product that nobody tries again would stay there for ever.
 */
export function isDismissible(phase: TaskPhase | undefined): boolean {
  return phase === 'failed' || phase === 'cancelled';
}

/** Takes the place of the reason when the store has been logged in since. */
export const LOGGED_IN_SINCE = '已登录，可以再次启动';

/** Whether an execution has failed because the store was not logged in. */
export function lackedLogin({ state, error }: TaskExecutionStatus): boolean {
  return state === '失败' && /登录/.test(error);
}
