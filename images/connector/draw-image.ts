/*
 * Draws one image of a plan on this computer, checks it against the style of the stores and stores
 * it with a receipt. `drawSlotImage` picks the drawing by the slot's method, and each drawing
 * takes the same `Subject` and returns the bytes with its own part of the receipt. The file is
 * written first, then the slot. A `NeedsReviewError` from any step becomes a `Made` result, while
 * other errors go on to the caller. An image that waits for painted parts takes the same path as a
 * trial, but leaves no file.
 */
import type { DrawingMethod } from '../../contract/images/drawn-images.ts';
import type { ImageAsset } from '../../contract/images/making.ts';
import type { T1Recipe } from '../../contract/images/marketing-image.ts';
import {
  type ImageSlot,
  type PlanningSource,
  type SlotRecipe,
  stylePhotoId,
} from '../../contract/images/planned-image.ts';
import type { StoreStyleVisual } from '../../contract/images/store-styles.ts';
import type { ImageTransform, ProductionInput, ProductionRequest } from '../../contract/products/orders.ts';
import { bytesDigest, readUnchanged, writtenDigest } from '../../platform/digest.ts';
import { insideFolder, replaceFile } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { type PlanningContext, planningContext } from '../design/planning-context.ts';
import type { Draw, DrawnImage } from '../local/drawn-image.ts';
import { renderDetail } from '../local/sop-detail-image.ts';
import { renderT1 } from '../local/sop-marketing-template.ts';
import { renderM2 } from '../local/sop-marketing-v2.ts';
import { canBeCutOut, standardize } from '../local/sop-sku-standardize.ts';
import { applySkuStyle } from '../local/sop-sku-style-v2.ts';
import { standardizeHero } from '../local/sop-standard-hero.ts';
import { inspect } from '../local/sop-store-style-quality.ts';
import { resolveSceneRecipe } from '../local/sop-t1-scenes.ts';
import type { Connector } from './connector-options.ts';
import { heroPhoto, skuPhotos, skuPresentation } from './drawn-photo-and-text.ts';
import { pathOf } from './image-files.ts';
import { hasPassed, plannedImage, waitsForParts } from './image-state.ts';
import type { ConnectorPlan, ConnectorSlot, MadeSlot } from './plan-fields.ts';

/** What became of an image, and whether the others can go on. */
export type Made =
  | { state: 'made' }
  /** Only this image has a problem. `wasted`: it was paid just now all the same. */
  | { state: 'failed'; error: string; wasted: boolean }
  /** The others would meet the same, or nobody knows what has become of this one. */
  | { state: 'stopped'; error: string };

/** An image that is to be drawn, with all that it may show. */
interface Subject extends PlanningContext {
  /**
   * On a trial this is a copy without scenes, not the slot as the plan has it.
   */
  slot: ConnectorSlot;
  /** All images of the plan. */
  slots: ConnectorSlot[];
  input: ProductionInput;
  draw: Draw;
  /** How the stores want it. */
  style_visual?: StoreStyleVisual;
  output_directory: string;
  /** Its painted parts aren't there yet. */
  isTrial: boolean;
}

/** The drawn image, and what its receipt says of it. */
interface Drawing extends DrawnImage {
  photo?: PlanningSource;
  /**
   * These fields go over the common ones of the receipt and win where both have the same name.
   */
  asset?: Partial<ImageAsset>;
}

/**
 * As a `Record` this needs an entry for each `DrawingMethod`, so a new method has to be given its
 * drawing here.
 */
const DRAWINGS: Record<DrawingMethod, (subject: Subject) => Promise<Drawing>> = {
  local_sku_standardization: drawSku,
  local_standard_hero: drawHero,
  local_t1_template: drawCards,
  local_marketing_v2: async subject => ({
    ...(await renderM2({ ...subject, slot: plannedImage(subject.slot) })),
    photo: photoOf(subject),
    asset: { template_id: 'M2', recipe_version: 2, ...recipeMarks(subject) },
  }),
  // `behind` gives the same answer both times, so the receipt names the very background that was
  // drawn. Without a painted background the hash is undefined.
  local_detail_template: async subject => ({
    ...(await renderDetail({
      ...subject,
      recipe: subject.slot.recipe ?? {},
      number: subject.slot.order,
      background: behind(subject),
    })),
    photo: photoOf(subject),
    asset: {
      detail_type: subject.slot.recipe?.detail_type,
      ...recipeMarks(subject),
      background_sha256: behind(subject)?.sha256,
    },
  }),
};

/**
 * Draws an image from the product's own photo, and stores it. It costs nothing, so a failed one is drawn again. One whose painted
 * parts aren't there yet is only tried with photos in their places: nobody pays for parts of an image that can't be drawn.
 */
