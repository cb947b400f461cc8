/*
 * Turns a slot and its attempt into the order for a provider. The attempt decides which reference
 * photos go along, so an image that is only fetched is asked for with the ids of its first
 * request. Current paths come from the order's input and travel beside those that the plan has
 * kept.
 */
import type { ProductionInput } from '../../contract/products/orders.ts';
import { sourceImages } from '../design/photos/sop-source-images.ts';
import type { ImageRequest } from '../providers/multi-link-image-provider/order-types.ts';
import { isPaidHere, isPart } from './image-state.ts';
import type { AttemptedSlot, ConnectorPlan } from './plan-fields.ts';

/** The seller may have moved the project folder since the plan was made. */
export function orderFor(plan: ConnectorPlan, slot: AttemptedSlot, input: ProductionInput): ImageRequest {
  const { kind, width, height, content_digest, attempt, prompt_bundle, reused_from } = slot;
  // What an earlier plan has paid for stands under its name.
  const { plan_id, slot_id } =
    isPaidHere(slot) || !reused_from ? { plan_id: plan.id, slot_id: slot.id } : reused_from;
  const ids = attempt.input_images.map(({ asset_id }) => asset_id);
  const places = sourceImages(input).map(({ asset_id, path }) => [asset_id, path]);
  return {
    request_id: attempt.id,
    profile_id: plan.profile.id,
    plan_id,
    slot_id,
    source_digest: content_digest,
    prompt: prompt_bundle?.prompt,
    kind,
    width,
    height,
    ...(isPart(slot) && { is_setting: true }),
    references: ids.flatMap(id => {
      // An id that the plan doesn't know yields an empty array, which flatMap drops, while
      // selected_reference_ids still names it.
      const photo = plan.references.find(reference => reference.id === id);
      return photo ? { asset_id: id, name: photo.name, path: photo.path, sha256: photo.sha256 } : [];
    }),
    reference_paths: Object.fromEntries(places),
    selected_reference_ids: ids,
  };
}
