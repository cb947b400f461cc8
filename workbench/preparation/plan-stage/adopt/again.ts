import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../../contract/image-suite.ts';
import type { ProductPlan } from '../../../../contract/product-plan.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { isFinished } from '../../../../images/plans/sop-image-workbench/index.ts';
import { withCurrentSkus } from '../../../plan/planning.ts';
import { same } from '../../digests.ts';
import { plannedProduct, withImageDraft } from '../../planned-images.ts';
import type { Work } from '../../work.ts';
import { previousPlan } from '../generate/parts.ts';
import { revisePlan, type ShownRecord } from '../revise.ts';

/**
 * What the seller has decided since a plan was adopted, other images or another policy, makes it a new plan. Then it is
 * adopted like one. Images that were ordered alone stay, and so does a version that only takes over photos.
 */
export function reviewedAgain({ job, draft, body }: Work, record: ShownRecord): ShownRecord | undefined {
  const isSettled =
    !isAdopted(record) ||
    record.adopted_version?.freeze_mode === 'image_only' ||
    body.refreeze_source_images === true;
  const plan = previousPlan(job.preparation);
  if (isSettled || !plan) return undefined;

  const { image_draft } = record;
  const proposed = image_draft && !isFinished(image_draft) ? withImageDraft(plan, image_draft) : plan;
  if (same(shownImages(proposed), shownImages(plan)) && !hasNewPolicy(plan, body)) return undefined;
  revisePlan(
    job,
    { state: '待审核方案', proposed: withCurrentSkus(proposed, plannedProduct(job, draft)) },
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
