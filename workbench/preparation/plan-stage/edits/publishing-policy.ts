import { isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ExecutionPolicy } from '../../../../contract/products/plan.ts';
import { refuse } from '../../../../platform/refusal.ts';
import type { ActionStep } from '../../work.ts';
import { shownPlan, storeRevision } from '../revise.ts';

const LONGEST_POLICY = 5000;

/** Saves what happens after the plan's adoption. Whether it can be done is found out by the check of the whole plan. */
export const savePolicy: ActionStep<'plan_policy_save'> = (work, services) => {
  const { proposed } = shownPlan(work);
  const { execution_policy } = work.body;
  const policy = usablePolicy(execution_policy);
  const provenance = { source: 'product_plan.policy_save', generated_by: 'operator' };
  return storeRevision(work, services, { proposed: { ...proposed, execution_policy: policy } }, provenance);
};

/** What a client wants to happen after a plan's adoption. */
export function usablePolicy(policy: unknown): ExecutionPolicy {
  if (!isRecord(policy) || JSON.stringify(policy).length > LONGEST_POLICY) throw refuse('图片与执行策略无效');
  const { ai_image_generation, image_profile_id } = policy;
  if (ai_image_generation === true && !isFilled(image_profile_id)) throw refuse('请先选择本次方案图片渠道');
  return policy;
}
