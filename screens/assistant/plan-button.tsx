import { ActionButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { SELECTED_PLAN, writeStored } from '../kit/storage.ts';
import type { PlanOutcome } from './send-plan-instruction.ts';

/** Leads to the part of a plan that an outcome speaks of. */
export function PlanButton({ plan, navigate }: Pick<PlanOutcome, 'plan'> & { navigate: Navigate }) {
  if (!plan) return null;
  const { id, page } = plan;
  const open = () => {
    if (id) writeStored(SELECTED_PLAN, id);
    void navigate(page);
  };
  return (
    <ActionButton size="small" onClick={open}>
      打开商品方案
    </ActionButton>
  );
}
