import {
  type ImageEntry,
  type MultiLinkPlanState,
  ROUND_COMPONENTS,
  type RoundComponent,
  slotState,
  type WorkState,
} from '../../../contract/rounds/state.ts';
import type { Tone } from '../../kit/state-colors.tsx';
import { missingImages } from '../main-images.ts';

/** How far a round or one of its links is, as the seller needs to know it. */
export type Phase =
  | 'off'
  | 'complete'
  | 'generating'
  | 'paused'
  /** Something has failed, or nobody knows how it ended. */
  | 'faulty'
  /** Something is still missing, and nothing makes it. */
  | 'waiting';

export const PHASE_TAGS: Record<Phase, [text: string, tone: Tone]> = {
  off: ['已停用', 'neutral'],
  complete: ['已完成', 'success'],
  generating: ['生成中', 'info'],
  paused: ['已暂停', 'warning'],
  faulty: ['待处理', 'warning'],
  waiting: ['未完成', 'warning'],
};

export interface Standing {
  phase: Phase;
  /** Only of the links that are switched on, as all that follows. */
  links: number;
  titles: number;
  texts: number;
  images: number;
  wantedImages: number;
  /** What can begin, or begin again without being paid twice. Empty while anything is being made. */
  open: RoundComponent[];
  /** The same of the images alone: how many, by link. */
  openImages: Map<string, number>;
  /** Whether nothing can begin but images that have failed. */
  isRetry: boolean;
}

const FAULTS: readonly WorkState[] = ['failed', 'unknown', 'not_found'];

export function phaseOfLink(round: MultiLinkPlanState, linkId: string): Phase {
  const isActive = round.links.some(({ link_id, active }) => link_id === linkId && active);
  return phaseOf(round, isActive ? [linkId] : []);
}

export function standingOf(round: MultiLinkPlanState): Standing {
  const { title, sku, images, links } = round;
  const active = links.filter(({ active }) => active).map(({ link_id }) => link_id);
  const slots = active.flatMap(id => images.links[id]?.slots ?? []);
  const countOf = ({ links }: typeof title | typeof sku, status: WorkState) =>
    active.filter(id => links[id]?.status.status === status).length;

  const phase = phaseOf(round, active);
  const isResting = phase !== 'generating' && phase !== 'paused';
  const missing = (isResting ? active : [])
    .map(id => ({ id, ...missingImages(images.links[id] as ImageEntry) }))
    .filter(({ missing }) => missing > 0);
  const open = ROUND_COMPONENTS.filter(component =>
    component === 'images' ? missing.length > 0 : isResting && countOf(round[component], 'waiting') > 0,
  );
  return {
    phase,
    links: active.length,
    titles: countOf(title, 'completed'),
    texts: countOf(sku, 'completed'),
    images: slots.filter(slot => slotState(slot) === 'completed').length,
    wantedImages: slots.length,
    open,
    openImages: new Map(missing.map(({ id, missing }) => [id, missing])),
    isRetry: open.join() === 'images' && missing.every(({ missing, failed }) => missing === failed),
  };
}

/** Of these links, which are switched on. */
function phaseOf({ title, sku, images }: MultiLinkPlanState, active: readonly string[]): Phase {
  if (active.length === 0) return 'off';
  const states = active.flatMap(id => [
    ...[title, sku].flatMap(({ links }) => links[id]?.status.status ?? []),
    ...(images.links[id]?.slots ?? []).map(slotState),
  ]);
  if (states.every(state => state === 'completed')) return 'complete';
  const flows = active.map(id => images.links[id]?.scheduler.state);
  if (flows.includes('running')) return 'generating';
  if (flows.includes('paused')) return 'paused';
  if (states.includes('generating') || states.includes('querying')) return 'generating';
  return states.some(state => FAULTS.includes(state)) ? 'faulty' : 'waiting';
}
