import { acceptedImages } from '../../contract/images/oneclick-adoption.ts';
import type { ImageDraft } from '../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import { hasBegunImages } from '../../contract/products/orders.ts';
import type { ProductPlan } from '../../contract/products/plan.ts';
import { productCode } from '../../contract/skus/codes.ts';
import { freezeSources } from '../../images/design/photos/sop-source-images.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import { type NewPlanRequest, saveAs, saveCurrent } from '../../images/plans/sop-image-plan-library/index.ts';
import {
  type DraftRequest,
  isFinished,
  isOutdated,
  operate,
  ownPhotos,
  reconcileDraft,
  withDraftImages,
} from '../../images/plans/sop-image-workbench/index.ts';
import { copyRecord } from '../../platform/copy-record.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { Refusal } from '../../platform/refusal.ts';
import { planning } from '../plan/current-skus.ts';
import type { Preparation, ProductDraft, ProductJob } from './record.ts';

const LONGEST_NAME = 80;
const NEW_PHOTOS = '-素材更新';

/** The product as its images are planned from it. A plan knows photos by their digests, so it doesn't need their paths. */
export function plannedProduct({ id, preparation }: ProductJob, draft: ProductDraft): PlannedProduct {
  const { attachments, material_template } = preparation;
  const sources = freezeSources(attachments, undefined, material_template?.reference_bindings);
  const { form, revision } = draft;
  return { id, preparation, form, builder_revision: revision, item_code: productCode(draft), sources };
}

/** Changes the images that the seller plans for the product, in their named version as well. */
export function planImages(job: ProductJob, draft: ProductDraft, request: DraftRequest): ImageDraft {
  const product = plannedProduct(job, draft);
  const before = job.preparation.operation_plan?.image_draft;
  const planned = operate(product, request, planning);
  // Images that are handed over become those of the plan under review.
  job.preparation.operation_plan = planned.operation_plan;
  const { image_draft } = saveCurrent(product, planned.draft);
  const isNew = ['create', 'generate'].includes(request.operation) && !before?.images.some(isMain);
  return (isNew && leaveOutMainImages(job, draft)) || image_draft;
}

/**
 * As long as the listing has main images that were made with one click, nobody needs planned ones. The seller can bring these
 * back. Only designed images don't need each other.
 */
function leaveOutMainImages(job: ProductJob, draft: ProductDraft): ImageDraft | undefined {
  const { image_draft: planned } = job.preparation.operation_plan ?? {};
  if (planned?.image_system_version !== 2 || !planned.images.some(isMain)) return undefined;
  if (acceptedImages(job.preparation, draft).length === 0) return undefined;
  // Images that were handed over never change. Nobody has begun these, so the next order is for their new version.
  const image_draft = isFinished(planned) ? planImages(job, draft, { operation: 'create' }) : planned;
  const removed = image_draft.images.filter(isMain);
  const images = image_draft.images.filter(image => !isMain(image));
  const patch = { images, deleted_images: [...image_draft.deleted_images, ...removed] };
  return planImages(job, draft, { operation: 'save', patch });
}

/**
 * The same as soon as the listing has got such images. Main images that somebody makes or has made stay in their plan: another
 * one would have to be adopted.
 */
export function followAcceptedImages(job: ProductJob, draft: ProductDraft): void {
  const { preparation } = job;
  if (hasBegunImages(preparation)) return;
  unlessRefused(() => {
    if (leaveOutMainImages(job, draft)) countFollowing(preparation);
  });
}

/** Images have followed the product. What the seller has confirmed about it still holds. */
export function countFollowing(preparation: Preparation): void {
  const { confirmed, revision } = preparation;
  if (confirmed?.revision === revision) confirmed.revision += 1;
  preparation.revision += 1;
}

function isMain({ kind }: ImageSlot): boolean {
  return kind === 'main';
}

/**
 * Plans the images that the seller wants from the start. That isn't possible without a photo of the product, so they begin
 * as soon as there is one.
 */
