import {
  type CostRange,
  type ExpectedCosts,
  isDrawnHere,
  isLost,
  isPaidFor,
  paidRequests,
  timesMade,
} from '../../contract/image-costs.ts';
import { type ConnectorPlan, type ConnectorSlot, hasPassed, isPaidHere } from './plan-record.ts';
import { reviewGroups } from './reviews/compared-photos.ts';
import { isSetReviewed } from './reviews/set-review.ts';

/** What the next run of a plan can cost. `rejected` are the images that the seller wants made again. */
export function expectedCosts(plan: ConnectorPlan, rejected: readonly string[] = []): ExpectedCosts {
  const { slots, references } = plan;
  const { images, paid } = paidRequests(slots, rejected);
  const isFinished = images === 0 && slots.every(hasPassed) && isSetReviewed(plan);
  if (isFinished) return { images: 0, paid: [0, 0], checks: [0, 0] };

  const checks: CostRange = [0, 0];
  for (const slot of slots) {
    const [least, most] = timesMade(slot, rejected);
    // What is there already and wasn't checked yet. Nobody checks what the seller sends back.
    const isUnchecked = slot.asset !== undefined && !slot.review && !rejected.includes(slot.id);
    const isDrawnNow = !slot.asset && isDrawnHere(slot.production);
    const isOpen = slot.state === 'received' || isUnchecked || isDrawnNow;
    const groups = reviewGroups(slot, references);
    checks[0] += groups * (least + Number(isOpen));
    checks[1] += groups * (most + Number(isOpen));
  }
  // The set is checked once, and anew when an image had to be made again.
  const sets = plan.v2 ? 1 : 0;
  return { images, paid, checks: [checks[0] + sets, checks[1] + sets * (1 + paid[1] - paid[0])] };
}

/** How many images were paid so far. One that was made again counts again. */
export function paidImages({ slots }: Pick<ConnectorPlan, 'slots'>): number {
  return slots.reduce((sum, slot) => {
    const { asset, state, quality_retries = 0, settled, production } = slot;
    if (!isPaidFor(production)) return sum;
    const isPaid = asset || state === 'received' || isLost(slot);
    const isDiscarded = settled?.settlement === 'discard_result';
    const paid = quality_retries + (isPaid ? 1 : 0) + (isDiscarded ? 1 : 0);
    return sum + (paid > 0 && wasPaidBefore(slot) ? paid - 1 : paid);
  }, 0);
}

/** Whether the first of an image's pictures was paid with an earlier plan. */
function wasPaidBefore(slot: ConnectorSlot): boolean {
  const { reused_from, settled, quality_retries = 0 } = slot;
  const hasNotRun = settled?.settlement === 'not_executed' && settled.call_id === reused_from?.attempt_id;
  if (!reused_from || hasNotRun) return false;
  return !isPaidHere(slot) || quality_retries > 0 || settled?.settlement === 'discard_result';
}