export async function drawSlotImage(
  plan: ConnectorPlan,
  slot: ConnectorSlot,
  { input, output_directory }: ProductionRequest,
  { plans, draw }: Connector,
): Promise<Made> {
  // The cast holds only for slots with a method that is drawn here. For any other there is no
  // entry in `DRAWINGS`, and the call below throws.
  const source = slot.production.method as DrawingMethod;
  // The look comes from the first profile alone, though the digest for the style check covers all
  // of them. Without a profile there is no style check.
  const style_visual = plan.style_profiles?.[0]?.visual;
  const isTrial = waitsForParts(slot);
  // Only the drawing sees the copy. `slot` keeps its scenes and cards for the real drawing later.
  const drawn = isTrial ? { ...slot, recipe: withoutScenes(slot.recipe), scene_cards: [] } : slot;
  try {
    const { bytes, analysis, transform, photo, asset } = await DRAWINGS[source]({
      ...planningContext(input),
      slot: drawn,
      slots: plan.slots,
      input,
      draw,
      style_visual,
      output_directory,
      isTrial,
    });
    // Trials are checked too, so a picture that doesn't suit the stores is found before its parts
    // are paid.
    const style_review =
      style_visual &&
      (await inspect({
        bytes,
        analysis,
        method: source,
        visual: style_visual,
        profile_digest: writtenDigest(plan.style_profiles),
      }));
    // Thrown rather than returned, so that the catch below records it like a problem of the
    // drawing itself, here with 'style_mismatch' as its code.
    if (style_review && !style_review.passed)
      throw new NeedsReviewError('图片不符合店铺风格，请换一张照片，或修改店铺风格', 'style_mismatch');
    // A trial's bytes are dropped. The slot goes back into the queue, and `scene_preflight`
    // records that the trial went well.
    if (isTrial) {
      const fine: Partial<ConnectorSlot> = { state: 'queued', error: undefined, failure_reasons: [] };
      await plans.changeSlot(plan.id, slot.id, { ...fine, scene_preflight: true });
      return { state: 'made' };
    }
    // The file comes before the slot. If the program stops in between, the plan names no picture
    // that isn't there, and the image is simply drawn again.
    await replaceFile(insideFolder(output_directory, pathOf(slot)), bytes);
    const { kind, order, width, height, sku_ids, image_type, recipe } = slot;
    // Optional parts are spread in only when they exist: with an empty `sku_ids`, for example, the
    // receipt has no such key.
    const made: ImageAsset = {
      kind,
      order,
      width,
      height,
      source,
      path: pathOf(slot),
      sha256: bytesDigest(bytes),
      ...(sku_ids.length > 0 && { sku_ids }),
      ...(photo && { source_asset_id: photo.asset_id, source_sha256: photo.sha256 }),
      ...(image_type && { image_type }),
      ...(recipe && { recipe }),
      ...asset,
      transform: transform as ImageTransform,
      ...(style_review && { style_review }),
    };
    // The slot doesn't have the new asset yet, so the question is put to a copy that has. If this
    // picture counts as passed, it is completed at once, otherwise it is only 'downloaded'.
    const state = hasPassed({ ...slot, asset: made }) ? 'completed' : 'downloaded';
    await plans.changeSlot(plan.id, slot.id, { state, asset: made, error: undefined, failure_reasons: [] });
    return { state: 'made' };
  } catch (error) {
    // Other errors say nothing about this image. They are passed on, and no state is written for
    // it.
    if (!(error instanceof NeedsReviewError)) throw error;
    // A timeout leaves the slot untouched, so it keeps its place for the next run. Any other
    // reason is written to the slot, and the remaining images can go on.
    const { message, analysis } = error;
    // The product's data are all right.
    if (analysis.reason === 'timeout')
      return { state: 'stopped', error: '图片没有画完，电脑可能正忙。请稍后继续做图' };
    const failure_reasons = [{ code: analysis.reason, reason: message }];
    await plans.changeSlot(plan.id, slot.id, { state: 'needs_review', error: message, failure_reasons });
    return { state: 'failed', error: message, wasted: false };
  }
}

/**
 * Works in two steps: the product is put into its standard form, then the result may take on the
 * colours of a style photo. The receipt names the product photo in both cases.
 */
