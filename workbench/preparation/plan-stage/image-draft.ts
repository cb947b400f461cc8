import type { ImageDraft } from '../../../contract/image-plans.ts';
import type { ProductPlan } from '../../../contract/product-plan.ts';
import { withDraftImages } from '../../../images/plans/sop-image-workbench/index.ts';

/**
 * The plan with the images on which the seller works, so that what is proposed and adopted is what the seller sees there.
 * Without such images, the plan keeps its own.
 */
export function withImageDraft(plan: ProductPlan, draft: ImageDraft | null | undefined): ProductPlan {
  return draft?.image_plan_id ? withDraftImages(plan, draft) : plan;
}
