import type { Payload } from '../../../../contract/commands/index.ts';
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import type { SourceImage } from '../../../../contract/images/source-images.ts';
import type { RuleHit } from '../../../../contract/products/forbidden-words.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../../contract/products/plan.ts';
import {
  adoptedTexts,
  currentPlan,
  isAdopted,
  type PlannedProduct,
} from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { withCurrentSkus } from '../../../plan/current-skus.ts';
import { refresh } from '../../../plan/p6-product-plan-dependencies.ts';
import { ruleHits } from '../../../plan/sop-product-plan/index.ts';
import { titleDecision } from '../../adopted-texts.ts';
import { freezeImages } from '../../files/photos-for-images.ts';
import { plannedSources } from '../../outdated-results.ts';
import { openImages, plannedProduct, withImageDraft } from '../../planned-images.ts';
import type { Services, Work } from '../../work.ts';
import { usablePolicy } from '../edits/publishing-policy.ts';
import { draftToFill } from '../fill-draft.ts';
import type { ShownRecord } from '../revise.ts';

/** An adoption on its way. */
export interface Adoption {
  work: Work;
  services: Services;
  record: ShownRecord;
  /** The product that the plan is adopted for. Its photos are those that images are made from. */
  product: PlannedProduct;
  /** The plan as it will be adopted. */
  plan: ProductPlan;
  /** The forbidden words in it. */
  hits: RuleHit[];
}

/** What decides on the kind of an adoption. */
export interface Request {
  image_only: boolean;
  /** The seller doesn't need stores for this. */
  plan_only: boolean;
  listing_draft: boolean;
  /** The plan says what happens with the finished listing. */
  has_policy: boolean;
  is_adopted: boolean;
  /** Nothing but the plan's images was adopted. */
  has_images_only: boolean;
  /** The seller goes on later. */
  is_put_off: boolean;
}

/** The plan that the seller adopts. Fails when the seller has seen another one. */
export function shownRecord({ job, body }: Work): ShownRecord {
  const { operation_plan: record, product_reference, reference_strategy } = job.preparation;
  const followsStrategy =
    !product_reference || (record?.reference_strategy ?? 'optimized') === (reference_strategy ?? 'optimized');
  if (record && (!followsStrategy || record.state === '对标模式已更改，待重新生成'))
    throw refuse('对标模式已变化，请按当前选择重新生成');
  if (!record?.proposed || body.plan_revision !== record.revision) throw refuse('经营方案已变化，请重新读取');
  return record as ShownRecord;
}

export function readRequest({ body }: Work, record: ShownRecord, image_only: boolean): Request {
  const is_adopted = isAdopted(record);
  const plan_only = body.product_plan_only === true;
  return {
    image_only,
    plan_only,
    listing_draft: body.listing_draft === true,
    has_policy: Object.hasOwn(body, 'execution_policy') || Boolean(record.proposed.execution_policy),
    is_adopted,
    has_images_only: is_adopted && record.adopted_version?.freeze_mode === 'image_only',
    is_put_off: plan_only || body.defer_production === true,
  };
}

/** With `fills_draft`, the plan has its texts and SKUs as the listing gets them. */
export function openAdoption(
  work: Work,
  services: Services,
  record: ShownRecord,
  fills_draft: boolean,
): Adoption {
  const { job, body } = work;
  const keepsPhotos = isAdopted(record) && body.refreeze_source_images !== true;
  const sources = keepsPhotos ? plannedSources(job.preparation) : photosToAdopt(work, services);
  const product: PlannedProduct = { ...plannedProduct(job, draftToFill(work)), sources };
  // The images on which the seller works are marked, too, before the plan takes them over.
  refresh(product);
  const shown = currentPlan(product);
  const images = fills_draft && !isAdopted(record) ? openImages(product) : undefined;
  const plan = withPolicy(fills_draft ? listingPlan(shown, record, product, images) : shown, body);
  const hits = ruleHits(plan, record.rule_words, { image_only: !fills_draft });
  return { work, services, record, product, plan, hits };
}

/** The photos as the images use them that are adopted: a new SKU may have got one since the images were stored. */
function photosToAdopt({ job, draft }: Work, { root }: Services): SourceImage[] {
  const { id, preparation } = job;
  const image_draft = openImages(plannedProduct(job, draft));
  if (!image_draft) return freezeImages(root, job);
  const operation_plan: ProductPlanRecord = { ...preparation.operation_plan, image_draft };
  return freezeImages(root, { id, preparation: { ...preparation, operation_plan } });
}

function listingPlan(
  shown: ProductPlan,
  record: ShownRecord,
  product: PlannedProduct,
  images: ImageDraft | undefined,
): ProductPlan {
  const texts = { ...shown, ...adoptedTexts(product.preparation) };
  // Images that were ordered already show these selling points.
  const whole: ProductPlan = isAdopted(record)
    ? { ...texts, selling_points: shown.selling_points }
    : withImageDraft(texts, images);
  const title_decision = titleDecision(whole.title ?? '', whole.title_decision);
  return withCurrentSkus({ ...whole, title_decision }, product);
}

/** The request can say what happens after the adoption. Only a plan without its stores can do without that. */
export function withPolicy(plan: ProductPlan, body: Payload): ProductPlan {
  const { execution_policy, product_plan_only } = body;
  if (execution_policy === undefined) return plan;
  if (execution_policy !== null) return { ...plan, execution_policy: usablePolicy(execution_policy) };
  return product_plan_only === true ? { ...plan, execution_policy: null } : plan;
}
