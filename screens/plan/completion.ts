import type { PlanStage } from '../../contract/product-plan.ts';
import type { PlannedJob } from './open-product/index.ts';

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

export function planCompletion({ preparation }: Pick<PlannedJob, 'preparation'>): PlanSummary {
  const summary = preparation.product_plan_completion;
  const { basic = '未开始', copy = '未开始', image = '未开始' } = summary ?? {};
  return {
    ...{ basic, copy, image },
    canComplete: summary?.can_complete ?? false,
    canCreateTask: summary?.can_create_task ?? false,
    issues: summary?.blocking_items ?? [],
  };
}
