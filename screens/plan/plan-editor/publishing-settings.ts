import type { ExecutionPolicy } from '../../../contract/products/plan.ts';
import { same } from '../../kit/merge-changes.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { DEFAULT_POLICY } from './publishing-defaults.ts';
import { savedPolicy } from './shown-plan.ts';
import { keep } from './unsaved.ts';

/** Where the page shows how saving the policy has ended. */
export const POLICY_PLACE = 'execution_policy';

/** Keeps what the seller has chosen, and saves it as soon as it is complete. */
export async function choosePolicy(product: OpenProduct, policy: ExecutionPolicy): Promise<void> {
  const { preparation } = product.state().job ?? {};
  keep(product, 'execution_policy', policy, savedPolicy(preparation?.operation_plan ?? {}) ?? DEFAULT_POLICY);
  if (!policyProblem(policy)) await savePolicy(product);
}

/** What the seller still has to choose. */
export function policyProblem({ ai_image_generation: ai, image_profile_id }: ExecutionPolicy): string {
  return ai && !image_profile_id ? '请选择图片渠道' : '';
}

export async function savePolicy(product: OpenProduct): Promise<void> {
  const { execution_policy, rule_hits } = product.state().unsaved;
  if (!execution_policy) return;
  const before = product.state().job?.preparation.operation_plan?.revision;
  const view = await product.act(
    'sop.preparation_plan_policy_save',
    { execution_policy },
    {
      place: POLICY_PLACE,
      saves: ['execution_policy'],
      isStored: ({ preparation }) => same(savedPolicy(preparation.operation_plan ?? {}), execution_policy),
    },
  );
  // The texts are still the same, and so are the words that the seller has confirmed in them.
  const plan_revision = view?.preparation?.operation_plan?.revision;
  if (plan_revision && rule_hits?.plan_revision === before)
    product.keepInput({ rule_hits: { ids: rule_hits?.ids ?? [], plan_revision } });
}
