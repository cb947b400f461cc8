/*
 * Works out, when a product is read, what a client is shown of its plan. planView lays the images
 * being edited over the stored plan, and derives the handoff status and the readiness from that
 * one combined plan, so that they agree. The readiness joins three results: the plan's own, the
 * platform's and that of the images. The results go into new objects, and the stored record isn't
 * reassigned.
 */
import type { SourceImage } from '../../../contract/images/source-images.ts';
import type { ProductPlanRecord } from '../../../contract/products/plan.ts';
import type { ExecutionReadyPlan, ReadinessResult } from '../../../contract/products/plan-readiness.ts';
import type { ImageLayers, PreparationRecord } from '../../../contract/products/preparation.ts';
import { currentPlan, isAdopted, type PlannedProduct } from '../../../images/plans/planned-product.ts';
import { usablePhotos } from '../../../images/plans/sop-image-workbench/index.ts';
import {
  copyInfo,
  imageReadiness,
  listingHandoffStatus,
  p2Readiness,
  productPlanCompletion,
  readExecutionReadyPlan,
} from '../../plan/sop-product-plan/index.ts';
import { plannedProduct, withImageDraft } from '../planned-images.ts';
import type { Preparation, ProductDraft, ProductJob } from '../record.ts';

type PlanParts = Pick<PreparationRecord, 'listing_handoff' | 'execution_ready_plan' | 'operation_plan'>;
/**
 * The first two parts are there even without a plan; the others come only with one.
 */
type ShownPlan = Required<Pick<PreparationRecord, 'copy_info' | 'product_plan_completion'>> & PlanParts;

/** What a client learns about a product's plan and texts, beside what is stored of them. */
export function planView(job: ProductJob, draft: ProductDraft, layers: ImageLayers): ShownPlan {
  const plan = shownRecord(job.preparation);
  const { form } = draft;
  const copy_info = copyInfo(job.preparation, form);
  // The completion is judged with the texts just worked out, not with a stored copy_info.
  const product_plan_completion = productPlanCompletion({ ...job.preparation, copy_info }, form, layers);
  if (!plan) return { copy_info, product_plan_completion };
  // A copy, so that the combined plan doesn't replace the stored one in the job.
  const preparation: Preparation = { ...job.preparation, operation_plan: plan };
  const product = plannedProduct({ ...job, preparation }, draft);
  const shown: Required<PlanParts> = {
    listing_handoff: listingHandoffStatus(product, job.builder_id, product_plan_completion),
    execution_ready_plan: checkedPlan(product, plan),
    operation_plan: {
      ...plan,
      ...(plan.rule_hits && ({ prohibited_term_hits: plan.rule_hits } satisfies ProductPlanRecord)),
    },
  };
  return { copy_info, product_plan_completion, ...shown };
}

/** A plan under review is adopted with the images on which the seller works. */
function shownRecord({ operation_plan: plan }: Preparation): ProductPlanRecord | undefined {
  // Without proposed images there is nothing to lay the draft over, and an adopted plan stays as
  // it was adopted.
  if (!plan?.proposed?.images || isAdopted(plan)) return plan;
  return { ...plan, proposed: withImageDraft(plan.proposed, plan.image_draft) };
}

/** The plan's version with all that stands in its way now. */
function checkedPlan(product: PlannedProduct, plan: ProductPlanRecord): ExecutionReadyPlan {
  const { id, preparation, form } = product;
  // The plan's own readiness is taken out of the version, because the joined one takes its place
  // below.
  const { readiness, ...version } = readExecutionReadyPlan(plan, id);
  const isPlanOnly = plan.product_plan_only || plan.adopted_version?.product_plan_only === true;
  const { execution_readiness, category_rules: categoryRules } = preparation;
  // Adoption settles the platform's part, unless the plan is for the product only. Otherwise a
  // stored result comes first, and p2Readiness runs only when there is none.
  const platform: ReadinessResult =
    version.state === 'adopted' && !isPlanOnly
      ? { ...readiness, execution_ready: true, blocking_items: [], warnings: [] }
      : (execution_readiness ?? p2Readiness({ form, categoryRules }));
  const shown = currentPlan(product);
  // An empty list in the plan still counts as its sources; only a missing one falls back to the
  // selected photos.
  const sources = shown.source_images ?? selectedPhotos(product, plan);
  const images = imageReadiness(shown, { preparation, form, sources });
  const results = [readiness, platform, images];
  // One failing result is enough to withhold readiness. With 1, 0 and 2 blocking items, the client
  // sees 3. A product-only plan is never ready for execution, even when nothing blocks it.
  return {
    ...version,
    readiness: {
      execution_ready: !isPlanOnly && results.every(({ execution_ready }) => execution_ready),
      blocking_items: results.flatMap(({ blocking_items }) => blocking_items),
      warnings: [...platform.warnings, ...images.warnings],
      rule_evidence: { ...platform.rule_evidence, images: images.rule_evidence },
    },
  };
}

/** The photos as the planned images use them. */
function selectedPhotos(product: PlannedProduct, { image_draft: draft }: ProductPlanRecord): SourceImage[] {
  // The draft narrows the photos only once it has an image plan id; until then all sources of the
  // product are used.
  return draft?.image_plan_id ? usablePhotos(product, draft) : product.sources;
}
