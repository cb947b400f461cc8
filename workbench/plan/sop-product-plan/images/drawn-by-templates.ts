/*
 * Replaces described images with ones that templates can draw, in three passes over the plan. The
 * first pass gives main images a plain background, the second turns detail images into typed ones,
 * and the third tries to make one remaining main image the marketing image. Each pass takes the
 * plan that the one before has returned and builds a new one, or returns it as it is when it has
 * nothing to do. The order matters for main images, because the last pass picks from those that
 * the first has left untyped.
 */
import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import type { SourceImage } from '../../../../contract/images/source-images.ts';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { asList, isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ReferenceBinding } from '../../../../contract/products/attachments.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { STANDARD_BACKGROUNDS, standardHero } from '../../../../images/design/standard-backgrounds.ts';
import { imageData, type PlannedProduct } from '../../../../images/plans/planned-product.ts';
import { marketingHero } from './marketing-hero.ts';
import { buildTypedDetailPlan, detailImageProjection, detailTypeOf } from './typed-details.ts';

/**
 * Has as many images as possible drawn from the product's own photo and confirmed texts. A plan that a model has proposed
 * only describes them. What can't be drawn stays as it was proposed.
 */
export function autoTypeUnifiedImages(
  plan: ProductPlan,
  product: PlannedProduct,
  bindings: ReferenceBinding[],
): ProductPlan {
  // With no primary photo, or with several, it would be unclear which one to draw from, so the
  // plan is returned untouched.
  const [primary, ...others] = product.sources.filter(({ role }) => role === 'product_primary');
  if (!primary || others.length > 0 || !isReadable(plan)) return plan;
  const typed = withTypedDetails(withStandardHeroes(plan, primary), product);
  return withMarketingHero(typed, product, primary, bindings);
}

/** A plan that a model has got wrong is refused later, with the reason. */
function isReadable({ images, selling_points }: ProductPlan): boolean {
  // The passes below call array methods on sku_ids, so an image without that list would make them
  // throw.
  const isImage = (image: unknown) => isRecord(image) && Array.isArray(image.sku_ids);
  return Array.isArray(images) && images.every(isImage) && asList(selling_points).every(isRecord);
}

function withStandardHeroes(plan: ProductPlan, primary: SourceImage): ProductPlan {
  const { images = [] } = plan;
  // When the photo lists no SKUs, just the images that name none pass, since every() holds for an
  // empty list.
  const isShown = (sku: string) => primary.sku_ids?.includes(sku);
  // Starts at the standard images that the plan has already. With one present, the next image gets
  // the second background; with two, there is no background left and the rest stay as they are.
  let count = images.filter(({ image_type }) => image_type === 'standard_hero').length;
  return {
    ...plan,
    images: images.map(image => {
      const background = STANDARD_BACKGROUNDS[count];
      const { kind, purpose, image_type, sku_ids } = image;
      if (!background || kind !== 'main' || purpose === 'marketing' || image_type || !sku_ids.every(isShown))
        return image;
      count += 1;
      return { ...image, ...standardHero(primary.asset_id, background) };
    }),
  };
}

/** Each detail image that the model has described becomes one that the product has data for. */
function withTypedDetails(plan: ProductPlan, product: PlannedProduct): ProductPlan {
  const { images = [], selling_points } = plan;
  const described = images.filter(
    ({ kind, image_type, sku_ids }) => kind === 'detail' && !image_type && sku_ids.length === 0,
  );
  // An existing detail plan is kept, because its items already belong to typed images.
  if (plan.detail_plan || described.length === 0) return plan;

  const detail_plan = buildTypedDetailPlan(
    {},
    { ...imageData(product), selling_points, category: categoryNames(product.form).filter(isFilled) },
  );
  // Keeps no more items than there are described images, and gives each the id of the image it
  // replaces, so that ids in the plan stay the same.
  const items = detail_plan.items
    .slice(0, described.length)
    .map((item, index): ImageSlot => ({ ...item, id: described[index]?.id ?? item.id }));
  if (items.length === 0) return plan;
  // Keyed by the image object itself. Six described images with five items leave the sixth mapped
  // to undefined, and it stays as proposed.
  const typed = new Map(described.map((image, index) => [image, items[index]]));
  return {
    ...plan,
    images: images.map(image => {
      const item = typed.get(image);
      // The item's position in the shortened list is passed on, so images and detail_plan.items
      // are numbered alike.
      return item ? { ...image, ...detailImageProjection(item, items.indexOf(item)) } : image;
    }),
    detail_plan: {
      ...detail_plan,
      items,
      requested_types: items.flatMap(item => detailTypeOf(item) ?? []),
    },
  };
}

function withMarketingHero(
  plan: ProductPlan,
  product: PlannedProduct,
  primary: SourceImage,
  bindings: ReferenceBinding[],
): ProductPlan {
  const { images = [], selling_points = [] } = plan;
  const untyped = images.filter(({ kind, image_type }) => kind === 'main' && !image_type);
  // An image meant for marketing comes first, then one without a purpose. A main image with some
  // other purpose isn't taken.
  const target =
    untyped.find(({ purpose }) => purpose === 'marketing') ?? untyped.find(({ purpose }) => !purpose);
  const hero = target && marketingHero(target, product, primary, selling_points, bindings);
  if (!hero) return plan;
  // The target is found by identity, so exactly that image is swapped and the sequence is kept.
  return { ...plan, images: images.map((image): ImageSlot => (image === target ? hero : image)) };
}
