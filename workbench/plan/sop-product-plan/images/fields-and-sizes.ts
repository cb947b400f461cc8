/*
 * Refuses planned images that are malformed, name things the product doesn't have, or can't be
 * produced as planned. checkFields takes an unknown value and has to come first, because
 * checkImage relies on the kind and the id lists that it has checked. checkImage then follows the
 * plan's system: designed images go to the director's validator alone, while the others are
 * checked by type and then for size, SKU and status. A refusal is thrown at the first fault, so
 * one call reports one problem.
 */
import type { ImageFact, ImageSlot, PlanningSource } from '../../../../contract/images/planned-image.ts';
import { IMAGE_KINDS, KIND_NAMES } from '../../../../contract/images/planned-image.ts';
import { LOW_DETAIL, usualSize } from '../../../../contract/images/sizes.ts';
import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import { isRecord } from '../../../../contract/payload.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { validateSlot as validateContent } from '../../../../images/design/sop-image-content-v2/index.ts';
import { validateSlot as validateDesign } from '../../../../images/design/sop-image-director/index.ts';
import { validateSceneCards } from '../../../../images/local/sop-t1-scenes.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { validateStandardHero } from './standard-hero.ts';

/** What the images of a plan may show and be made from. */
export interface ImageContext {
  facts: ImageFact[];
  skus: DraftSku[];
  sources: PlanningSource[];
  /** The ids of what an image can name. */
  known: Record<'sku_ids' | 'reference_ids' | 'fact_ids', Set<unknown>>;
}

type ImageType = NonNullable<ImageSlot['image_type']>;

/**
 * The lists differ on purpose in how details are typed: 'detail' belongs to designed plans and
 * 'typed_detail' to templates, so an image carried from one system to the other is refused.
 */
const DESIGNED_TYPES: ImageType[] = ['standard_hero', 'marketing_hero', 'detail', 'sku'];
/** Of images that templates draw. */
const TEMPLATE_TYPES: ImageType[] = ['standard_hero', 'marketing_hero', 'typed_detail'];

/** Refuses an image that isn't well-formed, or that names what the product doesn't have. */
export function checkFields(image: unknown, { known }: ImageContext, number: number): void {
  // A value that isn't a record is read as an empty one, so it gets the refusal below instead of a
  // type error.
  const { id, kind, copy, scene, ...fields } = isRecord(image) ? image : {};
  // One to 80 letters, digits, underscores, dots or hyphens; a space or a slash makes the image
  // malformed.
  const isNamed = typeof id === 'string' && /^[\w.-]{1,80}$/.test(id);
  const hasTexts = typeof copy === 'string' && typeof scene === 'string';
  if (!isNamed || !hasTexts || !IMAGE_KINDS.some(each => each === kind))
    throw refuse(`第 ${number} 张图片的规划不完整，请重新生成方案`);
  for (const [field, name] of NAMED) {
    const ids = fields[field];
    // An empty list passes, but a missing one doesn't. One unknown id is enough to refuse the
    // image.
    if (!Array.isArray(ids) || !ids.every(each => known[field].has(each)))
      throw refuse(`第 ${number} 张图片用到了商品没有的${name}，请重新生成方案`);
  }
}

/**
 * The first entry is the key both in the image and in known, the second is the word for it in the
 * message.
 */
const NAMED = [
  ['sku_ids', 'SKU'],
  ['reference_ids', '照片'],
  ['fact_ids', '已确认事实'],
] as const;

/** Refuses an image that can't be made as it is planned. */
export function checkImage(image: ImageSlot, plan: ProductPlan, context: ImageContext): void {
  const { image_type, recipe } = image;
  const isDesigned = plan.image_system_version === 2;
  const types = isDesigned ? DESIGNED_TYPES : TEMPLATE_TYPES;
  // An image that has neither type nor recipe is still just described and passes. A recipe without
  // a type is refused, since undefined is in neither list.
  if ((image_type || recipe) && !types.some(type => type === image_type))
    throw refuse(`${KIND_NAMES[image.kind]}的类型认不出来，请重新生成方案`);
  // The system version alone decides here. The return means that the size, SKU and status checks
  // at the end don't run for designed images.
  if (isDesigned) {
    validateDesign(image, context);
    return;
  }
  if (image_type === 'standard_hero') validateStandardHero(image, context.sources);
  if (image_type === 'marketing_hero') checkMarketingHero(image, plan, context);
  if (image_type === 'typed_detail' && !(image.kind === 'detail' && image.detail_type && isRecord(recipe)))
    throw refuse('typed Detail Plan 详情项结构无效');
  checkProduction(image);
}

function checkMarketingHero(image: ImageSlot, plan: ProductPlan, context: ImageContext): void {
  if (image.kind !== 'main' || image.purpose !== 'marketing')
    throw refuse('营销主图的规划有误，请重新生成方案');
  // Just an M2 recipe in a plan with content version 2 is checked as content. Any other marketing
  // image has to pass as scene cards.
  if (plan.image_content_version !== 2 || image.recipe?.template_id !== 'M2') {
    validateSceneCards(image, context);
    return;
  }
  const { selling_points, style_references } = plan;
  validateContent(image, { ...context, selling_points, style_references });
}

function checkProduction(image: ImageSlot): void {
  const { kind, width, height, sku_ids } = image;
  const size = sizeOf(image);
  // Both sides have to match exactly; an image isn't scaled or corrected here.
  if (width !== size.width || height !== size.height) throw refuse('图片尺寸与当前生产接口不一致');
  if (kind === 'sku' && sku_ids.length === 0) throw refuse('SKU图必须明确关联原SKU');
  if (claimsToBeMade(image)) throw refuse('图片计划不能携带未经生产验收的成品状态');
}

/** A plan comes from a model or a local client. Neither can say that an image is there already. */
export function claimsToBeMade(image: { status?: string; path?: unknown; asset?: unknown }): boolean {
  // A missing status counts as 'planned'. Any other status, or a path or asset that is set, is a
  // claim.
  const { status = 'planned', path, asset } = image;
  return Boolean(status !== 'planned' || path || asset);
}

function sizeOf({ kind, image_type, recipe }: ImageSlot): Pick<ImageSlot, 'width' | 'height'> {
  // The low format needs all three: a detail image, the type 'typed_detail' and canvas version 2.
  // Otherwise the usual size of the kind applies.
  const isLow = kind === 'detail' && image_type === 'typed_detail' && recipe?.canvas_version === 2;
  return isLow ? LOW_DETAIL : usualSize(kind);
}
