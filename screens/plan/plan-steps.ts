import type { JobView } from '../../contract/jobs.ts';
import type { Navigate } from '../kit/navigate.ts';
import { planCompletion } from './completion.ts';
import type { OpenProduct, PlannedJob, UnsavedInput } from './open-product/index.ts';
import { planSections, unsavedTexts } from './plan-sections.ts';

/** What the seller wants of a plan when they don't say anything else. */
export const PLAN_INSTRUCTION = '根据已确认商品事实生成本款可上架商品方案';

/** Where the outcome of a plan's main step is shown. */
export const PLAN_PLACE = 'plan';

/** The step that brings a plan nearer to the stores. */
export interface PlanStep {
  label: string;
  take(product: OpenProduct, navigate: Navigate): Promise<unknown>;
}

/** Proposes the whole plan, or proposes it again. */
export const GENERATE: PlanStep = {
  label: '生成商品方案',
  take: product =>
    product.act(
      'sop.preparation_plan_generate',
      {
        content: PLAN_INSTRUCTION,
        scope: 'full',
        product_plan_mode: true,
        unified_image_system: true,
        image_content_version: 2,
      },
      { place: PLAN_PLACE, work: '正在生成商品方案' },
    ),
};

/** The plan and its images are complete. */
const ADOPT: PlanStep = {
  label: '采用方案，去上架',
  async take(product, navigate) {
    const { adopted, adopted_version, proposed } = product.state().job?.preparation.operation_plan ?? {};
    // Its listing was begun before it had images. It goes on in the same way after a change.
    if (adopted_version?.listing_draft) return createListing(product, navigate, '正在采用方案');
    const policy = adopted?.execution_policy ?? proposed?.execution_policy;
    const view = await product.act(
      'sop.preparation_plan_adopt',
      {
        product_plan_only: true,
        defer_production: true,
        confirmed_rule_hits: [],
        // Nobody has chosen how images are made, and the product has them all.
        ...(!adopted && !policy && { execution_policy: { ai_image_generation: false } }),
      },
      { place: PLAN_PLACE, work: '正在采用方案' },
    );
    return view && handOver(view, product, navigate);
  },
};

/** Images are still missing. The seller completes the listing by hand meanwhile. */
const CREATE_LISTING: PlanStep = {
  label: '新建上架任务',
  take: (product, navigate) => createListing(product, navigate, '正在新建上架任务'),
};

async function createListing(product: OpenProduct, navigate: Navigate, work: string): Promise<void> {
  const view = await product.act('sop.preparation_listing_prepare', {}, { place: PLAN_PLACE, work });
  if (view) await handOver(view, product, navigate);
}

/** The whole plan was adopted with its stores. It goes on by itself from here. */
const CONTINUE: PlanStep = {
  label: '继续上架',
  take: product =>
    product.act('sop.preparation_plan_continue', {}, { place: PLAN_PLACE, work: '正在继续上架' }),
};

/** Something is missing that the seller has to settle first. */
const SETTLE: PlanStep = {
  label: '处理问题',
  async take(product, navigate) {
    const { job, unsaved } = product.state();
    const open = job && planSections(job, unsaved).find(({ step }) => step);
    if (open) await navigate(open.page);
  },
};

/** The plan would be adopted without what the seller has typed. */
export const SAVE_TEXTS: PlanStep = {
  label: '去保存文案',
  take: (_, navigate) => navigate('plan-copy'),
};

/** The images of a product can be planned before anything else is. */
export function hasPlan({ preparation }: PlannedJob): boolean {
  const { adopted, proposed } = preparation.operation_plan ?? {};
  return Boolean(adopted ?? proposed);
}

export function planStep(job: PlannedJob, unsaved: UnsavedInput): PlanStep {
  if (!hasPlan(job)) return GENERATE;
  const version = job.preparation.operation_plan?.adopted_version;
  const { canComplete, canCreateTask } = planCompletion(job);
  if (version && !version.product_plan_only) return CONTINUE;
  if (!canComplete && !canCreateTask) return SETTLE;
  if (unsavedTexts(unsaved)) return SAVE_TEXTS;
  return canComplete ? ADOPT : CREATE_LISTING;
}

/** Opens the listing of the plan that was just adopted. */
export async function handOver(
  { id, preparation }: JobView,
  product: OpenProduct,
  navigate: Navigate,
): Promise<void> {
  const { operation_plan: plan, listing_handoff: handoff } = preparation ?? {};
  const frozen_version_id = plan?.adopted_version?.id;
  if (!frozen_version_id || !handoff?.ready) {
    const text = handoff?.reason ?? '任务资料已变化，请重新核对';
    product.tell(PLAN_PLACE, { kind: 'error', text });
    return;
  }
  await navigate('builder', { product_plan_id: id, frozen_version_id, target_platform: '拼多多' });
}
