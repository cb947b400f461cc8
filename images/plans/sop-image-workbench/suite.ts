import type { ImageDraft } from '../../../contract/image-plans.ts';
import type { DirectorBundle, PlanningSource } from '../../../contract/image-suite.ts';
import { build } from '../../design/sop-image-director/index.ts';
import {
  adoptedSellingPoints,
  descriptionOf,
  factsOf,
  type PlannedProduct,
  skusOf,
} from '../planned-product.ts';
import { businessCountContract } from './count-contract.ts';
import { projectSources } from './sources.ts';

/** What the seller has decided for all images of a product. */
export type SuiteSettings = Pick<ImageDraft, 'material_selection' | 'style_references' | 'count_contract'>;

/** The images that the product would get if they were designed now. */
export function designSuite(product: PlannedProduct, settings: SuiteSettings): DirectorBundle {
  const { preparation, form } = product;
  const platform = preparation.category_rules?.platform;
  return build({
    base: { title: form.title },
    count_contract: businessCountContract(product, settings),
    facts: factsOf(product),
    skus: skusOf(product),
    sources: photosForDesign(product, settings),
    selling_points: adoptedSellingPoints(product),
    style_references: settings.style_references,
    description: descriptionOf(product),
    store_style: preparation.store_style,
    platform: typeof platform === 'string' ? platform : '',
  });
}

/** All photos of the product: a design may show any that a fact names, also one that the seller hasn't selected. */
export function photosForDesign(
  { sources }: PlannedProduct,
  { material_selection, style_references }: Omit<SuiteSettings, 'count_contract'>,
): PlanningSource[] {
  const images = [{ reference_ids: sources.map(({ asset_id }) => asset_id) }];
  return projectSources(sources, { ...material_selection, style_references, images });
}
