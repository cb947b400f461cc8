/*
 * Moves a product from its plan on to a listing or to an image order. Preparing adopts the plan
 * and notes which frozen version the listing belongs to. Going on with an adopted plan only renews
 * that note, once the version that the client names matches the current one. Ordering images
 * checks the adopted plan against its frozen version and its photos, then opens a request. The
 * three actions change the same job and reach persist only after their own checks have passed.
 */
import type { ContentOf } from '../../../contract/commands/on-products.ts';
import { refuse } from '../../../platform/refusal.ts';
import { planHash } from '../../plan/plan-hashes.ts';
import { markConfirmed } from '../confirm-product.ts';
import { openRequest } from '../orders/requests.ts';
import { viewProduct } from '../product-view.ts';
import type { ProductJob } from '../record.ts';
import { type ActionStep, nextStep } from '../work.ts';
import { adoptPlan } from './adopt/index.ts';
import { planToFollow } from './after-adoption/index.ts';
import { BY_ADOPTION } from './after-adoption/modules.ts';

/** Adopts the plan for a listing that the seller completes in the listing builder. */
export const prepareListing: ActionStep<'listing_prepare'> = async (work, services) => {
  const { job, body, persist } = work;
  const choices: Required<Pick<ContentOf<'plan_adopt'>, 'product_plan_only' | 'defer_production'>> = {
    product_plan_only: true,
    defer_production: true,
  };
  // The fixed choices are spread after the body, so a client that sends product_plan_only: false
  // still gets true.
  await adoptPlan({ ...work, body: { ...body, ...choices, listing_draft: true } }, services);
  // The note copies the id of the adopted version, so it has to come after the adoption.
  noteListing(job);
  const view = await viewProduct(services, job);
  const { listing_handoff: handoff } = view.preparation ?? {};
  if (!handoff?.ready) throw refuse(handoff?.reason ?? '方案还不能上架，请到“核对与采用”处理列出的问题');
  await persist();
  return view;
};

/** The seller goes on to the listing of the plan that is adopted already. */
export const saveListing: ActionStep<'listing_save'> = async ({ job, draft, body, persist }, services) => {
  const { listing_handoff: handoff } = (await viewProduct(services, job, draft)).preparation ?? {};
  // A client that still shows an earlier frozen version is refused here, before the note could tie
  // the listing to a plan the seller hasn't looked at.
  if (!handoff?.ready || handoff.frozen_version_id !== body.frozen_version_id)
    throw refuse('任务冻结版本已变化，请重新核对');
  noteListing(job);
  await persist();
  return viewProduct(services, job, draft);
};

/** Orders the images of the adopted plan, and nothing else. */
export const orderImages: ActionStep<'image_prepare'> = async (work, services) => {
  const { job, draft, persist } = work;
  const { plan, adopted } = planToFollow(job, draft);
  const { images = [], source_images = [] } = adopted;
  if (images.length === 0) throw refuse('方案里还没有图片，请先到“商品图片”创建图片规划');
  const { adopted_version: version } = plan;
  // An adopted plan without a version skips this comparison. With one, the plan must still give
  // the hash that was stored when it was frozen.
  if (version && planHash(adopted) !== version.plan_hash)
    throw refuse('图片规划与冻结版本不一致，请重新核对');
  // A reference may name a photo by either id. With one photo of id a and asset_id b, the
  // references a and b pass, and c is refused.
  const known = new Set(source_images.flatMap(({ id, asset_id }) => [id, asset_id]));
  const isMissing = images.some(({ reference_ids }) => reference_ids.some(id => !known.has(id)));
  if (source_images.length === 0 || isMissing)
    throw refuse('图片规划用的商品照片已经不在方案里，请重新采用方案，再开始做图');
  markConfirmed(services, job, draft, BY_ADOPTION);
  const { id } = await nextStep(work, services, openRequest, { module: 'images' });
  await persist();
  return { ...(await viewProduct(services, job, draft)), image_request_id: id };
};

/** The listing belongs to this version of the plan. */
export function noteListing({ id, builder_id, preparation }: ProductJob): void {
  preparation.listing_task_draft = {
    product_plan_id: id,
    frozen_version_id: preparation.operation_plan?.adopted_version?.id ?? '',
    builder_id,
    saved_at: new Date().toISOString(),
  };
}
