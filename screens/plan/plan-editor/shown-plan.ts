import type { ProductPlan } from '../../../contract/product-plan.ts';
import type { PlannedJob, ProductState } from '../open-product/index.ts';

/** The plan that the seller looks at. */
export interface ShownPlan {
  /** Undefined when there is none, or when it was made for another way to follow the reference product. */
  plan?: ProductPlan;
  /** The listing follows it. Only another plan can change that. */
  isAdopted: boolean;
  isUnderReview: boolean;
}

export function shownPlan({ preparation }: Pick<PlannedJob, 'preparation'>): ShownPlan {
  const { operation_plan: record = {}, product_reference, reference_strategy = 'optimized' } = preparation;
  const isAdopted = record.state === '已采用方案';
  const isWanted = !product_reference || (record.reference_strategy ?? 'optimized') === reference_strategy;
  if (!record.proposed || !isWanted) return { isAdopted, isUnderReview: false };
  // Once it is adopted, only its texts are among the proposals.
  const plan = isAdopted ? { ...record.proposed, ...record.adopted } : record.proposed;
  return { plan, isAdopted, isUnderReview: record.state === '待审核方案' };
}

/** Why the plan can't be changed now. Empty when it can. */
export function whyClosed({ job, work, editable }: ProductState): string {
  if (work) return '正在处理，请稍候';
  if (!editable || !job) return '商品已开始上架，不能再修改';
  const { isAdopted, isUnderReview } = shownPlan(job);
  if (isAdopted) return '方案已采用，不能再修改';
  return isUnderReview ? '' : '请先生成商品方案';
}
