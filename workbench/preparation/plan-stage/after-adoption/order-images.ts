/*
 * Checks that the images of an adopted plan can still be made from its photos, confirms the
 * product and opens a request for the images module. Unlike prepareModules, it makes no record and
 * no store tasks.
 */
import { refuse } from '../../../../platform/refusal.ts';
import { planHash } from '../../../plan/plan-hashes.ts';
import { markConfirmed } from '../../confirm-product.ts';
import { openRequest } from '../../orders/open-and-claim.ts';
import { viewProduct } from '../../product-view.ts';
import { type ActionStep, nextStep } from '../../work.ts';
import { planToFollow } from './index.ts';
import { BY_ADOPTION } from './title-skus-and-images.ts';

/** Orders the images of the adopted plan, and nothing else. */
export const orderImages: ActionStep<'image_prepare'> = async (work, services) => {
  const { job, draft, persist } = work;
  const { plan, adopted } = planToFollow(job, draft);
  const { images = [], source_images = [] } = adopted;
  if (images.length === 0) throw refuse('方案里还没有图片，请先到“商品图片”创建图片规划');
  const { adopted_version: version } = plan;
  // A plan that was changed since its adoption no longer gives the hash stored with its version.
  if (version && planHash(adopted) !== version.plan_hash)
    throw refuse('图片规划与冻结版本不一致，请重新核对');
  // An image may refer to a photo by its id or by its asset_id, so both count as known. One
  // unknown reference is enough to refuse the order.
  const known = new Set(source_images.flatMap(({ id, asset_id }) => [id, asset_id]));
  const isMissing = images.some(({ reference_ids }) => reference_ids.some(id => !known.has(id)));
  if (source_images.length === 0 || isMissing)
    throw refuse('图片规划用的商品照片已经不在方案里，请重新采用方案，再开始做图');
  markConfirmed(services, job, draft, BY_ADOPTION);
  const { id } = await nextStep(work, services, openRequest, { module: 'images' });
  await persist();
  return { ...(await viewProduct(services, job, draft)), image_request_id: id };
};
