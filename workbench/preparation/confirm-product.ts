import { storeOptions } from '../../contract/listings/drafts.ts';
import { isRecord } from '../../contract/payload.ts';
import type { OptionsCheck, ProductOptions } from '../../contract/products/preparation.ts';
import { NOT_UNDERSTOOD } from '../../contract/recognized-messages.ts';
import type { WithFields } from '../../contract/with-fields.ts';
import { imageSnapshots } from '../../images/design/photos/sop-source-images.ts';
import { isAdopted } from '../../images/plans/planned-product.ts';
import { same } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import { formDigest } from '../plan/confirmed-draft.ts';
import { markChanged } from './changes.ts';
import { freezeImages, photosForImages } from './files/photos-for-images.ts';
import { freezePhotos, unchangedPhotos } from './plan-stage/adopt/photos.ts';
import { optionSignature } from './product-basics/lapsed-store-check.ts';
import { viewProduct } from './product-view.ts';
import { readinessIssues } from './readiness.ts';
import type { ProductDraft, ProductJob } from './record.ts';
import type { ActionStep, Services } from './work.ts';

/** The steps of the preparation that begin with a confirmation. */
const CONFIRMED_STEPS: unknown[] = [3, 4];
/** What the seller settles before anything else. */
const BASICS = ['store_id', 'options', 'category', 'qualification'];
const PRICES_AND_STOCKS = /^pricing$|\.(price|stock)$/;

/** Everything that is missing before the product can be published. */
export const listIssues: ActionStep<'review'> = async ({ job, draft }) => ({
  id: job.id,
  issues: readinessIssues(job, draft, true),
});

/** The seller confirms the product as it is now. With `basics_only`, only its store, its category and its certificates. */
export const confirmProduct: ActionStep<'confirm'> = async ({ job, draft, body, persist }, services) => {
  const { preparation } = job;
  const { next_step, options_confirmation, basics_only } = body;
  if (next_step !== undefined && !CONFIRMED_STEPS.includes(next_step)) throw refuse(NOT_UNDERSTOOD, 400);

  const options = options_confirmation !== undefined && confirmedOptions(job, draft, options_confirmation);
  if (options) preparation.options = options;
  if (basics_only === true) requireSettled(job, draft, field => BASICS.includes(field));
  else requireProducible(job, draft);

  if (options) markChanged(job, draft);
  if (next_step !== undefined) preparation.workflow = { ...preparation.workflow, step: Number(next_step) };
  if (basics_only !== true) {
    const plan = preparation.operation_plan;
    // While another plan is under review, the adopted one keeps its photos.
    if (plan?.adopted && isAdopted(plan)) {
      const photos = freezeImages(services.root, job);
      const isMade = preparation.requests[plan.image_request_id ?? '']?.state === 'completed';
      freezePhotos(plan, (isMade && unchangedPhotos(plan.adopted, photos)) || photos);
      delete plan.image_anchor_reclassification;
    }
    markConfirmed(services, job, draft);
    preparation.status = '准备中';
  }
  await persist();
  return viewProduct(services, job, draft);
};

/** Fails unless images, a title and SKUs can be made for the product. Prices and stocks may still be open. */
export function requireProducible(job: ProductJob, draft: ProductDraft): void {
  requireSettled(job, draft, field => !PRICES_AND_STOCKS.test(field));
}

/**
 * Records that the product is confirmed as it is. The next change makes this invalid. When the seller hasn't just said so,
 * `source` tells what counts in place of that.
 */
export function markConfirmed(
  { root }: Pick<Services, 'root'>,
  job: ProductJob,
  draft: ProductDraft,
  source?: string,
): void {
  const { preparation } = job;
  const source_images = photosForImages(root, job);
  preparation.confirmed = {
    revision: preparation.revision,
    builder_digest: formDigest(draft),
    at: new Date().toISOString(),
    source,
    source_images,
    ...imageSnapshots(source_images),
  };
}

function requireSettled(job: ProductJob, draft: ProductDraft, counts: (field: string) => boolean): void {
  const open = readinessIssues(job, draft).filter(({ field }) => counts(field));
  if (open.length > 0) throw refuse(open.map(({ message }) => message).join('；'));
}

type ConfirmedOptions = OptionsCheck &
  WithFields<ProductOptions, 'selection' | 'preparation_revision' | 'builder_revision'>;

/** The seller answers for store, category and specifications. Undefined when they are verified already. */
function confirmedOptions(
  { preparation }: ProductJob,
  { form, revision }: ProductDraft,
  confirmation: unknown,
): ConfirmedOptions | undefined {
  const { selection } = isRecord(confirmation) ? confirmation : {};
  if (!same({ selection }, { selection: storeOptions(form) }))
    throw refuse('确认内容已变化，请重新打开确认弹窗');
  const { store_id, category1, category2, category3, spec1, spec2 } = form;
  if (!store_id || !category1 || !category2 || !category3 || !spec1)
    throw refuse('请先选择店铺、三级类目和规格名称，再确认');

  const { options } = preparation;
  const signature = optionSignature(form);
  if (options.verified && options.signature === signature) return undefined;
  const categories = [category1, category2, category3].join(' / ');
  const specifications = [spec1, spec2].filter(Boolean).join('、');
  return {
    // Recognised photos are recorded here, too.
    ...options,
    verified: true,
    mode: 'operator',
    store_id,
    selection: storeOptions(form),
    signature,
    source: `运营确认 · 店铺 ${store_id} · 类目 ${categories} · 规格 ${specifications}`,
    checked_at: new Date().toISOString(),
    preparation_revision: preparation.revision + 1,
    builder_revision: revision,
    error: '',
  };
}
