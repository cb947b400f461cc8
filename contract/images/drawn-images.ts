import type { ProductPlan } from '../products/plan.ts';
import { wantedParts } from './painted-parts.ts';
import { DETAIL_TITLES, type ImageSlot, KIND_NAMES, type SlotRecipe } from './planned-image.ts';

/** The ways to draw an image on this computer, without a model. */
export const DRAWING_METHODS = [
  'local_sku_standardization',
  'local_detail_template',
  'local_standard_hero',
  'local_marketing_v2',
  'local_t1_template',
] as const;
export type DrawingMethod = (typeof DRAWING_METHODS)[number];

type Drawn = Pick<ImageSlot, 'kind' | 'image_type'> & { recipe?: SlotRecipe | null };

/** Which template draws an image that nobody has designed. Undefined when a model paints it as a whole. */
export function drawingMethod({ kind, image_type, recipe }: Drawn): DrawingMethod | undefined {
  if (kind === 'sku') return 'local_sku_standardization';
  if (image_type === 'typed_detail') return 'local_detail_template';
  if (image_type === 'standard_hero') return 'local_standard_hero';
  if (image_type !== 'marketing_hero') return undefined;
  return recipe?.template_id === 'M2' ? 'local_marketing_v2' : 'local_t1_template';
}

/** What an image is for that nobody has designed, in the seller's words. */
export function plainPurpose({ kind, image_type, recipe }: Drawn): string {
  if (image_type === 'typed_detail' && recipe?.detail_type) return DETAIL_TITLES[recipe.detail_type];
  if (image_type === 'standard_hero') return '标准主图';
  if (image_type === 'marketing_hero') return '营销主图';
  return KIND_NAMES[kind];
}

type Suite = Pick<ProductPlan, 'images' | 'image_system_version'>;

/** Whether the images of a plan were designed together. A model paints each of them as a whole. */
export function areDesigned({ image_system_version }: Pick<Suite, 'image_system_version'>): boolean {
  return image_system_version === 2;
}

/** Whether templates draw all images of a plan. Then they cost nothing but their checks, and any channel will do. */
export function areAllDrawn(suite: Suite): boolean {
  return areFromTemplates(suite) && !suite.images?.some(wantsParts);
}

/** The same, but a model paints scenes or backgrounds for some of them. Each image service can do that. */
export function areOnlyPartsPainted(suite: Suite): boolean {
  return areFromTemplates(suite) && suite.images?.some(wantsParts) === true;
}

function areFromTemplates(suite: Suite): boolean {
  const { images = [] } = suite;
  return !areDesigned(suite) && images.length > 0 && images.every(drawingMethod);
}

function wantsParts(image: ImageSlot): boolean {
  return wantedParts(image).length > 0;
}
