import type { PlanStage } from '../../contract/products/plan.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import type { Product } from './sections/texts/current-text.ts';

/** How far a product's plan is, and what the seller does next. */
export interface PlanSummary {
  basic: PlanStage;
  copy: PlanStage;
  image: PlanStage;
  /** The plan can be adopted. */
  canComplete: boolean;
  /** Enough for a listing that the seller completes by hand. */
  canCreateTask: boolean;
  /** What still has to be done, in the order of the sections. */
  issues: string[];
}

/** The host judges the plan with each read, so the page and the host never disagree. */
export function planCompletion({ preparation }: Pick<Product, 'preparation'>): PlanSummary {
  const summary = preparation.product_plan_completion;
  const { basic = '未开始', copy = '未开始', image = '未开始' } = summary ?? {};
  return {
    basic,
    copy,
    image,
    canComplete: summary?.can_complete ?? false,
    canCreateTask: summary?.can_create_task ?? false,
    issues: (summary?.blocking_items ?? []).map(sellerText),
  };
}
