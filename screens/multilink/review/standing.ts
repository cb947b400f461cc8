import { slotState } from '../../../contract/rounds/slots.ts';
import {
  type MultiLinkPlanState,
  ROUND_COMPONENTS,
  type RoundComponent,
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
  /** What can begin, or begin again. Empty while anything is being made. */
  open: RoundComponent[];
  /** Whether the seller has stopped images that hadn't begun. */
  hasStopped: boolean;
}

export function standingOf(round: MultiLinkPlanState): Standing {
  const { generation, images, links, review } = round;
  const active = links.filter(({ active }) => active).map(({ link_id }) => link_id);
  const slots = active.flatMap(id => images.links[id]?.slots ?? []);
  const flows = active.map(id => images.links[id]?.scheduler.state);
  const statesOf = (component: RoundComponent) => active.map(id => generation.links[id]?.[component].status);
  const finished = (component: RoundComponent) =>
    statesOf(component).filter(status => status === 'completed').length;

  const states = [...ROUND_COMPONENTS.flatMap(statesOf), ...slots.map(slotState)];
  const isPaused = flows.includes('paused') && !flows.includes('running');
  const isWorking =
    flows.includes('running') ||
    states.includes('generating') ||
    slots.some(slot => !slot.current_version_id && slot.request.querying);
  const isFaulty = ['failed', 'unknown', 'not_found'].some(state => states.includes(state as 'failed'));

  return {
    phase: phaseOf(),
    links: active.length,
    titles: finished('title'),
    texts: finished('sku'),
    images: slots.filter(slot => slotState(slot) === 'completed').length,
    wantedImages: slots.length,
    open:
      isWorking || isPaused
        ? []
        : ROUND_COMPONENTS.filter(component =>
            component === 'images'
              ? slots.some(slot => ['waiting', 'stopped'].includes(slotState(slot)))
              : statesOf(component).includes('waiting'),
          ),
    hasStopped: states.includes('stopped'),
  };

  function phaseOf(): Phase {
    if (active.length === 0) return 'off';
    if (review.complete) return 'complete';
    if (isPaused) return 'paused';
    if (isWorking) return 'generating';
    return isFaulty ? 'faulty' : 'waiting';
  }
}
