import type { ContentOf } from '../../../contract/commands/on-products.ts';
import type { ImageDraft } from '../../../contract/image-plans.ts';
import type { ImageSlot } from '../../../contract/image-suite.ts';
import type { ExecutionPolicy, OrderedImageType } from '../../../contract/product-plan.ts';
import { currentPlan } from '../../../images/plans/planned-product.ts';
import { isFinished } from '../../../images/plans/sop-image-workbench/index.ts';
import { capabilityFor } from '../../../images/providers/sop-image-capabilities.ts';
import { refuse } from '../../../platform/refusal.ts';
import { adoptPlan } from '../plan-stage/adopt/index.ts';
import { orderImages } from '../plan-stage/listing-actions.ts';
import { planImages } from '../planned-images.ts';
import { nextStep, type Services, type Step, type Work } from '../work.ts';
import { requestedEdit } from './draft.ts';
import { requireUnchanged } from './versions.ts';

/**
 * Hands the images over: the plan is adopted as far as they go, and they are ordered. Images that were handed over before
 * are only ordered again.
 */
export const startProduction: Step<{ image_request_id: string }> = async (work, services) => {
  const { operation_plan: plan } = work.job.preparation;
  const images = plan?.image_draft;
  if (work.body.image_system_version === 2 && images?.image_system_version !== 2)
    throw refuse('V2图片规划尚未生成，请先生成新的V2图片规划');

  // Nothing is stored before the order stands. Whatever is refused until then, the seller can go on with the draft.
  const unsaved: Work = { ...work, persist: async () => {} };
  if (images && isFinished(images)) {
    if (work.body.profile_id !== plan?.adopted_version?.image_profile?.id)
      throw refuse('这一版图片已选定其他图片渠道，更换渠道前请创建新的图片规划版本');
    requireUnchanged(images, work.body.patch ?? work.body.draft, '本版已冻结，修改前请创建新的图片规划版本');
  } else await adoptImages(unsaved, services);
  const { image_request_id } = await nextStep(unsaved, services, orderImages, {});
  await work.persist();
  return { image_request_id };
};

async function adoptImages(work: Work, services: Services): Promise<void> {
  const { job, draft, body } = work;
  const profile = await services.channels.findUsable(body.profile_id);
  if (!profile) throw refuse('图片渠道不存在或缺少已保存的密钥，请先设置图片渠道');
  capabilityFor(profile.protocol);
  const images = planImages(job, draft, { ...requestedEdit(work), operation: 'apply' });
  const { revision } = job.preparation.operation_plan ?? {};
  const execution_policy: ExecutionPolicy = {
    ...currentPlan(job).execution_policy,
    ai_image_generation: true,
    image_profile_id: profile.id,
    image_types: typesOf(images),
  };
  const choices: Required<
    Pick<ContentOf<'plan_adopt'>, 'product_plan_only' | 'defer_production' | 'execution_policy'>
  > = {
    product_plan_only: true,
    defer_production: true,
    execution_policy,
  };
  const adoptOnlyImages: Step = (adoption, services) => adoptPlan(adoption, services, { image_only: true });
  await nextStep(work, services, adoptOnlyImages, { ...body, plan_revision: revision, ...choices });
}

function typesOf({ images }: ImageDraft): OrderedImageType[] {
  const typeOf = ({ kind, image_type }: ImageSlot) =>
    kind === 'main' && image_type === 'marketing_hero' ? 'marketing_main' : kind;
  return [...new Set(images.map(typeOf))];
}
