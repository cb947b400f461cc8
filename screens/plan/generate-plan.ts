import { productInstructionScope } from './instruction-scope.ts';
import type { OpenProduct, PlannedJob } from './open-product/index.ts';
import { shownPlan } from './plan-editor/shown-plan.ts';

/** What the seller wants of a plan when they don't say anything else. */
export const PLAN_INSTRUCTION = '根据已确认商品事实生成本款可上架商品方案';

/** Where the page shows how the last step has ended that brings a plan nearer to the stores. */
export const PLAN_PLACE = 'plan';

export const GENERATE = '生成商品方案';

/** The images of a product can be planned before anything else is. */
export function hasPlan({ preparation }: PlannedJob): boolean {
  const { adopted, proposed } = preparation.operation_plan ?? {};
  return Boolean(adopted ?? proposed);
}

/** Has a plan proposed, or the part of it anew that the seller's wish is about. */
export function generatePlan(product: OpenProduct, wish = '') {
  const { job } = product.state();
  return product.act(
    'sop.preparation_plan_generate',
    {
      content: wish.trim() ? wish : PLAN_INSTRUCTION,
      scope: job && shownPlan(job).plan ? productInstructionScope(wish) : 'full',
      unified_image_system: true,
      // The texts of the first plan fill the draft.
      ...(job && !hasPlan(job) && { product_plan_mode: true, image_content_version: 2 }),
    },
    { place: PLAN_PLACE, work: '正在生成商品方案', saves: ['instruction'] },
  );
}
