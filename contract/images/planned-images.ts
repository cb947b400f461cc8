import type { ProductPlan } from '../products/plan.ts';
import type { PreparationRecord } from '../products/preparation.ts';

/** Those on which the seller works follow the product. Without them, it is the plan under review, or the adopted one. */
export function plannedImages({
  preparation,
}: {
  preparation: Pick<PreparationRecord<unknown>, 'operation_plan'>;
}): Pick<ProductPlan, 'images' | 'image_system_version'> {
  const { image_draft, proposed, adopted } = preparation.operation_plan ?? {};
  return [image_draft, proposed, adopted].find(plan => plan?.images?.length) ?? {};
}
