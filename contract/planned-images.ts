import type { PreparationRecord } from './preparation.ts';
import type { ProductPlan } from './product-plan.ts';

/** Those on which the seller works follow the product. Without them, it is the plan under review, or the adopted one. */
export function plannedImages({
  preparation,
}: {
  preparation: Pick<PreparationRecord<unknown>, 'operation_plan'>;
}): Pick<ProductPlan, 'images' | 'image_system_version'> {
  const { image_draft, proposed, adopted } = preparation.operation_plan ?? {};
  return [image_draft, proposed, adopted].find(plan => plan?.images?.length) ?? {};
}
