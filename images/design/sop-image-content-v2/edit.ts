/*
 * Changes a planned set of images without planning it again: other style references, other texts
 * or another order. Both entry points accept only bundles of content version 2 and return a new
 * bundle, leaving the given one as it was. `edit` replaces texts first, then reorders, and has
 * `validateBundle` check the result. Both finish in `withImages`, which keeps the detail plan in
 * step with the images.
 */
import type {
  ContentBundle,
  ImageSlot,
  SlotRecipe,
  StyleReferences,
} from '../../../contract/images/planned-image.ts';
import type { SourceImage, StyleDomain } from '../../../contract/images/source-images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { contentType, referencesOf, withEvidence } from './one-image.ts';
import { type EvidenceData, evidenceOptions } from './possible-texts.ts';
import { styleReferences } from './style-references.ts';
import { isMarketing, isTypedDetail, numbered } from './template-images.ts';
import { validateBundle } from './validate-bundle.ts';

export interface ContentChange {
  /** Other texts for images. Each must be one that `evidenceOptions` offers. */
  replacements?: { id: string; fact_id: string; text: string }[];
  /** The ids of all marketing and detail images in their new order. */
  image_order?: string[];
}

/** The same images with other style references. */
export function rebindStyles(
  bundle: ContentBundle,
  references: StyleReferences,
  sources: SourceImage[],
): ContentBundle {
  if (bundle.image_content_version !== 2) throw refuse('历史图片方案不支持新参考图分域，请重新规划图片');
  const style_references = styleReferences(references, sources);
  // The style photos of all domains so far. They are needed below to tell an image's style
  // references from its product photos.
  const earlier = Object.values(bundle.style_references).flatMap(({ asset_ids }) => asset_ids);
  const images = bundle.images.map((image): ImageSlot => {
    const domain = styleDomain(image);
    if (!domain) return image;
    const style_ref_ids = style_references[domain].asset_ids;
    if (image.recipe && domain !== 'sku') {
      const recipe: SlotRecipe = { ...image.recipe, style_ref_ids };
      // With a recipe, the references follow from it and are worked out afresh.
      return { ...image, recipe, reference_ids: referencesOf(recipe) };
    }
    // Without that, the old style photos are taken out and the new ones appended: of-sku, style-b
    // becomes of-sku, style-a when style-a replaces style-b.
    const own = image.reference_ids.filter(id => !earlier.includes(id));
    return { ...image, style_ref_ids, reference_ids: [...new Set([...own, ...style_ref_ids])] };
  });
  return withImages({ ...bundle, style_references }, images);
}

/** The same plan with other texts or in another order. It is refused when two images would show the same. */
export function edit(bundle: ContentBundle, change: ContentChange, context: EvidenceData): ContentBundle {
  const { replacements = [], image_order } = change;
  // Two replacements for one image are refused, since the second would silently undo the first.
  if (
    bundle.image_content_version !== 2 ||
    !Array.isArray(replacements) ||
    new Set(replacements.map(({ id }) => id)).size < replacements.length
  )
    throw refuse('新图片主题修改结构无效，请重新打开这个商品，再试一次');
  const images = [...bundle.images];
  for (const replacement of replacements) {
    const index = images.findIndex(({ id }) => id === replacement.id);
    // For an unknown id the index is -1 and the image `undefined`, which `replaced` refuses before
    // anything is assigned.
    images[index] = replaced(images[index], replacement, context);
  }
  const edited = withImages(bundle, image_order ? reordered(images, image_order) : images);
  // The check waits until all changes are made, so two images can swap their texts in one call
  // although they would be the same in between.
  validateBundle(edited, context);
  return edited;
}

function replaced(
  image: ImageSlot | undefined,
  { fact_id, text }: { fact_id: string; text: string },
  context: EvidenceData,
): ImageSlot {
  const type = image?.recipe && contentType(image.recipe);
  // These types show product data as they are, with no choice between texts.
  if (!image || !type || type === 'D1' || type === 'D5' || type === 'D6' || type === 'D8')
    throw refuse('这张图片的文字由商品资料生成，请直接修改商品资料');
  // Fact and text must belong together. A text that is offered for another fact doesn't count.
  const option = evidenceOptions(type, context, text).find(
    option => option.fact_id === fact_id && option.text === text,
  );
  if (!option) throw refuse(`“${text}”不是已确认的商品事实或已采用的卖点，请从可选内容中选择`);
  return withEvidence(image, option);
}

/** Marketing images stay among themselves, and so do detail images. */
function reordered(images: ImageSlot[], order: string[]): ImageSlot[] {
  const groups = [isMarketing, isTypedDetail];
  const movable = images.filter(image => groups.some(belongs => belongs(image)));
  const wanted = Array.isArray(order)
    ? order.flatMap(id => movable.find(image => image.id === id) ?? [])
    : [];
  // The order must name each movable image exactly once. With images a and b, the orders a and a,
  // a and a, b, x are all refused.
  if (
    wanted.length !== movable.length ||
    new Set(order).size !== movable.length ||
    order.length !== movable.length
  )
    throw refuse('图片顺序与当前计划不一致，请重新打开这个商品，再试一次');
  const next = groups.map(belongs => wanted.filter(belongs));
  // Each place takes the next image of its own group, so the groups keep their places even if the
  // order mixes them. SKU images belong to neither group and stay where they are.
  return numbered(images.map(image => next[groups.findIndex(belongs => belongs(image))]?.shift() ?? image));
}

function styleDomain(image: ImageSlot): StyleDomain | undefined {
  if (isMarketing(image)) return 'hero';
  if (isTypedDetail(image)) return 'detail';
  return image.kind === 'sku' ? 'sku' : undefined;
}

function withImages(bundle: ContentBundle, images: ImageSlot[]): ContentBundle {
  // The detail items are a selection from `images`. Setting `images` without this function would
  // leave the two lists in disagreement.
  return { ...bundle, images, detail_plan: { ...bundle.detail_plan, items: images.filter(isTypedDetail) } };
}
