import type { ImageProfile } from '../../contract/images/channels.ts';
import {
  type CostRange,
  type ExpectedCosts,
  isDrawnHere,
  isLost,
  isPaidFor,
  paidRequests,
  timesMade,
} from '../../contract/images/costs.ts';
import { withParts } from '../../contract/images/painted-parts.ts';
import { isUnchecked } from './image-state.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { reviewGroups } from './reviews/compared-photos.ts';
import { hasWhollyPassed } from './reviews/set-review.ts';

const USUAL_COST_NOTICE = '费用以服务商当前实际计费为准';

/** What the next run of a plan can cost. */
export function expectedCosts(plan: ConnectorPlan): ExpectedCosts {
  const { slots } = plan;
  const { images, paid } = paidRequests(slots);
  const isFinished = images === 0 && hasWhollyPassed(plan);
  if (isFinished) return { images: 0, paid: [0, 0], checks: [0, 0] };

  const checks: CostRange = [0, 0];
  for (const slot of withParts(slots)) {
    const [least, most] = timesMade(slot);
    const isDrawnNow = !slot.asset && isDrawnHere(slot.production);
    const isOpen = slot.state === 'received' || isUnchecked(slot) || isDrawnNow;
    const groups = reviewGroups(slot, plan);
    checks[0] += groups * (least + Number(isOpen));
    checks[1] += groups * (most + Number(isOpen));
  }
  // The set is checked once, and anew when an image had to be made again.
  const sets = plan.v2 ? 1 : 0;
  return { images, paid, checks: [checks[0] + sets, checks[1] + sets * (1 + paid[1] - paid[0])] };
}

/** How many images were paid so far. One that was made again counts again, and so does one that the seller has given up. */
export function paidImages({ slots }: Pick<ConnectorPlan, 'slots'>): number {
  return withParts(slots).reduce((sum, slot) => {
    const { asset, state, quality_retries = 0, reused_from, settled, settled_history = [] } = slot;
    if (!isPaidFor(slot.production)) return sum;
    const made = quality_retries + (asset || state === 'received' || isLost(slot) ? 1 : 0);
    const all = settled ? [...settled_history, settled] : settled_history;
    const own = all.filter(({ call_id }) => call_id !== reused_from?.attempt_id);
    const discarded = own.filter(({ settlement }) => settlement === 'discard_result').length;
    // The first picture was paid with an earlier plan, unless nothing has come of that call.
    const isTaken = reused_from !== undefined && own.length === all.length;
    return sum + discarded + (isTaken ? Math.max(0, made - 1) : made);
  }, 0);
}

/** What the seller has noted about the price of a channel's images. */
export function costNotice({ price_note }: Pick<ImageProfile, 'price_note'>): string {
  return price_note || USUAL_COST_NOTICE;
}
