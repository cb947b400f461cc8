/*
 * Changes single images of a plan by entries that name them by id: their texts, or the recipe by
 * which a main image is drawn. Entries are first checked for shape and repeated ids, then applied
 * in order to a copy of the image list. The result is a new plan. One refused entry throws, so no
 * part of the others takes effect.
 */
import type { Payload } from '../../../../contract/commands/index.ts';
import type { T1Recipe } from '../../../../contract/images/marketing-image.ts';
import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import { isRecord } from '../../../../contract/payload.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { STANDARD_SCENE } from '../../../../images/design/standard-backgrounds.ts';
import { textForT1 } from '../../../../images/local/sop-marketing-template.ts';
import { validateSceneCards } from '../../../../images/local/sop-t1-scenes.ts';
import { imageData, type PlannedProduct } from '../../../../images/plans/planned-product.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { validateStandardHero } from '../../../plan/sop-product-plan/index.ts';

/** Changes what stands on single images. */
export function editCopies(plan: ProductPlan, wish: unknown): ProductPlan {
  return editImages(
    plan,
    entriesOf(wish, '图片文案编号缺失或重复'),
    (image, { copy, fact_ids, ...entry }): ImageSlot => {
      // Copy and facts are taken out before the check, so an entry with any further key but the id
      // is refused.
      if (!image || !hasOnly(entry, ['id']) || typeof copy !== 'string' || !Array.isArray(fact_ids))
        throw refuse('图上的文字没有保存，请重新打开这个商品，再试一次');
      return { ...image, copy, fact_ids };
    },
  );
}

/** Has main images drawn here: the product alone, or a marketing image with its cards. */
export function editRecipes(plan: ProductPlan, wish: unknown, product: PlannedProduct): ProductPlan {
  const entries = entriesOf(wish, '图片的画法没有保存，请重新打开这个商品，再试一次');
  // The marketing image is judged against the list as the earlier entries have left it, not
  // against the original plan.
  return editImages(plan, entries, (image, entry, images) => {
    const { image_type } = entry;
    if (image && image_type === 'marketing_hero')
      return marketingHero(image, entry, { ...plan, images }, product);
    if (image && image_type === 'standard_hero') return standardHero(image, entry, product);
    throw refuse('这张图片已经不在方案里，请重新打开这个商品，再试一次');
  });
}

function marketingHero(
  image: ImageSlot,
  { id, image_type, recipe: given, ...others }: Payload,
  plan: ProductPlan,
  product: PlannedProduct,
): ImageSlot {
  // Text and references follow from the recipe, so an entry that brings its own is refused.
  if (!hasOnly(others, [])) throw refuse('营销主图模板不允许直接修改文案或引用素材');
  const isMarketing = image.kind === 'main' && image.purpose === 'marketing';
  if (!isMarketing && !canBecomeMarketing(image, plan)) throw refuse('这张图片不能改为营销主图');
  // The clone keeps the plan from sharing objects with the request.
  const recipe = structuredClone(given) as T1Recipe;
  const texts = textForT1(recipe);
  // The primary photo comes first, then those of the cards. The set drops repeats but keeps the
  // order: front, a, front gives front, a.
  const photos = [recipe.primary_asset_id, ...recipe.cards.map(({ asset_id }) => asset_id)];
  const hero: ImageSlot = {
    ...image,
    purpose: 'marketing',
    image_type: 'marketing_hero',
    recipe: { ...recipe },
    reference_ids: [...new Set(photos)],
    ...texts,
  };
  validateSceneCards(hero, imageData(product));
  return hero;
}

/** A plan has at most one marketing image that was a plain one. */
function canBecomeMarketing(
  { kind, image_type, purpose }: ImageSlot,
  { image_system_version, images = [] }: ProductPlan,
): boolean {
  // A typed image or one with a purpose doesn't count as plain.
  const isPlain = kind === 'main' && !image_type && !purpose;
  return (
    isPlain && image_system_version === 1 && !images.some(image => image.image_type === 'marketing_hero')
  );
}

function standardHero(
  image: ImageSlot,
  { id, image_type, recipe, reference_ids, ...others }: Payload,
  { sources }: PlannedProduct,
): ImageSlot {
  if (!hasOnly(others, []) || !Array.isArray(reference_ids)) throw refuse('标准主图只能选背景和一张商品照片');
  if (image.kind !== 'main' || image.purpose === 'marketing') throw refuse('这张图片不能改为标准主图');
  if (reference_ids.length !== 1) throw refuse('请为标准主图选一张商品照片');
  // The old text is emptied and the scene replaced, so nothing of an earlier use of the image
  // stays on it.
  const hero: ImageSlot = {
    ...image,
    image_type: 'standard_hero',
    recipe: structuredClone(recipe) as ImageSlot['recipe'],
    reference_ids,
    copy: '',
    scene: STANDARD_SCENE,
  };
  validateStandardHero(hero, sources);
  return hero;
}

/** Edits images one after the other. `edit` gets all images as the earlier entries have left them. */
function editImages(
  plan: ProductPlan,
  entries: Payload[],
  edit: (image: ImageSlot | undefined, entry: Payload, images: ImageSlot[]) => ImageSlot,
): ProductPlan {
  const images = [...(plan.images ?? [])];
  for (const entry of entries) {
    // An unknown id gives index -1, and `edit` gets undefined. It has to throw then: an assignment
    // at -1 would add no image to the list.
    const index = images.findIndex(({ id }) => id === entry.id);
    images[index] = edit(images[index], entry, images);
  }
  return { ...plan, images };
}

/**
 * An entry that is no record becomes an empty one without an id. Two of these count as duplicates
 * and are refused here. A single one gets through, and `edit` refuses it because it matches no
 * image.
 */
function entriesOf(wish: unknown, refusal: string): Payload[] {
  if (!Array.isArray(wish)) throw refuse(refusal);
  const entries = wish.map(entry => (isRecord(entry) ? entry : {}));
  if (new Set(entries.map(({ id }) => id)).size < entries.length) throw refuse(refusal);
  return entries;
}

/**
 * An empty entry passes. With an empty key list, it is the only one that does.
 */
function hasOnly(entry: Payload, keys: string[]): boolean {
  return Object.keys(entry).every(key => keys.includes(key));
}
