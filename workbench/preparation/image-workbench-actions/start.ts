import type { ContentOf } from '../../../contract/commands/on-products.ts';
import { type ImageProfile, isSameChannel } from '../../../contract/images/channels.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { asList } from '../../../contract/payload.ts';
import type { RuleHit } from '../../../contract/products/forbidden-words.ts';
import {
  type ExecutionPolicy,
  keepsImages,
  type OrderedImageType,
  type ProductPlanRecord,
} from '../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { adoptedTexts, currentPlan, isAdopted } from '../../../images/plans/planned-product.ts';
import { isFinished } from '../../../images/plans/sop-image-workbench/index.ts';
import { capabilityFor } from '../../../images/providers/sop-image-capabilities.ts';
import { copyRecord } from '../../../platform/copy-record.ts';
import { refuse } from '../../../platform/refusal.ts';
import { refresh } from '../../plan/p6-product-plan-dependencies.ts';
import { blockingRuleHits, ruleHits } from '../../plan/sop-product-plan/index.ts';
import { requireCategory } from '../orders/order-obstacles.ts';
import { hasNewImages } from '../plan-stage/adopt/changed-since-adoption.ts';
import { adoptedProfile, channelFor } from '../plan-stage/adopt/image-channel.ts';
import { adoptPlan } from '../plan-stage/adopt/index.ts';
import { orderImages } from '../plan-stage/after-adoption/order-images.ts';
import { noteListing } from '../plan-stage/go-on-to-listing.ts';
import { openImages, planImages, plannedProduct, withImageDraft } from '../planned-images.ts';
import { nextStep, type Services, type Step, type Work } from '../work.ts';
import { requestedEdit } from './edit-images.ts';
import { requireUnchanged } from './versions.ts';

type Adoption = Pick<
  ContentOf<'plan_adopt'>,
  'product_plan_only' | 'defer_production' | 'execution_policy' | 'confirmed_rule_hits'
>;

const FROZEN = '本版已冻结，修改前请创建新的图片规划版本';

/**
 * Has the planned images made. A plan that was adopted as a whole stays so. Otherwise it is adopted as far as its images go,
 * so that these can be made before the listing's texts are settled.
 */
export const startProduction: Step<{ image_request_id: string }> = async (work, services) => {
  const { operation_plan: plan } = work.job.preparation;
  const images = plan?.image_draft;
  if (work.body.image_system_version === 2 && images?.image_system_version !== 2)
    throw refuse('V2图片规划尚未生成，请先生成新的V2图片规划');
  if (plan && isWhole(plan)) {
    await keepWhole(work, services, plan);
    const { image_request_id } = await nextStep(work, services, orderImages, {});
    return { image_request_id };
  }

  // Nothing is stored before the order stands. Whatever is refused until then, the seller can go on with the draft.
  const unsaved: Work = { ...work, persist: async () => {} };
  if (images && isFinished(images)) {
    if (work.body.profile_id !== plan?.adopted_version?.image_profile?.id)
      throw refuse('这些图片已经选定图片渠道。要换渠道，请先点“创建新的图片规划版本”');
    requireUnchanged(images, work.body.patch ?? work.body.draft, FROZEN);
  } else await adoptImages(unsaved, services);
  const { image_request_id } = await nextStep(unsaved, services, orderImages, {});
  await work.persist();
  return { image_request_id };
};

/** Whether the seller has adopted more than the images of the plan that the product follows. */
function isWhole(plan: ProductPlanRecord): boolean {
  return isAdopted(plan) && plan.adopted_version?.freeze_mode !== 'image_only';
}

/** The words that the seller has to confirm before the images can be started as they are now. */
export function wordsToConfirm(preparation: PreparationRecord): RuleHit[] {
  const { operation_plan: plan } = preparation;
  if (!plan) return [];
  const texts = { ...currentPlan({ preparation }), ...adoptedTexts(preparation) };
  const shown = withImageDraft(texts, plan.image_draft);
  const confirmed = new Set(plan.adopted_rule_hits?.map(({ id }) => id));
  const hits = ruleHits(shown, plan.rule_words, { image_only: !isWhole(plan) });
  return blockingRuleHits(hits).filter(({ id }) => !confirmed.has(id));
}

