/*
 * Turns an order with a finished image plan into the slots, photos and model details that a plan
 * is made of. The profile is checked first, then the list of images, then the whole bundle, and no
 * slot is built unless all of that has passed. The planning context serves twice: for the
 * validation and as the source of the photos that are kept.
 */
import type { ImageProfile } from '../../contract/images/channels.ts';
import { shownDesign } from '../../contract/images/designs.ts';
import type { ImageSlot, PlanningSource } from '../../contract/images/planned-image.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';
import { refuse } from '../../platform/refusal.ts';
import { endpoint } from '../channels/address.ts';
import { planningContext } from '../design/planning-context.ts';
import { validateBundle } from '../design/sop-image-director/index.ts';
import { isPrimary } from '../design/sop-product-anchors.ts';
import { DEFAULT_PROFILE, modelOf, PROTOCOL } from '../providers/sop-seedream-flash.ts';
import { needsInput } from './incomplete-plan.ts';
import { newSlot, type PlannedImages } from './new-image-record.ts';
import type { ConnectorSlot } from './plan-fields.ts';
import { promptsFor } from './prompts.ts';

/** How the images of an order are made that were designed together: a model paints each of them as a whole. */
export function designedImages(input: ProductionInput, profile: ImageProfile): PlannedImages {
  // Protocol, model and address must all match. Only the profile's address goes through
  // `endpoint`, so the one in `DEFAULT_PROFILE` has to be written in the form that `endpoint`
  // returns.
  if (
    profile.protocol !== PROTOCOL ||
    modelOf(profile) !== DEFAULT_PROFILE.model ||
    endpoint(profile.base_url) !== DEFAULT_PROFILE.base_url
  )
    throw refuse('V2图片计划当前只支持国内Ark Seedream 5.0 Flash');
  const { image_plan: images = [], count_contract } = input;
  // The default covers an order without a plan, the array test one whose plan has another shape.
  // Both end in the same refusal.
  if (!Array.isArray(images) || images.length === 0) throw refuse('V2图片计划缺少已冻结的动态图片规划');
  const context = planningContext(input);
  // Nothing is done with a return value here, so a bundle is stopped only by an error thrown from
  // this call.
  validateBundle({ image_system_version: 2, image_content_version: 3, images, count_contract }, context);
  return {
    v2: true,
    slots: designedSlots(input, images, profile),
    photos: usedPhotos(context.sources, images),
    draft: images,
    model: DEFAULT_PROFILE.model,
    model_name: 'Seedream 5.0 Flash',
    provider: 'Seedream',
  };
}

function designedSlots(input: ProductionInput, images: ImageSlot[], profile: ImageProfile): ConnectorSlot[] {
  // Set up once for the order, then called for each image.
  const promptOf = promptsFor(input, profile);
  const { id, protocol } = profile;
  return images.map((image, index) => {
    const { kind, copy, manual_theme = '', width, height, recipe } = image;
    const { references, prompt_bundle } = promptOf(image);
    // An image without an order number, or with 0, takes its place in the list: the third one gets
    // 3. One that still lacks input becomes a slot all the same, with that as its issue.
    return newSlot(image, {
      order: image.order || index + 1,
      method: image.production?.method ?? 'provider_full_generation',
      issue: image.needs_input ? needsInput(image) : undefined,
      prompt_bundle,
      content: {
        kind,
        copy,
        manual_theme,
        width,
        height,
        design: shownDesign(recipe?.design),
        references,
        profile: { id, protocol, model: modelOf(profile) },
      },
    });
  });
}

/** The photos that the images are made from, and the main ones of the product. */
function usedPhotos(sources: PlanningSource[], images: ImageSlot[]): PlanningSource[] {
  // Photos of the product and photos of style count alike.
  const named = new Set(
    images.flatMap(({ reference_ids, style_ref_ids = [] }) => [...reference_ids, ...style_ref_ids]),
  );
  // Filtering the sources keeps their order, and a photo that several images name appears no more
  // often than in the sources. Main photos stay even if no image names them.
  return sources.filter(photo => isPrimary(photo) || named.has(photo.asset_id));
}
