import { isDeepStrictEqual } from 'node:util';
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import { type ImageSlot, isWaiting } from '../../../contract/images/planned-image.ts';
import { isSameCopy } from '../../../contract/images/texts.ts';
import { generalFacts } from '../../../contract/products/confirmed-facts.ts';
import { Refusal } from '../../../platform/refusal.ts';
import { contentType, type EvidenceData, validateSlot } from '../../design/sop-image-content-v2/index.ts';
import { belongsTo } from '../../design/sop-image-director/index.ts';
import { styleDomainOf } from '../../design/style-domain.ts';
import { imageData, type PlannedProduct, sellingPointsOf } from '../planned-product.ts';
import { plannedContents } from './build-draft.ts';
import { usablePhotos } from './photos-in-plan.ts';
import { boundPhotos, isDrawnAlone, mainPhotoOf } from './photos-of-one-image.ts';
import { currentValues } from './planned-values.ts';
import { currentPrompts } from './prompt-digests.ts';
import { plannedText } from './typed-texts.ts';
import { isFinished } from './waiting-images.ts';

/** What an image needs, from the greatest update to the smallest. */
export type Update =
  /** It shows what isn't so any more. */
  | 'plan'
  /** It waits for material that may be there now. */
  | 'fill'
  /** The seller has typed a text or chosen a photo for it. */
  | 'edit'
  /** Only what the image model is told has changed. */
  | 'prompt';

/** A draft with a mark on each image that doesn't fit the product any more. */
export function markDraftStale(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  const updateOf = neededUpdates(product, draft);
  const images = draft.images.map(slot => withMark(slot, updateOf(slot) !== undefined));
  const stale_slot_ids = images.filter(slot => slot.needs_refresh).map(({ id }) => id);
  return { ...draft, images, stale_slot_ids };
}

export function withMark(slot: ImageSlot, isStale: boolean): ImageSlot {
  if (Boolean(slot.needs_refresh) === isStale) return slot;
  const { needs_refresh: _, ...unmarked } = slot;
  return isStale ? { ...slot, needs_refresh: true } : unmarked;
}

/** Tells which update an image needs, if any. What all images share is prepared once. */
export function neededUpdates(
  product: PlannedProduct,
  draft: ImageDraft,
): (slot: ImageSlot) => Update | undefined {
  const current = currentValues(product.preparation, product.form);
  const usable = new Set(usablePhotos(product, draft).map(({ asset_id }) => asset_id));
  const hasNewContents = contentsChanged(product, draft);
  // The seller has just brought back the others. Much may have been told since they were removed.
  const knownToWait = new Set(draft.image_support?.missing_reasons?.map(({ slot_id }) => slot_id));
  const isWhole = completenessCheck(product, draft);
  const isDrawnAsNow = templateCheck(product, draft);
  const hasNewPrompt = promptCheck(product, draft);

  return slot => {
    if (isFinished(slot)) return undefined;
    const isCurrent =
      (slot.source_refs ?? []).every(reference => current(reference) === reference.digest) &&
      boundPhotos(slot).every(id => usable.has(id)) &&
      followsSettings(slot, draft) &&
      saysWhatIsMissing(slot) &&
      isWhole(slot) &&
      isDrawnAsNow(slot);
    if (!isCurrent) return 'plan';
    if (isWaiting(slot) && (hasNewContents || !knownToWait.has(slot.id))) return 'fill';
    if (isEdited(slot)) return 'edit';
    return hasNewPrompt(slot) ? 'prompt' : undefined;
  };
}

/** An image that waits for material may be possible now. */
function contentsChanged(product: PlannedProduct, draft: ImageDraft): boolean {
  const { facts, content_sources, sku_display } = plannedContents(product, draft);
  return (
    !isDeepStrictEqual(facts, draft.facts) ||
    content_sources.selling_points !== draft.content_sources.selling_points ||
    sku_display.digest !== draft.sku_display.digest
  );
}

/** A size that is told later belongs on the image with the other sizes. */
function completenessCheck(product: PlannedProduct, draft: ImageDraft): (slot: ImageSlot) => boolean {
  const known = new Set(draft.facts.map(({ id }) => id));
  const added = generalFacts(imageData(product)).filter(({ id }) => !known.has(id));
  return slot => {
    const { recipe, role, manual } = slot;
    if (!recipe?.design || !role || manual || isWaiting(slot)) return true;
    return !added.some(fact => belongsTo(role, fact));
  };
}

/** The main photo, the styles and the SKUs' photos are chosen for all images. */
function followsSettings(slot: ImageSlot, draft: ImageDraft): boolean {
  const { primary_asset_id, sku_bindings } = draft.material_selection;
  const { recipe = {}, style_ref_ids = recipe.style_ref_ids ?? [], kind, sku_ids } = slot;
  const styles = isDrawnAlone(slot) ? [] : draft.style_references[styleDomainOf(slot)].asset_ids;
  if (!isDeepStrictEqual(style_ref_ids, styles)) return false;

  const hasMainPhoto = mainPhotoOf(slot) === primary_asset_id;
  if (kind !== 'sku') return hasMainPhoto;
  const photo = sku_bindings[sku_ids[0] ?? ''];
  if (recipe.design) return hasMainPhoto && (recipe.primary_asset_id ?? undefined) === photo;
  return photo ? slot.reference_ids.includes(photo) : Boolean(slot.needs_input);
}

/** The texts of an image that a template draws come from all of the data, so they can change without any of its own. */
function templateCheck(product: PlannedProduct, draft: ImageDraft): (slot: ImageSlot) => boolean {
  if (draft.image_system_version === 2) return () => true;
  const context: Required<EvidenceData> = {
    ...imageData(product),
    sources: usablePhotos(product, draft),
    selling_points: sellingPointsOf(product),
  };
  const { style_references } = draft;
  return slot => {
    if (!contentType(slot.recipe ?? {})) return true;
    // What the seller has typed and chosen since doesn't make the plan of the image outdated.
    const planned: ImageSlot = { ...slot, copy: plannedText(slot), reference_ids: boundPhotos(slot) };
    try {
      return validateSlot(planned, { ...context, style_references });
    } catch (error) {
      if (error instanceof Refusal) return false;
      throw error;
    }
  };
}

/** The reason goes when the seller types something, and has to come back with the old text. */
function saysWhatIsMissing({ needs_input, needs_processing }: ImageSlot): boolean {
  return needs_input !== true || needs_processing !== undefined;
}

/** Whether the seller has typed a text or chosen a photo that the image wasn't planned with yet. */
function isEdited(slot: ImageSlot): boolean {
  const hasOtherText = !slot.needs_processing && !isSameCopy(slot.copy, plannedText(slot));
  return hasOtherText || !isDeepStrictEqual(slot.reference_ids, boundPhotos(slot));
}

function promptCheck(product: PlannedProduct, draft: ImageDraft): (slot: ImageSlot) => boolean {
  if (!draft.image_content_version) return () => false;
  const promptOf = currentPrompts(draft, product);
  return slot => {
    try {
      return promptOf(slot).prompt_digest !== slot.prompt_bundle?.prompt_digest;
    } catch {
      return true;
    }
  };
}
