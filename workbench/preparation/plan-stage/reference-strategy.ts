import { REFERENCE_STRATEGIES } from '../../../contract/products/plan.ts';
import { refuse } from '../../../platform/refusal.ts';
import { viewProduct } from '../product-view.ts';
import type { ActionStep } from '../work.ts';

/** Chooses how closely the plan follows the reference product. A plan that was made otherwise has to be made anew. */
export const chooseStrategy: ActionStep<'plan_strategy'> = async (
  { job, draft, body, persist },
  services,
) => {
  const { preparation } = job;
  if (!preparation.product_reference) throw refuse('当前商品没有参考来源');
  const strategy = REFERENCE_STRATEGIES.find(known => known === body.reference_strategy);
  if (!strategy) throw refuse('请选择更优方案或1:1对标方案', 400);
  preparation.reference_strategy = strategy;
  const plan = preparation.operation_plan;
  // The seller may come back to the earlier choice. Without its digest, the request for a proposal is a new one then, too.
  if (plan?.proposed && (plan.reference_strategy ?? 'optimized') !== strategy) {
    plan.state = '对标模式已更改，待重新生成';
    plan.request_digest = '';
  }
  await persist();
  return viewProduct(services, job, draft);
};
