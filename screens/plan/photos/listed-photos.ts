import { acceptedImages } from '../../../contract/images/oneclick-adoption.ts';
import { type PhotoUses, photoId, photoUses } from '../../../contract/products/photos.ts';
import type { PlannedJob } from '../open-product/index.ts';

/** What buyers see of the photos when the listing uses them. */
export interface ListedPhotos extends PhotoUses {
  /** How many main images were made with one click. They keep their place, so no photo is one. */
  madeMain: number;
  /** The ids of all that are used. */
  used: Set<string>;
}

export function listedPhotos(job: Pick<PlannedJob, 'form' | 'preparation' | 'assets'>): ListedPhotos {
  const uses = photoUses(job, job.form.skus);
  const { length: madeMain } = acceptedImages(job.preparation, job);
  const main = madeMain > 0 ? [] : uses.main;
  const used = [...main, ...uses.detail, ...uses.skus.map(({ photo }) => photo)];
  return { ...uses, main, madeMain, used: new Set(used.map(photoId)) };
}