export function beginImages(job: ProductJob, draft: ProductDraft): void {
  const { image_plan_start, image_system_version, operation_plan } = job.preparation;
  const { images = [], deleted_images = [], material_selection } = operation_plan?.image_draft ?? {};
  if (image_plan_start !== 'system_default' || images.length + deleted_images.length > 0) return;
  if (material_selection?.primary_asset_id)
    unlessRefused(() => {
      planImages(job, draft, { operation: 'generate', image_system_version });
    });
}

/**
 * Images are planned before the product has its first texts. With these, all of them are planned anew, so that the best reasons
 * to buy come first. Those on which the seller has worked already only follow the texts.
 */
export function planWithFirstTexts(job: ProductJob, draft: ProductDraft): void {
  const images = job.preparation.operation_plan?.image_draft;
  if (!images || isFinished(images) || isTouched(images)) followPhotos(job, draft);
  else
    unlessRefused(() => {
      planImages(job, draft, { operation: 'generate' });
    });
}

function isTouched({ images, deleted_images, image_system_version }: ImageDraft): boolean {
  if (image_system_version !== 2 || images.length === 0 || deleted_images.length > 0) return true;
  const isMoved = ({ id, kind, order }: ImageSlot) =>
    kind !== 'sku' && !id.startsWith(`v2-${kind}-${order}-`);
  return images.some(
    image => image.manual || image.manual_theme || ownPhotos(image).length > 0 || isMoved(image),
  );
}

/** The images on which the seller works, as they are for the product now. Those that were handed over stay. */
export function openImages(product: PlannedProduct): ImageDraft | undefined {
  const { image_draft } = product.preparation.operation_plan ?? {};
  return image_draft && !isFinished(image_draft) ? reconcileDraft(product, image_draft) : undefined;
}

/** Images that were handed over never change. When the product does, the seller goes on with a new version of them. */
export function reopenImages(job: ProductJob, draft: ProductDraft): void {
  const images = job.preparation.operation_plan?.image_draft;
  if (!images || !isFinished(images)) return;
  unlessRefused(() => {
    const product = plannedProduct(job, draft);
    // The change may concern none of them.
    if (isOutdated(product, images))
      saveCurrent(product, operate(product, { operation: 'create' }, planning).draft);
  });
}

/** Lets the images follow what the seller says about the photos. */
export function followPhotos(job: ProductJob, draft: ProductDraft): void {
  const images = job.preparation.operation_plan?.image_draft;
  if (!images) return;
  if (isFinished(images)) reopenImages(job, draft);
  else
    unlessRefused(() => {
      planImages(job, draft, { operation: 'save' });
      beginImages(job, draft);
    });
}

/**
 * The plan with the images on which the seller works, so that what is proposed and adopted is what the seller sees there.
 * Without such images, the plan keeps its own.
 */
export function withImageDraft(plan: ProductPlan, draft: ImageDraft | null | undefined): ProductPlan {
  return draft?.image_plan_id ? withDraftImages(plan, draft) : plan;
}

/** Starts a new version of images that were handed over. The same `photos` lead to the same version again. */
export function startNextVersion(
  job: ProductJob,
  draft: ProductDraft,
  images: ImageDraft,
  photos: unknown,
): void {
  const product = plannedProduct(job, draft);
  const { plan_name = '图片规划', version_id, image_plan_id = '' } = images;
  const version = (version_id ?? image_plan_id).replace(/[^\w-]/g, '').slice(0, 36);
  const request: NewPlanRequest = {
    plan_name: plan_name.slice(0, LONGEST_NAME - NEW_PHOTOS.length) + NEW_PHOTOS,
    description: '图示数量或单位变化后自动建立可编辑规划',
    operation_id: `source-reclassify-${version}-${canonicalDigest(photos).slice(0, 24)}`,
  };
  unlessRefused(() => {
    const preparation = copyRecord(job.preparation);
    saveAs({ ...product, preparation }, images, request, planning);
    job.preparation = preparation;
  });
}

/**
 * Nobody is kept from starting or changing a product because its images can't be planned from it yet. They stay as they are,
 * and the seller learns the reason as soon as they go on with them.
 */
function unlessRefused(plan: () => void): void {
  try {
    plan();
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
  }
}
