import { useSyncExternalStore } from 'react';
import { ask } from '../../kit/actions/index.ts';
import { createListingImages, type ListingImages, type NewImage, NOTHING_YET } from './listing-images.ts';

/** The same for all pages, so that an image goes on when the seller leaves the one that has ordered it. */
export const listingImages = createListingImages(ask);

export function useListingImages(draft: string): [ListingImages, NewImage] {
  const image = useSyncExternalStore(
    listingImages.subscribe,
    () => listingImages.state()[draft] ?? NOTHING_YET,
  );
  return [listingImages, image];
}
