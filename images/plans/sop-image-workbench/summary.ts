/*
 * Recomputes what a draft derives from its images: the items of the detail plan, the counts of
 * planned and usable images, and the reasons why some wait. `syncBundle` reads `images` and
 * returns a new draft, leaving the one it was given unchanged. It has to run again after the
 * images change, or the counts and reasons go on describing the earlier ones.
 */
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import {
  type ImageSlot,
  type ImageSupport,
  isWaiting,
  type MissingReason,
} from '../../../contract/images/planned-image.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { supportOf } from '../../design/sop-image-content-v2/index.ts';
import { validateCounts } from '../../design/sop-image-director/index.ts';
import { lacksSkuPhoto } from './waiting-images.ts';

/** Brings what a draft says about all of its images in line with them: the detail plan, and how many can be made. */
export function syncBundle(draft: ImageDraft, form: DraftForm): ImageDraft {
  // A draft without a content version comes back as the same object, with its counts unchecked.
  if (!draft.image_content_version) return draft;
  const { images, deleted_images, count_contract, image_support } = draft;
  const isDesigned = draft.image_system_version === 2;
  if (isDesigned && count_contract)
    validateCounts(count_contract, [...images, ...deleted_images], '图片草稿');

  // The layout's own reasons say which images it couldn't plan at all.
  const unplanned = (image_support?.missing_reasons ?? []).filter(({ slot_id }) => !slot_id);
  // The order of the spreads matters: fresh counts replace the old ones, and `missing_reasons`
  // comes last so that neither spread can override it. Reasons with a `slot_id` are dropped and
  // built again from the images that wait now, so a second run adds no duplicates.
  return {
    ...withDetailItems(draft),
    image_support: {
      ...image_support,
      ...(isDesigned ? designedSupport(images) : supportOf(images, form.skus?.length ?? 0)),
      missing_reasons: [...unplanned, ...images.filter(isWaiting).map(missingReason)],
    },
  };
}

/** The detail plan has the same detail images as the plan itself. */
export function withDetailItems<Plan extends Partial<Pick<ImageDraft, 'images' | 'detail_plan'>>>(
  plan: Plan,
): Plan {
  const { images = [], detail_plan } = plan;
  // A plan without a detail plan doesn't get one here, even if it has detail images.
  if (!detail_plan) return plan;
  const items = images.filter(({ kind }) => kind === 'detail');
  const current: Pick<ImageDraft, 'detail_plan'> = { detail_plan: { ...detail_plan, items } };
  return { ...plan, ...current };
}

/**
 * The target is the number of images present, including those that wait. With two standard images
 * and three other main ones, one of which waits, `standard` is 2 of 2 and `marketing` 2 of 3.
 */
function designedSupport(images: ImageSlot[]): Omit<ImageSupport, 'missing_reasons'> {
  const group = (belongs: (image: ImageSlot) => boolean) => {
    const members = images.filter(belongs);
    return {
      target: members.length,
      supported_count: members.filter(image => !isWaiting(image)).length,
    };
  };
  return {
    standard: group(({ image_type }) => image_type === 'standard_hero'),
    marketing: group(({ kind, image_type }) => kind === 'main' && image_type !== 'standard_hero'),
    detail: group(({ kind }) => kind === 'detail'),
    sku: group(({ kind }) => kind === 'sku'),
  };
}

function missingReason(slot: ImageSlot): MissingReason {
  const { id, kind, sku_ids, needs_input, needs_processing } = slot;
  const code = lacksSkuPhoto(slot) ? 'sku_source_missing' : 'sku_specification_missing';
  const missing: Required<Pick<MissingReason, 'slot_id' | 'kind' | 'reason'>> = {
    slot_id: id,
    kind,
    reason: needs_processing || '对应图片资料待补充',
  };
  // The SKU and the code are added just for a SKU image that needs input. Any other image gives
  // the bare reason, and the code worked out above goes unused.
  return kind === 'sku' && needs_input ? { ...missing, sku_id: sku_ids[0], code } : missing;
}
