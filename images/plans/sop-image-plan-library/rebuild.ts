import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import type { ImagePlanConfig } from '../../../contract/images/saved-plans.ts';
import type { PlannedProduct } from '../planned-product.ts';
import {
  buildDraft,
  draftDigest,
  reconcileDraft,
  syncBundle,
  unplannedImage,
  validateDraft,
} from '../sop-image-workbench/index.ts';
import type { SavedSlot } from './stored-version.ts';

/**
 * Plans a saved version again for the product as it is now. The images keep their order and all that the seller has made of
 * them, and removed images stay removed.
 */
export function rebuild(product: PlannedProduct, config: ImagePlanConfig): ImageDraft {
  const { version: _, images, deleted_images, ...settings } = config;
  const saved = [...images, ...deleted_images];
  const { source_bindings, ...empty } = buildDraft(product, { images: [], ...settings });
  // Some photos may be newer than the version.
  const before: ImageDraft = { ...empty, source_bindings: [], images: saved.map(unplanned) };
  const planned: ImageDraft = { ...reconcileDraft(product, before), source_bindings };
  const edited = reconcileDraft(product, { ...planned, images: withTypedTexts(planned.images, saved) });

  const removed = new Set(deleted_images.map(({ id }) => id));
  const { refresh_failures: failed = [] } = edited;
  const draft = syncBundle(
    {
      ...edited,
      images: edited.images.filter(({ id }) => !removed.has(id)),
      deleted_images: edited.images.filter(({ id }) => removed.has(id)),
      refresh_summary: { affected_slot_ids: failed.map(({ slot_id }) => slot_id), failed },
    },
    product.form,
  );
  const rebuilt: ImageDraft = { ...draft, digest: draftDigest(draft) };
  validateDraft(rebuilt, product);
  return rebuilt;
}

/** By its text, an image finds the same place in the new plan again. One that the seller has typed comes later. */
function unplanned({ manual, copy = '', ...saved }: SavedSlot): ImageSlot {
  return unplannedImage({ ...saved, copy: manual ? '' : copy });
}

/** The images with what the seller has typed for them, as if that happened now. */
function withTypedTexts(images: ImageSlot[], saved: SavedSlot[]): ImageSlot[] {
  const typed = new Map(saved.map(({ id, manual, copy }) => [id, manual ? copy : undefined]));
  return images.map((slot): ImageSlot => {
    const copy = typed.get(slot.id);
    if (copy === undefined) return slot;
    const { needs_processing: _, ...ready } = slot;
    return { ...ready, copy, manual: true };
  });
}
