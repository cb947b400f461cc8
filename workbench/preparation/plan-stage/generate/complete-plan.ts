import { isFilled, isRecord, isTooDeep } from '../../../../contract/payload.ts';
import type { PlanScope, ProductPlan, TitleDecision } from '../../../../contract/products/plan.ts';
import type { PlanProposal } from '../../../../contract/products/plan-proposal.ts';
import { only } from '../../../../images/plans/fields.ts';
import { checkPlan } from '../../../../images/plans/sop-image-plan-capacity.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { validate } from '../../../plan/sop-product-plan/index.ts';
import { titleDecision } from '../../adopted-texts.ts';
import { followPhotos, plannedProduct, planWithFirstTexts, withImageDraft } from '../../planned-images.ts';
import type { ProductDraft, ProductJob } from '../../record.ts';
import type { Services, Work } from '../../work.ts';
import { concernsImages, type GenerationRequest, specRules } from './generation-request.ts';
import { withDependencies, withTemplates } from './images-without-model.ts';
import { settleTexts, type Texts } from './keep-sellers-texts.ts';
import { PARTS, previousPlan, withSkuPlan } from './replaced-parts.ts';

/** What a model can decide. Whether a listing is published by itself, for one, is up to the seller. */
const PROPOSED = [
  'schema_version',
  'direction',
  'title',
  'description',
  'audiences',
  'selling_points',
  'sku_copy',
  'images',
  'spec_names',
] as const;

/** The new plan with its texts. The product's record gets those that are adopted with it, and the others to choose from. */
export function planTexts(
  work: Work,
  services: Services,
  request: GenerationRequest,
  { plan: answered }: PlanProposal,
): Texts {
  const { job, draft } = work;
  const { scope } = request;
  if (!isWellFormed(answered, scope)) throw refuse('商品方案的内容不完整，请重新生成方案');
  const proposed = request.is_designed ? answered : only(answered, PROPOSED);
  checkPlan(proposed);
  const previous = previousPlan(job.preparation);
  const part = PARTS[scope](previous ?? {}, proposed, plannedProduct(job, draft), specRules(request, draft));
  const shown = scope === 'full' ? proposed.sku_copy : previous?.sku_copy;
  const texts = settleTexts(work, services, scope, part, shown);
  const title_decision = decideTitle(work, previous, proposed.title, texts.plan);
  return { ...texts, plan: { ...texts.plan, title_decision } };
}

/**
 * The plan with its images and its SKUs, as they are for the draft. Images on which the seller works follow the new texts, and
 * the plan takes them over.
 */
export function completePlan(
  job: ProductJob,
  draft: ProductDraft,
  plan: ProductPlan,
  request: GenerationRequest,
): ProductPlan {
  const { preparation } = job;
  const isFirst = !preparation.operation_plan?.proposed;
  preparation.operation_plan = { ...preparation.operation_plan, state: '待审核方案', proposed: plan };
  if (isFirst) planWithFirstTexts(job, draft);
  else followPhotos(job, draft);
  const editable_image_draft = preparation.operation_plan.image_draft;
  const product = plannedProduct(job, draft);
  const pictured = editable_image_draft
    ? withImageDraft(plan, editable_image_draft)
    : withTemplates(plan, product, request);
  const complete = withSkuPlan(pictured, product, specRules(request, draft));
  // A single text is checked by itself. What is wrong elsewhere since the SKUs have changed, the seller mends step by step.
  const checked = concernsImages(request.scope)
    ? validate(complete, product, { editable_image_draft })
    : structuredClone(complete);
  return withDependencies(checked, product);
}

/** A model may have answered anything. */
function isWellFormed(plan: unknown, scope: PlanScope): boolean {
  if (!isRecord(plan) || isTooDeep(plan)) return false;
  const { images = [] } = plan;
  const isImage = (image: unknown) =>
    isRecord(image) && (scope !== 'full' || [image.sku_ids, image.fact_ids].every(Array.isArray));
  return Array.isArray(images) && images.every(isImage);
}

function decideTitle(
  { job: { preparation }, draft }: Work,
  previous: ProductPlan | undefined,
  suggested: string | undefined,
  { title = '' }: ProductPlan,
): TitleDecision {
  const before = previous?.title_decision;
  const originals = [before?.original_title, previous?.title, draft.form.title, preparation.name];
  return titleDecision(title, {
    original_title: originals.find(isFilled) ?? '',
    ai_suggested_title: suggested ?? before?.ai_suggested_title ?? '',
    source: preparation.copy_skills?.title?.adopted?.source === 'manual' ? 'manual' : 'ai',
  });
}
