import { RUN_FAILED, RUN_PUBLISHED } from '../../contract/runs.ts';
import {
  countedLinks,
  executionKeys,
  type LiveStatus,
  linkStatus,
  type ProductTaskRow,
  TASK_PHASE_LABELS,
  type TaskPhase,
  taskItemStatus,
  taskRowItems,
  taskRowStatus,
  unmarkedStatus,
} from '../../contract/task-phases.ts';
import { type LinkOfTask, type ListingTaskRow, TASK_UNCONFIRMED } from '../../contract/tasks.ts';
import { TASK_PHASE_TONES, type Tone } from '../kit/state-colors.tsx';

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

export function taskStanding(item: ListingTaskRow, liveStatus: LiveStatus): Standing {
  return standing(taskItemStatus(item, liveStatus), executionKeys(item), liveStatus);
}

export function linkStanding(link: LinkOfTask, liveStatus: LiveStatus): Standing {
  return standing(linkStatus(link, liveStatus), [link.execution_key], liveStatus);
}

/** While a batch is running, only one of its tasks is being worked on. The others wait for their turn. */
function standing(phase: TaskPhase, keys: readonly string[], liveStatus: LiveStatus): Standing {
  const live = keys.flatMap(key => liveStatus[key] ?? []).filter(({ execution_live }) => execution_live);
  if (phase === 'running' && live.some(({ paused }) => paused))
    return { phase, text: '暂停中', tone: 'warning' };
  if (phase === 'running' && live.every(({ state }) => state === '等待'))
    return { phase, text: '等待执行', tone: 'neutral' };
  return { phase, text: TASK_PHASE_LABELS[phase], tone: TASK_PHASE_TONES[phase] };
}

/**
 * How many links of a task are published, such as "1/3". Empty when it stands for the product itself, and when the
 * seller has marked it as published although links are missing.
 */
export function publishedLinks(item: ListingTaskRow, liveStatus: LiveStatus): string {
  const links = countedLinks(item, liveStatus);
  const published = links.filter(link => linkStatus(link, liveStatus) === 'success');
  const isMarked = published.length < links.length && taskItemStatus(item, liveStatus) === 'success';
  return links.length > 0 && !isMarked ? `${published.length}/${links.length}` : '';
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

/** What the task table says, whatever the seller has marked. Links have no state in common there. */
export function systemWord(item: ListingTaskRow, liveStatus: LiveStatus): string {
  const hasLinks = countedLinks(item, liveStatus).length > 0;
  return hasLinks
    ? TASK_PHASE_LABELS[unmarkedStatus(item, liveStatus)]
    : pageWord(item.任务状态 || item.status);
}

/** A state as this page says it. */
export function pageWord(word: string): string {
  return PAGE_WORDS[word] ?? word;
}
