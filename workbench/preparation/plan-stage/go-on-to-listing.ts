import type { ContentOf } from '../../../contract/commands/on-products.ts';
import { refuse } from '../../../platform/refusal.ts';
import { viewProduct } from '../product-view.ts';
import type { ProductJob } from '../record.ts';
import type { ActionStep } from '../work.ts';
import { adoptPlan } from './adopt/index.ts';

/** Adopts the plan for a listing that the seller completes in the listing builder. */
export const prepareListing: ActionStep<'listing_prepare'> = async (work, services) => {
  const { job, body, persist } = work;
  const choices: Required<Pick<ContentOf<'plan_adopt'>, 'product_plan_only' | 'defer_production'>> = {
    product_plan_only: true,
    defer_production: true,
  };
  await adoptPlan({ ...work, body: { ...body, ...choices, listing_draft: true } }, services);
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
  if (!handoff?.ready || handoff.frozen_version_id !== body.frozen_version_id)
    throw refuse('任务冻结版本已变化，请重新核对');
  noteListing(job);
  await persist();
  return viewProduct(services, job, draft);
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
