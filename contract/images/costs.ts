import { MOST_RETRIES } from '../limits.ts';
import type { ImageSlotState } from './making.ts';
import { type WithParts, withParts } from './painted-parts.ts';

/** How often something is paid for: at least the first number, and at most the second. */
export type CostRange = [least: number, most: number];

/** What a simulation says in the place of a price. */
export const NOTHING_PAID = '模拟图片，不收费';

/** What a run can cost. */
export interface ExpectedCosts {
  /** Images that are made. */
  images: number;
  /** Paid requests to the image service. */
  paid: CostRange;
  /** Paid checks by a model. */
  checks: CostRange;
}

/** What the costs of an image depend on. A planned one has neither a picture nor a state. */
export interface PaidImage extends WithParts<PaidImage> {
  id: string;
  asset?: object | null;
  state?: string;
  quality_retries?: number;
  /** The seller has paid for these further tries. */
  extra_tries?: number;
  production?: { method: string };
  review?: { passed: boolean; anchor_verified: boolean; repeats_faults?: true } | null;
  /** The whole set has passed with this picture, so it is only made again when the seller agrees to that. */
  fits_set?: boolean;
}

/** How often a run pays for these images. `rejected` are the ids of those that the seller wants made again. */
export function paidRequests(
  images: readonly PaidImage[],
  rejected: readonly string[] = [],
): { images: number; paid: CostRange } {
  const all = withParts(images).map(image => timesMade(image, rejected));
  const paid = [0, 1].map(end => all.reduce((sum, times) => sum + (times[end] ?? 0), 0)) as CostRange;
  return { images: paid[0], paid };
}

/**
 * How often a run makes an image. One that fails its check is made again, and so is one that doesn't fit the others. A photo
 * that is taken as it is costs nothing.
 */
export function timesMade(image: PaidImage, rejected: readonly string[] = []): CostRange {
  const { id, production, review, fits_set } = image;
  if (!isPaidFor(production) || isLost(image)) return [0, 0];
  const left = retriesLeft(image);
  if (isNew(image)) return [1, 1 + left];
  const isWrong = review && !(review.passed && review.anchor_verified);
  const isRejected = rejected.includes(id);
  if (isWrong && review.repeats_faults && !isRejected) return [0, 0];
  if (isWrong || isRejected) return [Math.min(1, left), left];
  return [0, fits_set ? 0 : left];
}

/** How often an image can still be made again. */
export function retriesLeft({
  quality_retries = 0,
  extra_tries = 0,
}: Pick<PaidImage, 'quality_retries' | 'extra_tries'>): number {
  return Math.max(0, MOST_RETRIES + extra_tries - quality_retries);
}

/** Whether an image service makes the image. It may also be the seller's photo, or be drawn here. */
export function isPaidFor(production: { method: string } = { method: '' }): boolean {
  return production.method !== 'source_passthrough' && !isDrawnHere(production);
}

export function isDrawnHere({ method }: { method: string }): boolean {
  return method.startsWith('local_');
}

/** Such as "25 至 75", or "3" when nothing can be added to it. */
export function rangeText([least, most]: Readonly<CostRange>): string {
  return least === most ? String(least) : `${least} 至 ${most}`;
}

/** What images cost, behind what is made. */
export function costText(paid: Readonly<CostRange>, isSimulated: boolean): string {
  return isSimulated ? ` · ${NOTHING_PAID}` : `，付费 ${rangeText(paid)} 次`;
}

/** How often images were paid for until now. */
export function timesPaid(count: number, isSimulated: boolean, how = '已'): string {
  return isSimulated ? `模拟 ${count} 次，没有扣费` : `${how}付费 ${count} 次`;
}

/** How many pictures are there and may still be made again, because their check isn't finished. */
export function countUnchecked(images: readonly PaidImage[], rejected: readonly string[] = []): number {
  const costs = withParts(images).map(image => timesMade(image, rejected));
  return costs.filter(([least, most]) => least === 0 && most > 0).length;
}

/** What becomes of pictures that fail their check. Those that the seller sends back count as well. */
export function retriesText(unit = '张'): string {
  return `没通过检查的会重做，每${unit}总共最多重做 ${MOST_RETRIES} 次`;
}

function isNew({ asset, state }: PaidImage): boolean {
  return !asset && state !== ('received' satisfies ImageSlotState);
}

/** Whether an image was paid, and what came can't be used. Only the seller decides about another payment. */
export function isLost({ state }: Pick<PaidImage, 'state'>): boolean {
  return state === ('expired' satisfies ImageSlotState);
}
