import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../../contract/image-suite.ts';
import type { ProductPlan } from '../../../../contract/product-plan.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { refresh } from '../../../plan/p6-product-plan-dependencies.ts';
import { withCurrentSkus } from '../../../plan/planning.ts';
import { same } from '../../digests.ts';
import { openImages, plannedProduct, withImageDraft } from '../../planned-images.ts';
import type { Work } from '../../work.ts';
import { previousPlan } from '../generate/parts.ts';
import { revisePlan, type ShownRecord } from '../revise.ts';

/**
 * What the seller has decided since a plan was adopted, other images or another policy, makes it a new plan. Then it is
 * adopted like one. Images that were ordered alone stay as long as they show the product, and so does a version that only
 * takes over photos.
 */
export function reviewedAgain({ job, draft, body }: Work, record: ShownRecord): ShownRecord | undefined {
  const canChange = isAdopted(record) && draft.state === 'editing';
  if (!canChange || body.refreeze_source_images === true) return undefined;
  const product = plannedProduct(job, draft);
  refresh(product);
  const plan = previousPlan(job.preparation) ?? {};
  const isOutdated = plan.images?.some(({ needs_refresh }) => needs_refresh);
  if (record.adopted_version?.freeze_mode === 'image_only' && !isOutdated) return undefined;

  const images = openImages(product);
  const proposed = withImageDraft(plan, images);
  // The seller has only begun with an empty one.
  const hasNewImages =
    images?.image_plan_id &&
    images.images.length > 0 &&
    (isOutdated || !same(shownImages(proposed), shownImages(plan)));
  if (!hasNewImages && !hasNewPolicy(plan, body)) return undefined;
  revisePlan(
    job,
    { state: '待审核方案', proposed: withCurrentSkus(proposed, product) },
    { source: 'product_plan.adopt', generated_by: 'operator' },
  );
  return job.preparation.operation_plan as ShownRecord;
}

function hasNewPolicy({ execution_policy }: ProductPlan, body: Payload): boolean {
  return body.execution_policy !== undefined && !same(body.execution_policy, execution_policy ?? null);
}

/** What an image depends on is noted only when it is adopted. */
function shownImages({ images = [] }: ProductPlan): Partial<ImageSlot>[] {
  return images.map(
    ({ dependency_refs: _refs, dependency_digest: _digest, needs_refresh: _mark, ...image }) => image,
  );
}
