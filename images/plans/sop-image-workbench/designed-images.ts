import type { ImageDraft } from '../../../contract/images/plans.ts';
import type { DirectorBundle } from '../../../contract/images/suite.ts';
import { build } from '../../design/sop-image-director/index.ts';
import { adoptedSellingPoints, descriptionOf, imageData, type PlannedProduct } from '../planned-product.ts';
import { businessCountContract } from './image-counts.ts';
import { usablePhotos } from './usable-photos.ts';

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
