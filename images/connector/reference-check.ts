import type { ResultOf } from '../../contract/commands/index.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Connector } from './connector-options.ts';
import { planInputIssues } from './incomplete-plan.ts';
import type { ConnectorPlan } from './plan-fields.ts';
import { findOrder } from './product-order.ts';

/** Tells a local program whether the images of a plan would still fit the product's order. It changes nothing. */
export async function checkReferences(
  plan: ConnectorPlan,
  connector: Connector,
): Promise<ResultOf<'sop.image_reference_check'>> {
  const order = await findOrder(connector, plan);
  if (!order) throw refuse('商品已经没有这次做图的记录');
  const issues = planInputIssues(plan, order.request.input);
  return {
    plan_id: plan.id,
    accepted_plan_unchanged: plan.state === 'accepted',
    prospective: true,
    stored_state: plan.state,
    check_state: issues.length > 0 ? 'needs_review' : 'ready',
    failure_reasons: issues,
  };
}
