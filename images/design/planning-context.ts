import type { PlanningSource } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { sourceImages } from './photos/sop-source-images.ts';

export type PlanningContext = ReturnType<typeof planningContext>;

/** What planned images are checked against, and drawn from: the product as it was when they were ordered. */
export function planningContext(order: ProductionInput) {
  const { facts = [], form, selling_points = [], style_references, image_system_version } = order;
  return {
    facts,
    skus: form?.skus ?? [],
    selling_points,
    style_references,
    sources: sourceImages(order) as PlanningSource[],
    allow_legacy_d4: image_system_version !== 1,
  };
}
