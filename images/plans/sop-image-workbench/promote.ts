import type { DraftForm } from '../../../contract/drafts.ts';
import type { ImageDraft, PlannedImages } from '../../../contract/image-plans.ts';
import type { PreparationRecord } from '../../../contract/preparation.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../contract/product-plan.ts';
import { pack } from '../../../platform/packed.ts';
import { numbered } from '../../design/sop-image-content-v2/index.ts';
import { only } from '../fields.ts';
import type { PlannedProduct } from '../planned-product.ts';
import { deliveredContract } from './count-contract.ts';
import { productionHistory } from './production-history.ts';
import { withDetailItems } from './summary.ts';

/** What the product's plan does with its images. It is handed in, because the plan itself reads drafts. */
export interface Planning {
  /** Notes on each image what it depends on. */
  capture(plan: ProductPlan, product: { preparation: PreparationRecord; form: DraftForm }): ProductPlan;
  /** Makes the plan's SKUs anew for its images. What the seller has decided about them stays. */
  withCurrentSkus?(plan: ProductPlan, product: PlannedProduct): ProductPlan;
}

/** Makes a finished draft the images of the product's proposed plan. The draft can't be changed any more. */
export function promote(
  product: PlannedProduct,
  draft: ImageDraft,
  { capture, withCurrentSkus = unchanged => unchanged }: Planning,
): ProductPlanRecord {
  const { preparation, form } = product;
  const { operation_plan: record = {} } = preparation;
  const version_id = `image-draft-${draft.digest.slice(0, 24)}`;
  const plan: ProductPlan = {
    ...withoutImages(record.proposed ?? record.adopted ?? {}),
    ...adoptedCopy(preparation),
    ...plannedImages(draft, version_id),
  };
  const proposed = withDetailItems(capture(withCurrentSkus(plan, product), { preparation, form }));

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
    image_draft: { ...draft, version_id, state: 'promoted', promoted_at: new Date().toISOString() },
    image_draft_archive: productionHistory(preparation),
    operation_archive: pack(before),
  };
}

function adoptedCopy({ copy_skills = {} }: PreparationRecord): Partial<ProductPlan> {
  const { title, description, audiences, selling_points } = copy_skills;
  return only(
    {
      title: title?.adopted?.value,
      description: description?.adopted?.value,
      audiences: audiences?.adopted?.value,
      selling_points: selling_points?.adopted?.value,
    },
    ['title', 'description', 'audiences', 'selling_points'],
  );
}

function plannedImages(draft: ImageDraft, version_id: string): PlannedImages {
  const { images, style_references, revision, source_bindings } = draft;
  const count_contract = deliveredContract(draft);
  return {
    // The seller may have moved and removed some. What is delivered is found by its number.
    images: numbered(images),
    style_references,
    ...(count_contract && { count_contract, ...only(draft, ['design_qa_version']) }),
    ...only(draft, [
      'detail_plan',
      'image_support',
      'image_system_version',
      'visual_dna',
      'director',
      'image_content_version',
    ]),
    image_draft_version_id: version_id,
    image_draft_revision: revision,
    image_draft_sources: source_bindings,
  };
}

/** The rest of a plan. What the new images don't have must not stay from the old ones. */
function withoutImages(plan: ProductPlan): ProductPlan {
  const {
    images: _images,
    count_contract: _contract,
    design_qa_version: _review,
    detail_plan: _details,
    image_support: _support,
    visual_dna: _dna,
    director: _director,
    image_system_version: _system,
    image_content_version: _content,
    style_references: _styles,
    ...rest
  } = plan;
  return { schema_version: 1, audiences: [], selling_points: [], ...rest };
}
