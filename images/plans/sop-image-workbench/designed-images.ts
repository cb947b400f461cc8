import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { CountContract, DirectorBundle } from '../../../contract/images/planned-image.ts';
import { build, resolveCountContract } from '../../design/sop-image-director/index.ts';
import {
  adoptedSellingPoints,
  descriptionOf,
  imageData,
  type PlannedProduct,
  skusOf,
} from '../planned-product.ts';
import { usablePhotos } from './photos-in-plan.ts';

/** What the seller has decided for all images of a product. */
type SuiteSettings = Pick<ImageDraft, 'material_selection' | 'style_references' | 'count_contract'>;

/** The images that the product would get if they were designed now. */
export function designSuite(product: PlannedProduct, settings: SuiteSettings): DirectorBundle {
  const { preparation, form } = product;
  const platform = preparation.category_rules?.platform;
  return build({
    title: form.title,
    count_contract: businessCountContract(product, settings.count_contract),
    ...imageData(product),
    sources: usablePhotos(product, settings),
    selling_points: adoptedSellingPoints(product),
    style_references: settings.style_references,
    description: descriptionOf(product),
    store_style: preparation.store_style,
    platform: typeof platform === 'string' ? platform : '',
  });
}

/** How many images the plan of the product must have now: the number of SKU images follows its SKUs. */
export function businessCountContract(
  product: PlannedProduct,
  contract: CountContract | undefined,
): CountContract | null {
  return resolveCountContract({
    skus: skusOf(product),
    contract,
    source: {
      kind: 'confirmed_product_plan',
      id: product.id,
      revision: product.preparation.revision ?? 0,
      current_sku: true,
    },
  });
}
