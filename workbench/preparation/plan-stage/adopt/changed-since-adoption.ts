import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../../contract/products/plan.ts';
import { adoptedTexts, isAdopted, type PlannedProduct } from '../../../../images/plans/planned-product.ts';
import { same } from '../../../../platform/digest.ts';
import { matchesSnapshot } from '../../../plan/adopted-draft.ts';
import { withCurrentSkus } from '../../../plan/current-skus.ts';
import { refresh } from '../../../plan/p6-product-plan-dependencies.ts';
import { hasPlannedTexts } from '../../../plan/sop-product-plan/index.ts';
import { openImages, plannedProduct, withImageDraft } from '../../planned-images.ts';
import type { Work } from '../../work.ts';
import { previousPlan } from '../generate/replaced-parts.ts';
import { revisePlan, type ShownRecord } from '../revise.ts';
import { withPolicy } from './plan-to-adopt.ts';

/**
 * What the seller has decided since a plan was adopted makes it a new plan: other images, another policy, or something else
 * in the draft. Then it is adopted like one. Images that were ordered alone stay as long as they show the product, and so
 * does a version that only takes over photos.
 */
export function reviewedAgain(work: Work, record: ShownRecord): ShownRecord | undefined {
  const { job, draft, body } = work;
  const canChange = isAdopted(record) && draft.state === 'editing';
  if (!canChange || body.refreeze_source_images === true) return undefined;
  const product = plannedProduct(job, draft);
  refresh(product);
  const plan = previousPlan(job.preparation) ?? {};
  const isOutdated = plan.images?.some(({ needs_refresh }) => needs_refresh);
  if (record.adopted_version?.freeze_mode === 'image_only' && !isOutdated) return undefined;

  const images = openImages(product);
  const pictured = withImageDraft(plan, images);
  const hasNewListing = !isListed(record, product);
  // Where the seller plans the images, those tell whether they show anything of what was said about the photos since.
  const hasNewPhotos = record.image_anchor_reclassification === true && !images?.images.length;
  if (!hasNewImages(plan, images) && !hasNewListing && !hasNewPhotos && !hasNewPolicy(plan, body))
    return undefined;
  const proposed = withCurrentSkus({ ...pictured, ...adoptedTexts(job.preparation) }, product);
  revisePlan(
    job,
    { state: '待审核方案', proposed },
    { source: 'product_plan.adopt', generated_by: 'operator' },
  );
  return job.preparation.operation_plan as ShownRecord;
}

/** Whether the seller has planned others for the plan, or those of the plan are outdated and could follow the product. */
export function hasNewImages(plan: ProductPlan, images: ImageDraft | undefined): boolean {
  // The seller has only begun with an empty one.
  if (!images?.image_plan_id || images.images.length === 0) return false;
  const isOutdated = plan.images?.some(({ needs_refresh }) => needs_refresh);
  return isOutdated || !same(shownImages(withImageDraft(plan, images)), shownImages(plan));
}

/**
 * Whether the draft is still what was adopted, and the seller has chosen no other texts since. Without stores, only texts
 * count.
 */
function isListed({ adopted = {}, adopted_version: version }: ProductPlanRecord, product: PlannedProduct) {
  const { form, preparation } = product;
  if (version?.freeze_mode === 'image_only') return true;
  const chosen = { ...adopted, ...adoptedTexts(preparation) };
  // What was typed in the draft is chosen at once, but nobody has adopted it.
  const hasTexts =
    [adopted, chosen].every(plan => form.title === plan.title && hasPlannedTexts(product, plan)) &&
    (!chosen.description || form.description === chosen.description);
  return hasTexts && (!version || version.product_plan_only || matchesSnapshot(version, adopted, form));
}

function hasNewPolicy(plan: ProductPlan, body: Payload): boolean {
  const { execution_policy } = withPolicy(plan, body);
  return !same(execution_policy ?? null, plan.execution_policy ?? null);
}

/** What an image depends on is noted only when it is adopted. */
function shownImages({ images = [] }: ProductPlan): Partial<ImageSlot>[] {
  return images.map(
    ({ dependency_refs: _refs, dependency_digest: _digest, needs_refresh: _mark, ...image }) => image,
  );
}
