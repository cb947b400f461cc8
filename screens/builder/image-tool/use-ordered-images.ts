import { useEffect, useSyncExternalStore } from 'react';
import { ask } from '../../kit/actions/index.ts';
import { createListingImages, type ListingImages, type NewImage, NOTHING_YET } from './order-image.ts';

/** The same for all pages, so that an image goes on when the seller leaves the one that has ordered it. */
export const listingImages = createListingImages(ask);

export function useListingImages(draft: string): [ListingImages, NewImage] {
  const image = useSyncExternalStore(
    listingImages.subscribe,
    () => listingImages.state()[draft] ?? NOTHING_YET,
  );
  return [listingImages, image];
}

/**
 * Whether an image is being made for the listing, or the seller hasn't read yet how that has ended. Also finds one that was
 * ordered before the page was loaded again.
 */
export function useImageUnderWay(draft: string, follow: () => Promise<void>): boolean {
  const [images, { since, ended }] = useListingImages(draft);
  useEffect(() => void images.resume(draft, follow), [images, draft, follow]);
  return since !== undefined || ended !== undefined;
}
