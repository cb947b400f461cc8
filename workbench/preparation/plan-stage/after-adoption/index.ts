import type { ProductPlan, ProductPlanRecord } from '../../../../contract/products/plan.ts';
import { keepsImages } from '../../../../contract/products/plan.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { assertCurrent } from '../../../plan/p6-product-plan-dependencies.ts';
import { refusalOf } from '../../../plan/sop-product-plan/index.ts';
import { updateListedPhotos } from '../../photos-in-listing.ts';
import { plannedProduct } from '../../planned-images.ts';
import { viewProduct } from '../../product-view.ts';
import type { ProductDraft, ProductJob } from '../../record.ts';
import { type ActionStep, readDraft } from '../../work.ts';
import { createRecord } from './listing-record.ts';
import { createTasks } from './publish-tasks.ts';
import { isMade, makeModules } from './title-skus-and-images.ts';

/**
 * Orders what is missing for the listing of an adopted plan, and hands the finished listing over. It never goes on by
 * itself: after an interruption, the seller continues.
 */
export const prepareModules: ActionStep<'plan_continue'> = async (work, services) => {
  const { job, draft, persist } = work;
  const { plan } = planToFollow(job, draft);
  try {
    // How the last attempt has ended doesn't count any more.
    delete plan.error;
    delete plan.execution_status;
    // A listing with a product record can't be changed any more.
    if (draft.state === 'editing') {
      // The seller may have added a SKU in the listing builder since.
      await updateListedPhotos(services, job, draft);
      await makeModules(work, services);
    }
    const finished = await readDraft(services, job);
    const hasImages = keepsImages(plan.adopted) || isMade(job, finished, 'images');
    // The last of the results says more: the listing is checked then.
    plan.execution_status ??= hasImages ? '标题、SKU和图片已就绪' : '标题和SKU已就绪，等待图片';
    await persist();
    const { adopted_version: version } = plan;
    // Without stores, or without a version, the seller goes on by hand.
    const goesOn = hasImages && version && !version.product_plan_only;
    if (goesOn && (await createRecord(work, services))) await createTasks(work, services);
  } catch (error) {
    plan.error = messageOf(error);
    plan.execution_status = '保留当前成果，待补齐依赖';
    await persist().catch(() => {});
    throw error;
  }
  return viewProduct(services, job);
};

/** The plan that the product's listing follows. Fails when the seller has to decide something about it first. */
export function planToFollow(
  job: ProductJob,
  draft: ProductDraft,
): { plan: ProductPlanRecord; adopted: ProductPlan } {
  const plan = job.preparation.operation_plan;
  const adopted = plan?.adopted;
  if (!adopted) throw refuse('先采用当前商品方案');
  if (draft.state === 'editing') {
    if (plan.state === '对标模式已更改，待重新生成') throw refuse('对标模式已变化，请按当前选择重新生成');
    if (!isAdopted(plan)) throw refuse('先采用当前商品方案');
    if (plan.image_anchor_reclassification)
      throw refuse('商品照片的用途在采用后有改动，请重新采用方案，再继续');
  }
  const checkImages = () => assertCurrent(plannedProduct(job, draft), adopted);
  if (draft.state === 'editing') checkImages();
  // Nothing more is decided about a listing that can be published already.
  else if (draft.state !== 'ready' && refusalOf(checkImages))
    throw refuse('商品记录创建后，商品资料又有改动，已停止自动上架。请在商品填写页核对商品，再手动继续');
  return { plan, adopted };
}
