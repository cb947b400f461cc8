import {
  type Draft,
  type DraftState,
  type DraftSummary,
  type Publication,
  targetStores,
} from '../../contract/listings/drafts.ts';
import { asList, asText, isFilled, isRecord } from '../../contract/payload.ts';
import { TASK_PHASE_LABELS, type TaskPhase } from '../../contract/task-phases.ts';
import { TASK_PHASE_TONES, type Tone } from '../kit/state-colors.tsx';

interface Standing {
  text: string;
  tone: Tone;
}

/** Until the stores have something to do with it. */
const STANDINGS: Record<DraftState, Standing> = {
  editing: { text: '填写中', tone: 'info' },
  syncing: { text: '创建未完成', tone: 'warning' },
  created: { text: '已创建', tone: 'neutral' },
  ready: { text: TASK_PHASE_LABELS.waiting, tone: TASK_PHASE_TONES.waiting },
};

/** In these phases, the stores are at work or may have the product. A new start couldn't help. */
const UNDER_WAY: readonly (TaskPhase | undefined)[] = ['planned', 'running', 'paused', 'uncertain'];

/** How far a listing is, in the words of the publish tasks' page. */
export function draftStanding({ state, publication }: Pick<DraftSummary, 'state' | 'publication'>): Standing {
  const phase = state === 'ready' && publication?.phase;
  // A newer sidecar may have further phases and states.
  if (phase && TASK_PHASE_LABELS[phase])
    return { text: TASK_PHASE_LABELS[phase], tone: TASK_PHASE_TONES[phase] };
  return STANDINGS[state] ?? { text: state, tone: 'neutral' };
}

/** How far the stores are, as far as the sidecar has said it. Without a phase that this version knows, nobody knows. */
export function knownPublication({ publication }: Pick<Draft, 'publication'>): Publication | undefined {
  const { phase, published_in, published_at, failed_in }: Partial<Publication> = publication ?? {};
  if (!phase || !Object.hasOwn(TASK_PHASE_LABELS, phase)) return undefined;
  return {
    phase,
    published_in: asList(published_in).filter(isFilled),
    published_at: asText(published_at),
    failed_in: asList(failed_in).filter(isRecord) as Publication['failed_in'],
  };
}

/** Whether all its stores have the product. Then nothing is missing any more, and nothing is left to do. */
export function isPublished({ publication }: Pick<Draft, 'publication'>): boolean {
  return publication?.phase === 'success';
}

/** Whether the seller can only go on in the publish tasks. */
export function isUnderWay(draft: Pick<Draft, 'publication' | 'form'>): boolean {
  return UNDER_WAY.includes(draft.publication?.phase) || hasOnlyLinksLeft(draft);
}

/** Whether all its stores have the product, but not all links that were started there. */
export function hasOnlyLinksLeft({ publication, form }: Pick<Draft, 'publication' | 'form'>): boolean {
  if (!publication || ['success', ...UNDER_WAY].includes(publication.phase)) return false;
  return publication.published_in.length >= Math.max(targetStores(form).length, 1);
}
