/*
 * Finds out what an image is for by asking the nearest source first: the slot's own field, then
 * the design in its recipe, and for the role also the recipe itself. What none of them gives
 * becomes null, so callers find every key. The label for the seller builds on the same result.
 */
import { plainPurpose } from '../../contract/images/drawn-images.ts';
import { type ImageInProduction, KIND_NAMES } from '../../contract/images/planned-image.ts';
import { ROLE_LABELS } from '../design/sop-image-director/roles.ts';

/** What an image is for, as it was designed. */
export type SlotBinding = Record<
  'role' | 'role_label' | 'image_type' | 'persuasion_stage' | 'main_decision_task' | 'visual_dna_id',
  string | null
>;

export function slotBinding(
  slot: Omit<ImageInProduction, 'state' | 'prompt_bundle' | 'production'>,
): SlotBinding {
  const { recipe } = slot;
  const design = recipe?.design;
  const role = slot.role ?? design?.role ?? recipe?.role;
  return {
    role: role ?? null,
    role_label: slot.role_label ?? (role && ROLE_LABELS[role]) ?? null,
    image_type: slot.image_type ?? null,
    persuasion_stage: slot.persuasion_stage ?? design?.persuasion_stage ?? null,
    main_decision_task: slot.main_decision_task ?? design?.main_decision_task ?? null,
    visual_dna_id: slot.visual_dna_id ?? design?.visual_dna?.id ?? null,
  };
}

/** What an image is for, in the seller's words. */
export function labelOf(slot: Parameters<typeof slotBinding>[0]): string {
  // A SKU image is named by its kind, even when a role is recorded for it.
  if (slot.kind === 'sku') return KIND_NAMES.sku;
  return slotBinding(slot).role_label ?? slot.label ?? plainPurpose(slot);
}
