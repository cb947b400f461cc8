import { type SlotState, slotState } from '../../../contract/rounds/slots.ts';
import {
  type MultiLinkPlanState,
  ROUND_COMPONENTS,
  type RoundComponent,
  type WorkState,
} from '../../../contract/rounds/state.ts';

/** How far a round is, as its seller needs to know it. */
export type Phase =
  | 'off'
  | 'complete'
  | 'generating'
  | 'paused'
  /** Something has failed, or nobody knows how it ended. */
  | 'faulty'
  /** Something is still missing, and nothing makes it. */
  | 'waiting';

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

/** These cost nothing yet. */
const OPEN_IMAGES: readonly SlotState[] = ['waiting', 'stopped', 'failed'];
const FAULTS: readonly SlotState[] = ['failed', 'unknown', 'not_found'];

export function standingOf(round: MultiLinkPlanState): Standing {
  const { generation, images, links } = round;
  const active = links.filter(({ active }) => active).map(({ link_id }) => link_id);
  const slotsOf = (id: string) => images.links[id]?.slots ?? [];
  const slots = active.flatMap(slotsOf);
  const countOf = (component: RoundComponent, status: WorkState) =>
    active.filter(id => generation.links[id]?.[component].status === status).length;

  const phase = phaseOf(round, active);
  const isResting = phase !== 'generating' && phase !== 'paused';
  const openImages = new Map(
    (isResting ? active : [])
      .map(id => [id, slotsOf(id).filter(slot => OPEN_IMAGES.includes(slotState(slot))).length] as const)
      .filter(([, count]) => count > 0),
  );
  const open = ROUND_COMPONENTS.filter(component =>
    component === 'images' ? openImages.size > 0 : isResting && countOf(component, 'waiting') > 0,
  );
  const hasUntried = slots.some(slot => ['waiting', 'stopped'].includes(slotState(slot)));
  return {
    phase,
    links: active.length,
    titles: countOf('title', 'completed'),
    texts: countOf('sku', 'completed'),
    images: slots.filter(slot => slotState(slot) === 'completed').length,
    wantedImages: slots.length,
    open,
    openImages,
    isRetry: open.join() === 'images' && !hasUntried,
  };
}

function phaseOf({ generation, images, review }: MultiLinkPlanState, active: readonly string[]): Phase {
  if (active.length === 0) return 'off';
  if (review.complete) return 'complete';
  const flows = active.map(id => images.links[id]?.scheduler.state);
  if (flows.includes('running')) return 'generating';
  if (flows.includes('paused')) return 'paused';
  const missing = active
    .flatMap(id => images.links[id]?.slots ?? [])
    .filter(({ current_version_id }) => !current_version_id);
  const states = [
    ...active.flatMap(id => Object.values(generation.links[id] ?? {}).map(({ status }) => status)),
    ...missing.map(slotState),
  ];
  if (states.includes('generating') || missing.some(({ request }) => request.querying)) return 'generating';
  return states.some(state => FAULTS.includes(state)) ? 'faulty' : 'waiting';
}