async function drawSku({ slot, slots, input, sources, ...subject }: Subject): Promise<Drawing> {
  const { photo, version, presentation } = skuPresentation(plannedImage(slot), input);
  const { width, height } = slot;
  const bytes = await readPhoto(photo);
  // Asked for all images of the plan, not just this one. Otherwise one SKU could stand in a frame
  // and its neighbour without.
  const isFramed = await areSkusFramed(slots.map(plannedImage), input, subject.draw);
  const drawn = await standardize({
    ...subject,
    bytes,
    width,
    height,
    version,
    presentation,
    isFramed,
  });
  const style_id = stylePhotoId(input.style_references?.sku);
  const style = sources.find(({ asset_id }) => asset_id === style_id);
  // Colours are applied only if the chosen style photo is among the sources and the order has
  // content version 2. In all other cases the first step's result is final.
  if (!style || input.image_content_version !== 2) return { ...drawn, photo };
  const styled = await applySkuStyle({
    draw: subject.draw,
    bytes: drawn.bytes,
    style_bytes: await readPhoto(style),
    style_id: style.asset_id,
    style_sha256: style.sha256,
  });
  const { style_palette } = styled;
  // The palette is added to what the first step reported, so that both steps can be followed in
  // the receipt.
  return {
    bytes: styled.bytes,
    transform: { ...drawn.transform, style_palette_version: 2, style_palette },
    analysis: { ...drawn.analysis, style_palette },
    photo,
  };
}

/** Shoppers see all SKUs side by side. When one of them can't be cut out of its photo, all stand in frames. */
export async function areSkusFramed(
  images: ImageSlot[],
  input: ProductionInput,
  draw: Draw,
): Promise<boolean> {
  // The first photo that can't be cut out decides: if the second of three fails, the third isn't
  // looked at. With no photos the answer is false. Reading is handed over as a function, so a
  // photo is read only if `canBeCutOut` calls for it.
  for (const photo of skuPhotos(images, input))
    if (!(await canBeCutOut(draw, photo.sha256, () => readPhoto(photo)))) return true;
  return false;
}

async function drawHero({ slot, input, ...subject }: Subject): Promise<Drawing> {
  const photo = heroPhoto(plannedImage(slot), input);
  // A slot without a recipe leaves version and background undefined.
  const { width, height, recipe: { version, background } = {} } = slot;
  const drawn = await standardizeHero({
    ...subject,
    width,
    height,
    version,
    bytes: await readPhoto(photo),
    background: background as StoreStyleVisual['background'],
  });
  return { ...drawn, photo, asset: { recipe_version: 1 } };
}

async function drawCards(subject: Subject): Promise<Drawing> {
  const { slot, sources, output_directory } = subject;
  const own = slot.recipe as unknown as T1Recipe;
  // On a trial this list is empty, and the cards of the recipe have no `generation` any more.
  const scenes = (slot.scene_cards ?? []).map(({ scene_card, asset, review }) => {
    return { card_id: scene_card?.recipe.card_id ?? '', asset, review };
  });
  const resolved = await resolveSceneRecipe(own, scenes, sources, output_directory);
  // Taken from the resolved recipe, not from the slot's own, so the receipt names the pictures
  // that the cards are really drawn with.
  const card_sources = resolved.recipe.cards.map(({ card_id, asset_id, asset_sha }) => {
    return { card_id, asset_id, asset_sha };
  });
  return {
    ...(await renderT1({ ...subject, ...resolved })),
    photo: photoOf(subject),
    asset: { template_id: 'T1', recipe_version: 1, card_sources },
  };
}

/** The same image with photos on all its cards. */
function withoutScenes({ cards, ...recipe }: SlotRecipe = {}): SlotRecipe {
  // Only `generation` is taken off each card. A recipe without cards doesn't get an empty list,
  // and no recipe at all becomes an empty one.
  return { ...recipe, ...(cards && { cards: cards.map(({ generation: _, ...card }) => card) }) };
}

/** The painted background of a detail image. Any picture shows whether the product and its texts have room on it. */
function behind(subject: Subject): { path: string; sha256: string } | undefined {
  const { slot, output_directory, isTrial } = subject;
  if (slot.recipe?.visual?.mode !== 'ai_background') return undefined;
  if (isTrial) return photoOf(subject);
  // Reached only when `waitsForParts` has said no. The cast relies on that: the painted background
  // must have its asset by now.
  const { path, sha256 } = (slot.detail_visual as MadeSlot).asset;
  return { path: insideFolder(output_directory, path), sha256 };
}

function photoOf({ slot: { recipe }, sources }: Subject): PlanningSource | undefined {
  // May find nothing. The receipt then has neither `source_asset_id` nor `source_sha256`.
  return sources.find(({ asset_id }) => asset_id === recipe?.primary_asset_id);
}

function recipeMarks({ slot: { recipe, fact_ids } }: Subject): Partial<ImageAsset> {
  // The digest covers the recipe as drawn. On a trial it would be that of the stripped copy, but a
  // trial stores no receipt.
  return { recipe_digest: writtenDigest(recipe), fact_ids };
}

async function readPhoto({ path, sha256, name }: PlanningSource): Promise<Buffer> {
  // The bytes must still match the hash from the sources, because the receipt names that hash as
  // the origin of the picture.
  const bytes = await readUnchanged(path, sha256);
  if (!bytes) throw refuse(`“${name}”已被改动或删除，请到“基础资料”重新添加这张照片`);
  return bytes;
}
