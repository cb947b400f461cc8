/*
 * Turns the phases of rounds, links and stores into the texts and tones that the table shows. The
 * maps of labels and tones start from those of tasks and override some phases for rounds. For each
 * store, storeProgress gathers the executions of a row's links, lets phaseOf settle on one phase
 * for them, and builds text and tone from that.
 */
import type { MultiLinkTaskRow, RoundPhase, RoundStore } from '../../../contract/rounds/publishing.ts';
import { DECISIVE_PHASES, TASK_PHASE_LABELS } from '../../../contract/task-phases.ts';
import { TASK_PHASE_TONES, type Tone } from '../../kit/state-colors.tsx';

export const ROUND_PHASE_LABELS: Readonly<Record<RoundPhase, string>> = {
  ...TASK_PHASE_LABELS,
  uncertain: '需核对',
  pending: '需处理',
  inactive: '已停用',
  generating: '生成中',
};

export const ROUND_PHASE_TONES: Readonly<Record<RoundPhase, Tone>> = {
  ...TASK_PHASE_TONES,
  pending: 'warning',
  inactive: 'neutral',
  generating: 'info',
};

/** Why the seller can't tick a round. */
export function closedReason({ startable, content_blocker, state }: MultiLinkTaskRow): string {
  // The reason for the state goes before content_blocker, and the last text stands in when both
  // are empty.
  return startable ? '' : CLOSED_REASONS[state] || content_blocker || '现在不能启动';
}

const CLOSED_REASONS: Partial<Record<RoundPhase, string>> = {
  running: '正在上架，请等它结束',
  paused: '已暂停，请先继续或取消',
  uncertain: '请先核对结果，再选链接',
  planned: '已有定时计划，请先取消',
  success: '已经全部上架',
  generating: '链接还在生成',
};

/** A link that was started waits for its turn in its store. */
export function executionLabel(phase: RoundPhase): string {
  return phase === 'waiting' ? '等待执行' : ROUND_PHASE_LABELS[phase];
}

export interface StoreProgress {
  store: RoundStore;
  text: string;
  tone: Tone;
}

/** What links can be left in once their store isn't at work any more. */
const LEFT: readonly RoundPhase[] = DECISIVE_PHASES.filter(
  phase => phase !== 'running' && phase !== 'paused',
);

/** How far the links are in each store, of those that were started there. */
export function storeProgress({ links, stores }: MultiLinkTaskRow): StoreProgress[] {
  return stores.flatMap(store => {
    const phases = links
      .flatMap(({ executions }) => executions)
      .filter(({ store_record_id }) => store_record_id === store.store_record_id)
      .map(({ state }) => state);
    // phaseOf answers 'success' for an empty list, so a store where nothing was started would
    // otherwise read as 0/0 published.
    if (phases.length === 0) return [];
    const phase = phaseOf(phases);
    const countOf = (wanted: RoundPhase) => phases.filter(phase => phase === wanted).length;
    // A count of 0 is falsy and drops the phase: failed, success and uncertain give '1/3 · 1 需核对 ·
    // 1 失败'.
    const left = LEFT.filter(countOf).map(phase => `· ${countOf(phase)} ${ROUND_PHASE_LABELS[phase]}`);
    const label = LEFT.includes(phase) ? left.join(' ') : executionLabel(phase);
    return {
      store,
      text: `${countOf('success')}/${phases.length} ${label}`,
      tone: ROUND_PHASE_TONES[phase],
    };
  });
}

/**
 * The order of DECISIVE_PHASES decides when several are present. Without a decisive one, success
 * beside waiting counts as running: the store is partway through.
 */
function phaseOf(phases: readonly RoundPhase[]): RoundPhase {
  const decisive = DECISIVE_PHASES.find(phase => phases.includes(phase));
  if (decisive) return decisive;
  if (!phases.includes('waiting')) return 'success';
  return phases.includes('success') ? 'running' : 'waiting';
}

export function storeLabel({ code, store_name }: RoundStore): string {
  return [code, store_name].filter(Boolean).join(' · ') || '店铺';
}
