import { type CostRange, paidRequests, triesLeft } from '../../contract/image-costs.ts';
import { type ConnectorPlan, type ConnectorSlot, hasPassed, isPassthrough } from './plan-record.ts';
import { reviewGroups } from './reviews/compared-photos.ts';

export interface ExpectedCosts {
  /** Images that are made. */
  images: number;
  /** Paid requests to the image service. */
  paid: CostRange;
  /** Paid checks by a model. */
  checks: CostRange;
}

/**
 * What the next run of a plan can cost. An image that fails its check is made again, and so is one that doesn't fit the
 * others: each at most twice. `rejected` are those that the seller wants made again.
 */
export function expectedCosts(
  { slots, references, set_qa }: ConnectorPlan,
  rejected: readonly string[] = [],
): ExpectedCosts {
  const made = slots.filter(slot => !isPassthrough(slot));
  const { images, paid } = paidRequests(slots, rejected);
  const isFinished = images === 0 && slots.every(hasPassed) && set_qa?.status === 'passed';
  if (isFinished) return { images: 0, paid: [0, 0], checks: [0, 0] };

  const sum = (list: ConnectorSlot[], count: (slot: ConnectorSlot) => number) =>
    list.reduce((total, slot) => total + count(slot), 0);
  const groupsOf = (slot: ConnectorSlot) => reviewGroups(slot, references);
  const unchecked = slots.filter(slot => rejected.includes(slot.id) || !hasPassed(slot));
  const retries = sum(made, triesLeft);
  return {
    ...{ images, paid },
    checks: [
      sum(unchecked, groupsOf) + 1,
      sum(unchecked, groupsOf) + sum(made, slot => triesLeft(slot) * groupsOf(slot)) + 1 + retries,
    ],
  };
}

/** How many images were paid so far. One that was made again counts again. */
export function paidImages({ slots }: Pick<ConnectorPlan, 'slots'>): number {
  return slots.reduce((sum, { asset, state, quality_retries = 0 }) => {
    return sum + quality_retries + (asset || state === 'received' ? 1 : 0);
  }, 0);
}
