import type { Payload } from '../../../contract/commands/index.ts';
import type { AnswerTo } from '../../../contract/commands/on-products.ts';
import { EDITABLE_JOB_STATES } from '../../../contract/products/listing-jobs.ts';
import { type DraftRequest, isFinished } from '../../../images/plans/sop-image-workbench/index.ts';
import { countFollowing, planImages, reopenImages } from '../planned-images.ts';
import { change, look, type Services, type Step, type Work } from '../work.ts';
import { shownContent } from './digests.ts';

/** What an operation answers beside the product and its photos. */
export type Outcome = Pick<
  AnswerTo<'image_workbench'>,
  'image_request_id' | 'idempotent' | 'generate_summary'
>;

/** Pages read the images again and again. Others are kept from the product only when that changes it. */
export async function readImages(services: Services, id: string, body: Payload): Promise<Outcome> {
  const isOutdated = await look(followProduct, 'own')(services, id, body);
  if (isOutdated) await change(followProduct, 'own')(services, id, body);
  return {};
}

/** An edit that makes no difference isn't stored. */
export function editImages(operation: 'create' | 'save'): Step<Outcome> {
  return async work => {
    const { job, draft, persist } = work;
    const { preparation } = job;
    const before = shownContent(preparation);
    preparation.revision += 1;
    planImages(job, draft, { ...requestedEdit(work), operation });
    if (shownContent(preparation) !== before) await persist();
    return {};
  };
}

/** Plans all images anew. What the seller has made of them by hand is gone, so the page asks first. */
export const generateImages: Step<Pick<Required<Outcome>, 'generate_summary'>> = async work => {
  const { job, draft, persist } = work;
  job.preparation.revision += 1;
  const planned = planImages(job, draft, { ...requestedEdit(work), operation: 'generate' });
  await persist();
  const { images, refresh_failures = [] } = planned;
  return { generate_summary: { generated_count: images.length, failed: refresh_failures } };
};

/** What a client wants to change. Whether it knows the latest product was checked before. */
export function requestedEdit({ body }: Pick<Work, 'body'>): Omit<DraftRequest, 'operation'> {
  const { patch, draft, material_selection, image_system_version, plan_revision, draft_revision } = body;
  return { patch, draft, material_selection, image_system_version, plan_revision, draft_revision };
}

/**
 * Brings the images in line with the product. Returns whether that has changed them. A locked product keeps its own. The seller
 * may have changed the product in the listing builder since its images were handed over: then a new version of them begins.
 */
async function followProduct({ job, draft, persist }: Work): Promise<boolean> {
  const { preparation, state } = job;
  const images = preparation.operation_plan?.image_draft;
  if (!images || !EDITABLE_JOB_STATES.includes(state)) return false;
  const before = shownContent(preparation);
  if (isFinished(images)) reopenImages(job, draft);
  else planImages(job, draft, { operation: 'get' });
  if (shownContent(preparation) === before) return false;

  countFollowing(preparation);
  await persist();
  return true;
}
