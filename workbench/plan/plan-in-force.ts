import type { ProductPlan, ProductPlanRecord } from '../../contract/preparation.ts';

/** The plan that a product follows now: the one that the seller has adopted, until another one is proposed. */
export function planInForce(record?: ProductPlanRecord): ProductPlan | undefined {
  return record?.state === '已采用方案' ? record.adopted : (record?.proposed ?? record?.adopted);
}