async function adoptImages(work: Work, services: Services): Promise<void> {
  const { job, draft, body } = work;
  const profile = await chosenProfile(work, services);
  const { images } = planImages(job, draft, { ...requestedEdit(work), operation: 'apply' });
  const plan = job.preparation.operation_plan ?? {};
  const choices: Adoption = {
    product_plan_only: true,
    defer_production: true,
    execution_policy: policyFor(currentPlan(job).execution_policy, profile, images),
    confirmed_rule_hits: confirmedHits(work, plan),
  };
  const adoptOnlyImages: Step = (adoption, services) => adoptPlan(adoption, services, { image_only: true });
  await nextStep(work, services, adoptOnlyImages, { ...body, plan_revision: plan.revision, ...choices });
}

/**
 * When the images are still those of the adopted plan, only their channel is noted. Otherwise they make it a new plan, which is
 * adopted in the same way as before.
 */
async function keepWhole(work: Work, services: Services, plan: ProductPlanRecord): Promise<void> {
  const { job, draft, body } = work;
  const { adopted = {}, adopted_version: version, image_draft } = plan;
  requireCategory(draft);
  const profile = await chosenProfile(work, services);
  if (image_draft && isFinished(image_draft)) requireUnchanged(image_draft, body.patch ?? body.draft, FROZEN);
  else if (image_draft) {
    // The seller goes on with these images. But what is paid for has to pass the same checks.
    const preparation = copyRecord(job.preparation);
    planImages({ ...job, preparation }, draft, { ...requestedEdit(work), operation: 'apply' });
    planImages(job, draft, { ...requestedEdit(work), operation: 'save' });
  }
  const product = plannedProduct(job, draft);
  refresh(product);
  const planned = openImages(product);
  // What was said about the photos since is taken over like any other change, so nobody has to adopt the plan for it first.
  const hasNewPhotos = plan.image_anchor_reclassification === true;
  if (hasNewImages(adopted, planned) || hasNewPhotos || !isMadeBy(profile, plan)) {
    const images = planned?.images.length ? planned.images : adopted.images;
    const choices: Adoption & { listing_draft?: boolean } = {
      product_plan_only: version?.product_plan_only,
      listing_draft: version?.listing_draft,
      defer_production: true,
      execution_policy: policyFor(adopted.execution_policy, profile, images),
      confirmed_rule_hits: confirmedHits(work, plan),
    };
    await nextStep(work, services, adoptPlan, { plan_revision: plan.revision, ...choices });
    if (job.preparation.listing_task_draft) noteListing(job);
  }
  const { adopted_version: current } = job.preparation.operation_plan ?? {};
  if (current) current.image_profile ??= adoptedProfile(profile);
}

async function chosenProfile({ job, body }: Work, services: Services): Promise<ImageProfile> {
  const { image_draft, adopted = {} } = job.preparation.operation_plan ?? {};
  const images = image_draft?.images.length ? image_draft : adopted;
  const profile = await channelFor(images, body.profile_id, services);
  if (!profile) throw refuse('这个图片渠道已经删除，或还没有密钥，请先设置图片渠道');
  capabilityFor(profile.protocol);
  return profile;
}

/** Whether the plan was adopted for images of this channel. As long as none was chosen, any is right. */
function isMadeBy(profile: ImageProfile, { adopted, adopted_version }: ProductPlanRecord): boolean {
  if (keepsImages(adopted)) return false;
  const chosen = adopted_version?.image_profile;
  if (chosen) return isSameChannel(chosen, profile);
  return (adopted?.execution_policy?.image_profile_id ?? profile.id) === profile.id;
}

function policyFor(
  policy: ExecutionPolicy | null | undefined,
  { id }: ImageProfile,
  images: ImageSlot[] = [],
): ExecutionPolicy {
  return {
    ...policy,
    ai_image_generation: true,
    uses_photos: false,
    image_profile_id: id,
    image_types: typesOf(images),
  };
}

/** What the seller has confirmed in a text holds as long as the text stays the same. */
function confirmedHits({ body }: Work, { adopted_rule_hits: hits = [] }: ProductPlanRecord): string[] {
  return [...hits.map(({ id }) => id), ...(asList(body.confirmed_rule_hits) as string[])];
}

function typesOf(images: ImageSlot[]): OrderedImageType[] {
  const typeOf = ({ kind, image_type }: ImageSlot) =>
    kind === 'main' && image_type === 'marketing_hero' ? 'marketing_main' : kind;
  return [...new Set(images.map(typeOf))];
}
