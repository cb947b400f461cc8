import type { Payload } from '../../../../contract/commands/index.ts';
import { asList, asText, isRecord } from '../../../../contract/payload.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import type { PreparationRecord } from '../../../../contract/products/preparation.ts';
import { changed, markChanged } from '../../changes.ts';
import { addFile } from '../../files/add-file.ts';
import { viewProduct } from '../../product-view.ts';
import type { Preparation } from '../../record.ts';
import { mapToJob } from '../../sop-product-intake/into-product.ts';
import { nextStep, type Services, type Step, type Work } from '../../work.ts';
import { type ImageStart, startImagePlan } from './image-plan.ts';
import { describePhotos } from './photos.ts';

/** Whether the product is complete: it gets one of these marks last, together with the image plan. */
export function isStarted({ plan_source, source_fallback }: Preparation): boolean {
  return Boolean(plan_source ?? source_fallback);
}

/** The places of the photos. Only modules of the program can name them. */
export function photoPaths({ reference_paths }: Payload): string[] {
  return asList(reference_paths).map(asText);
}

/** Adds all of these files to the new product, or fails: it can't be what the seller wanted without one of them. */
export async function addFiles(work: Work, services: Services, files: string[]): Promise<void> {
  if (files.length === 0) return;
  const add: Step = async next => {
    for (const file of files) await addFile(next, services, file);
    await changed(next, next.draft);
  };
  await nextStep(work, services, add, {});
}

/** The last step of every start. All that it does is stored at once. */
export async function finishStart(
  work: Work,
  services: Services,
  marks: Partial<PreparationRecord>,
  images: ImageStart | undefined,
): Promise<ProductView> {
  const { job, draft, body, persist } = work;
  Object.assign(job.preparation, marks);
  describePhotos(job, draft, body);
  const receipt = isRecord(body.intake_receipt) ? body.intake_receipt : null;
  const confirmed = isRecord(body.confirmed_params) ? body.confirmed_params : {};
  mapToJob(job, receipt as IntakeReceipt | null, draft.form, confirmed);
  markChanged(job, draft);
  if (images) startImagePlan(job, draft, images);
  await persist();
  return viewProduct(services, job, draft);
}
