import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { PlanProposal } from '../../../../contract/products/plan-proposal.ts';
import { build as buildContents } from '../../../../images/design/sop-image-content-v2/index.ts';
import { build as buildDesigns } from '../../../../images/design/sop-image-director/index.ts';
import {
  adoptedSellingPoints,
  descriptionOf,
  imageData,
  nameOf,
  type PlannedProduct,
} from '../../../../images/plans/planned-product.ts';
import { planning } from '../../../plan/current-skus.ts';
import { autoTypeUnifiedImages } from '../../../plan/sop-product-plan/index.ts';
import type { GenerationRequest } from './generation-request.ts';

/** Has the images of a whole plan drawn by templates, where the product has the data. A model only describes them. */
export function withTemplates(
  plan: ProductPlan,
  product: PlannedProduct,
  { scope, is_unified, image_content_version, style_references }: GenerationRequest,
): ProductPlan {
  if (scope !== 'full' || !is_unified || plan.image_system_version === 2) return plan;
  const bindings = product.preparation.material_template?.reference_bindings ?? [];
  const base: ProductPlan = {
    ...autoTypeUnifiedImages(plan, product, bindings),
    image_system_version: 1,
  };
  if (image_content_version !== 2) return base;
  const { selling_points } = plan;
  return {
    ...base,
    ...buildContents({ base, ...imageData(product), selling_points, style_references }),
  };
}

/** A plan whose images are designed from the product's data, without a model. Its texts are those that there are. */
export function designedProposal(
  product: PlannedProduct,
  previous: ProductPlan,
  { content, style_references }: GenerationRequest,
): PlanProposal {
  const { preparation, form } = product;
  const platform = preparation.category_rules?.platform;
  const designs = buildDesigns({
    title: nameOf(product),
    ...imageData(product),
    selling_points: adoptedSellingPoints(product),
    style_references: style_references ?? previous.style_references,
    description: descriptionOf(product),
    store_style: preparation.store_style,
    platform: typeof platform === 'string' ? platform : '',
  });
  const { title = form.title || preparation.name, direction = preparation.direction || content } = previous;
  const texts: ProductPlan = { audiences: [], selling_points: [] };
  return { plan: { schema_version: 1, ...texts, ...previous, ...designs, title, direction } };
}

/** Notes what the new images show. Those that stay may be outdated already. */
export function withDependencies(plan: ProductPlan, product: PlannedProduct): ProductPlan {
  const { images = [] } = planning.capture(plan, product);
  return {
    ...plan,
    images: plan.images?.map((image, index) => (image.dependency_digest ? image : (images[index] ?? image))),
  };
}
