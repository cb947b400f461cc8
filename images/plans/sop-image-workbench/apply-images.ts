import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { pack } from '../../../platform/packed.ts';
import { adoptedTexts, type PlannedProduct } from '../planned-product.ts';
import { withDraftImages } from './draft-images.ts';
import { productionHistory } from './production-history.ts';
import { requireEachKind } from './removed-images.ts';

/** What the product's plan does with its images. It is handed in, because the plan itself reads drafts. */
export interface Planning {
  /** Notes on each image what it depends on. */
  capture(plan: ProductPlan, product: { preparation: PreparationRecord; form: DraftForm }): ProductPlan;
  /** Makes the plan's SKUs anew for its images. What the seller has decided about them stays. */
  withCurrentSkus?(plan: ProductPlan, product: PlannedProduct): ProductPlan;
}

type PromotedDraft = WithFields<ImageDraft, 'version_id' | 'state' | 'promoted_at'>;

/** The plan with such a draft, and what it takes the place of. */
type PromotedPlan = WithFields<
  ProductPlanRecord,
  'revision' | 'state' | 'proposed' | 'image_draft' | 'image_draft_archive' | 'operation_archive'
>;

/** Makes a finished draft the images of the product's proposed plan. The draft can't be changed any more. */
export function promote(
  product: PlannedProduct,
  draft: ImageDraft,
  { capture, withCurrentSkus = unchanged => unchanged }: Planning,
): PromotedPlan {
  requireEachKind(draft, product);
  const { preparation, form } = product;
  const { operation_plan: record = {} } = preparation;
  const version_id = `image-draft-${draft.digest.slice(0, 24)}`;
  const handedOver: PromotedDraft = {
    ...draft,
    version_id,
    state: 'promoted',
    promoted_at: new Date().toISOString(),
  };
  // The plan may have texts for SKUs that are newer than the adopted ones.
  const { sku_copy: _skus, ...adopted } = adoptedTexts(preparation);
  const texts = { ...(record.proposed ?? record.adopted), ...adopted };
  const plan = withDraftImages(
    { schema_version: 1, audiences: [], selling_points: [], ...texts },
    handedOver,
  );
  const proposed = capture(withCurrentSkus(plan, product), { preparation, form });

  const {
    image_draft: _draft,
    image_draft_archive: _history,
    operation_archive: _before,
    ...before
  } = record;
  // These belong to the plan before.
  const {
    execution_ready_plan: _ready,
    image_request_id: _request,
    readiness_preview: _preview,
    ...kept
  } = before;
  return {
    ...kept,
    revision: (record.revision ?? 0) + 1,
    state: '待审核方案',
    proposed,
    image_draft: handedOver,
    image_draft_archive: productionHistory(preparation),
    operation_archive: pack(before),
  };
}
