import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { asList, isRecord } from '../../../contract/payload.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { only } from '../../../images/plans/fields.ts';
import { identityKeys } from '../../../images/plans/sop-image-plan-library/index.ts';
import { canonicalDigest } from '../../../platform/digest.ts';

/** What the seller can change in a draft, and in each of its images. */
const SETTINGS = [
  'material_selection',
  'style_references',
  'reference_mode',
  'style_primary_edits',
] as const satisfies (keyof ImageDraft)[];
const SLOT_FIELDS = ['id', 'copy', 'scene', 'reference_ids'] as const satisfies (keyof ImageSlot)[];

/** Of what the seller sees of the planned images. */
export function shownContent({ active_image_plan_id, operation_plan }: PreparationRecord): string {
  const images = operation_plan?.image_draft;
  return canonicalDigest({ active_image_plan_id, images: images && draftComparable(images) });
}

/** A draft without what says only when, and in which version, it was stored. */
export function draftComparable(draft: ImageDraft): Partial<ImageDraft> {
  const { revision, base_revisions, digest, stale_slot_ids = [], refresh_summary, ...content } = draft;
  for (const key of identityKeys) delete content[key];
  const { affected_slot_ids = [], failed = [] } = refresh_summary ?? {};
  return {
    ...content,
    ...(stale_slot_ids.length > 0 && { stale_slot_ids }),
    ...(affected_slot_ids.length + failed.length > 0 && { refresh_summary }),
  };
}

/** Of the seller's edits that came with a request for a new version. Undefined without any. */
export function saveAsDigest(patch: unknown): string | undefined {
  if (!isRecord(patch)) return undefined;
  const slots = (list: unknown) => asList(list).map(slot => isRecord(slot) && only(slot, SLOT_FIELDS));
  return canonicalDigest({
    ...only(patch, SETTINGS),
    images: slots(patch.images),
    deleted_images: slots(patch.deleted_images),
  });
}
