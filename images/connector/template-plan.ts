/*
 * Turns an order into the slots of a plan, image by image. `templateImages` puts the photos, the
 * model and the provider around what `templateSlots` returns. Each image gets either a drawing
 * method, with painted parts where it has some, or a prompt for a model that paints it whole. An
 * image that the product's data can't support stays in the plan with an issue, while the other
 * checks refuse the whole order.
 */
import type { ImageProfile } from '../../contract/images/channels.ts';
import { drawingMethod } from '../../contract/images/drawn-images.ts';
import type { FailureReason } from '../../contract/images/making.ts';
import { partsOf } from '../../contract/images/painted-parts.ts';
import type { ContentBundle, ImageKind, ImageSlot } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { messageOf } from '../../platform/failure.ts';
import { Refusal, refuse } from '../../platform/refusal.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { sourceImages } from '../design/photos/sop-source-images.ts';
import { planningContext } from '../design/planning-context.ts';
import { validateBundle } from '../design/sop-image-content-v2/index.ts';
import { referencesForSlot, requirePrimary } from '../design/sop-product-anchors.ts';
import type { Draw } from '../local/drawn-image.ts';
import { capabilityFor } from '../providers/sop-image-capabilities.ts';
import { modelOf } from '../providers/sop-seedream-flash.ts';
import { areSkusFramed } from './draw-image.ts';
import { drawnBeside, requireDrawable } from './drawn-photo-and-text.ts';
import { newSlot, type PlannedImages } from './new-image-record.ts';
import type { ConnectorSlot } from './plan-fields.ts';
import { promptsFor } from './prompts.ts';
import { partsFor } from './scenes-and-backgrounds/plan-parts.ts';
import { type TemplateWish, usualImages } from './unplanned-images.ts';

/** How the images of an order are made that weren't designed: most are drawn here, and a model paints the others as a whole. */
export async function templateImages(
  input: ProductionInput,
  profile: ImageProfile,
  wish: TemplateWish,
  draw: Draw,
): Promise<PlannedImages> {
  const { reference_ids, detail_count } = wish;
  const model = modelOf(profile);
  return {
    v2: false,
    slots: await templateSlots(input, profile, wish, draw),
    photos: sourceImages(input),
    draft: { images: input.image_plan, reference_ids, detail_count },
    model,
    model_name: model,
    provider: capabilityFor(profile.protocol).provider,
  };
}

async function templateSlots(
  input: ProductionInput,
  profile: ImageProfile,
  wish: TemplateWish,
  draw: Draw,
): Promise<ConnectorSlot[]> {
  requirePrimary(sourceImages(input));
  // An empty list counts as no plan. `usualImages` also checks the wish, so the number of detail
  // images and the reference photos are validated only when the order brings no images of its own.
  const images = input.image_plan?.length ? input.image_plan : usualImages(input, wish);
  // Its prompts are too short for a whole image.
  if (profile.protocol === 'jimeng46_cv' && !images.every(drawingMethod))
    throw refuse('即梦只能画场景和背景，这些图片要由模型整张制作，请换一个图片渠道');
  // This throws for the order as a whole, whereas `templateIssue` below marks single images and
  // lets the others go on.
  if (input.image_content_version === 2) requireSuite(input);
  const areFramed = await areSkusFramed(images, input, draw);
  const promptOf = promptsFor(input, profile);
  const counts: Record<ImageKind, number> = { main: 0, detail: 0, sku: 0 };
  return images.map(image => {
    const { kind, copy, scene, recipe, width, height, sku_ids } = image;
    // Numbers start at 1 for each kind and follow the list: main, main, sku, main become 1, 2, 1,
    // 3. They replace the `order` that the image came with.
    counts[kind] += 1;
    const method = drawingMethod(image);
    const issue = templateIssue(image, input);
    // A prompt for the whole image exists only without a drawing method, and parts only with one.
    // An image with an issue gets neither, and no references either.
    const painted = !method && !issue ? promptOf(image) : undefined;
    const parts = method && !issue ? partsFor(image, promptOf, { id: profile.id, model: profile.model }) : {};
    // The digests of the parts go into the content below, so a part that is painted differently
    // also changes the content of the image that uses it.
    const painted_parts = partsOf(parts).map(({ content_digest }) => content_digest);
    return newSlot(image, {
      order: counts[kind],
      method: method ?? 'provider_full_generation',
      issue,
      prompt_bundle: painted?.prompt_bundle,
      parts,
      content: {
        method,
        kind,
        copy,
        scene,
        recipe,
        width,
        height,
        sku_ids,
        references: issue ? [] : referencesForSlot(sourceImages(input), image, input),
        beside: method && !issue && drawnBeside(image, input, areFramed),
        styles: input.style_profiles?.map(({ digest }) => digest),
        ...(painted && { prompt: painted.prompt_bundle.prompt, profile: profile.id, model: profile.model }),
        // Of all others, the digests of earlier versions stay valid. Otherwise they would be paid again.
        ...(painted_parts.length > 0 && { parts: painted_parts }),
      },
    });
  });
}

/** Why an image can't be made from the product's data. The seller settles it there. */
export function templateIssue(
  image: ImageSlot,
  input: ProductionInput,
): Pick<FailureReason, 'code' | 'reason'> | undefined {
  // When `requireDrawable` passes, nothing is returned, and callers read undefined as "no issue".
  try {
    requireDrawable(image, input);
  } catch (error) {
    // Only a refusal is an answer about the product's data. Other errors are passed on, so that a
    // programming error doesn't end up as an issue of an image.
    if (!(error instanceof Refusal)) throw error;
    // `NeedsReviewError` is itself a `Refusal`, so it gets here too and brings its own reason as
    // the code. Other refusals share one code.
    const code = error instanceof NeedsReviewError ? error.analysis.reason : 'image_recipe_invalid';
    return { code, reason: messageOf(error) };
  }
}

/** Fails when the product's data don't give exactly these images any more. */
export function requireSuite(input: ProductionInput): void {
  const { image_plan: images, detail_plan, style_references, image_support } = input;
  // The version is fixed at 2, whatever the input says, and the order's `image_plan` goes by the
  // name `images` in a bundle.
  const bundle = { image_content_version: 2, images, detail_plan, style_references, image_support };
  validateBundle(bundle as ContentBundle, planningContext(input));
}
