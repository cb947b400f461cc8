import { fireWindowEvent, type PlanIntake } from '../../kit/window-events.ts';

/** Opens the dialog for a new product, wherever the seller is. */
export function openProductPlanDialog(intake: PlanIntake = {}): void {
  fireWindowEvent('product-plan-intake-open', intake);
}
