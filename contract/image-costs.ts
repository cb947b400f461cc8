import { type ImageSlotState, MOST_RETRIES } from './image-production.ts';

/** How often something is paid for: at least the first number, and at most the second. */
export type CostRange = [least: number, most: number];

/** What the costs of an image depend on. A planned one has neither a picture nor a state. */
export interface PaidImage {
  id: string;
  asset?: object | null;
  state?: string;
  quality_retries?: number;
  production?: { method: string };
}

/**
 * How often a run pays for these images. Photos that are taken as they are cost nothing. An image that fails its check is made again, and so is one that doesn't fit the others.
 * `rejected` are the ids of those that the seller wants made again.
 */
export function paidRequests(
  images: readonly PaidImage[],
  rejected: readonly string[] = [],
): { images: number; paid: CostRange } {
  const made = images.filter(({ production }) => production?.method !== 'source_passthrough');
  const wanted = made.filter(image => isNew(image) || rejected.includes(image.id)).length;
  const most = made.reduce((sum, image) => sum + Number(isNew(image)) + triesLeft(image), 0);
  return { images: wanted, paid: [wanted, most] };
}

/** How often an image can still be made again. */
export function triesLeft({ quality_retries = 0 }: Pick<PaidImage, 'quality_retries'>): number {
  return Math.max(0, MOST_RETRIES - quality_retries);
}

/** Such as "25至75", or "3" when nothing can be added to it. */
export function rangeText([least, most]: Readonly<CostRange>): string {
  return least === most ? String(least) : `${least}至${most}`;
}

function isNew({ asset, state }: PaidImage): boolean {
  return !asset && state !== ('received' satisfies ImageSlotState);
}
