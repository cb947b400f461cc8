import { drawingMethod } from '../../contract/images/drawn-images.ts';
import { type ImageSlot, type PlanningSource, stylePhotoId } from '../../contract/images/planned-image.ts';
import { skuImageText } from '../../contract/images/sku-image-wording.ts';
import { factText } from '../../contract/products/confirmed-facts.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { Refusal } from '../../platform/refusal.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { sourceImages } from '../design/photos/sop-source-images.ts';
import { planningContext } from '../design/planning-context.ts';
import { validateDetail } from '../design/sop-detail-template/index.ts';
import { validateSlot } from '../design/sop-image-content-v2/index.ts';
import { isAnchor, referencesForSlot } from '../design/sop-product-anchors.ts';
import { styleDomainOf } from '../design/style-domain.ts';
import { colorPhoto } from '../local/sop-detail-image.ts';
import type { SkuPresentation } from '../local/sop-sku-standardize.ts';
import { validateSceneCards } from '../local/sop-t1-scenes.ts';

/**
 * What an image shows that its own texts and photos don't tell. With anything else, it is drawn anew. `areFramed`: so the SKUs
 * stand side by side.
 */
export function drawnBeside(image: ImageSlot, input: ProductionInput, areFramed: boolean): unknown {
  const { kind, recipe } = image;
  // Of the photos that show a style, it has its colours from this one.
  const style = stylePhotoId(input.style_references?.[styleDomainOf(image)]);
  if (kind === 'sku') {
    const { photo, presentation } = skuPresentation(image, input);
    return [photo.asset_id, presentation, areFramed, style];
  }
  if (kind === 'detail') return [colorPhoto(sourceImages(input))?.asset_id, style];
  return recipe?.template_id === 'M2' ? style : undefined;
}

/** Fails with a `NeedsReviewError`, or another refusal, when the product's data don't give this image. */
export function requireDrawable(image: ImageSlot, input: ProductionInput): void {
  const context = planningContext(input);
  const method = drawingMethod(image);
  if (method === 'local_sku_standardization') skuPresentation(image, input);
  if (method === 'local_standard_hero') heroPhoto(image, input);
  if (method === 'local_marketing_v2') validateSlot(image, context);
  if (method === 'local_detail_template') validateDetail(image, context);
  if (method === 'local_t1_template') validateSceneCards(image, context);
  if (method) return;
  if (input.image_system_version === 1)
    throw new NeedsReviewError('统一图片计划缺少有效分类型配方，已阻止旧整图AI路径', 'image_recipe_missing');
  if (input.style_profiles)
    throw new NeedsReviewError(
      '店铺风格只用于本机绘制的图片，请先选好这张怎么画',
      'style_local_recipe_required',
    );
}

/** The photo that a standard image shows. */
export function heroPhoto(image: ImageSlot, input: ProductionInput): PlanningSource {
  const [photo, ...others] = productPhotos(image, input);
  if (!photo || others.length > 0)
    throw new NeedsReviewError('标准主图要用一张主照片，请重新选择照片', 'standard_hero_primary_ambiguous');
  return photo;
}

/** The photos of the product that an image can show. Those that were chosen for it count first. */
function productPhotos(image: ImageSlot, input: ProductionInput): PlanningSource[] {
  const { sku_ids, reference_ids } = image;
  const photos = referencesForSlot(sourceImages(input), image, input).filter(
    photo => isAnchor(photo) && sku_ids.every(id => photo.sku_ids?.includes(id)),
  );
  const chosen = photos.filter(({ asset_id }) => reference_ids.includes(asset_id));
  return chosen.length > 0 ? chosen : photos;
}

/** What the image of a SKU shows: its photo, its text, and how many pieces belong to it if more than one photo tells that. */
interface ShownSku {
  photo: PlanningSource;
  version: 3 | 4;
  presentation: SkuPresentation;
}

export function skuPresentation(image: ImageSlot, input: ProductionInput): ShownSku {
  const { sku_ids, copy } = image;
  const sku = input.form?.skus?.find(({ id }) => id === sku_ids[0]);
  if (!sku) throw new NeedsReviewError('这张图的SKU已经删除，请重新规划图片', 'sku_fact_missing');
  const photos = productPhotos(image, input);
  const photo = photos.find(({ role }) => role === 'product_primary') ?? photos[0];
  if (!photo) throw new NeedsReviewError('这个SKU还没有照片，请选一张', 'sku_anchor_missing');
  const specification = (copy || skuImageText(sku)).replaceAll('\n', ' ').trim();
  if (!specification) throw new NeedsReviewError('这个SKU还没有规格文字，请先填写', 'sku_fact_missing');

  const { depicted_quantity: pictured, depicted_unit } = photo;
  const quantity = Number(sku.source_quantity);
  const unit = factText(sku.source_unit);
  const isCounted = pictured && Number.isSafeInteger(quantity) && quantity > 0 && unit;
  // A box of four can be shown by four pieces, but two pieces can't.
  const isWhole = quantity === pictured || (quantity < Number(pictured) && unit !== depicted_unit);
  // A photo that doesn't say how much it shows is one of the SKU as it is sold.
  if (!isCounted || isWhole) return { photo, version: 4, presentation: { specification } };
  if (unit !== depicted_unit)
    throw new NeedsReviewError(
      `“${specification}”的单位是${unit}，照片里的是${depicted_unit}，请改成一致的`,
      'sku_unit_mismatch',
    );
  if (quantity % pictured > 0)
    throw new NeedsReviewError(
      '目标数量不能整份复用当前源图；请提供数量明确且适合该SKU的素材',
      'sku_quantity_not_multiple',
    );
  const counted = { quantity, unit, source_quantity: pictured, source_unit: depicted_unit };
  return { photo, version: 3, presentation: { specification, ...counted } };
}

/** The photos of the SKUs whose images can be drawn. */
export function skuPhotos(images: ImageSlot[], input: ProductionInput): PlanningSource[] {
  return images.flatMap(image => {
    if (image.kind !== 'sku') return [];
    try {
      return skuPresentation(image, input).photo;
    } catch (error) {
      // The seller learns it from the image itself.
      if (error instanceof Refusal) return [];
      throw error;
    }
  });
}
