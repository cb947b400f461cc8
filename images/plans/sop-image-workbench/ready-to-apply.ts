/*
 * Three checks that let a draft pass by returning nothing, or stop it by throwing a refusal with a
 * message for the seller. They ask in turn whether there is a plan, whether it still matches the
 * product, and whether its images can be made. Within each check the first failing condition
 * decides the message, so the order of the conditions matters. None of them assigns to the draft
 * it is given.
 */
import type { ImageDraft } from '../../../contract/images/plan-draft.ts';
import type { ContentBundle, ImageSlot } from '../../../contract/images/planned-image.ts';
import { refuse } from '../../../platform/refusal.ts';
import {
  type EvidenceData,
  validateBundle as validateContents,
} from '../../design/sop-image-content-v2/index.ts';
import { validateBundle as validateDesigns } from '../../design/sop-image-director/index.ts';
import { imageData, type PlannedProduct, sellingPointsOf, skusOf } from '../planned-product.ts';
import { orderableImages } from './orderable-images.ts';
import { markDraftStale } from './outdated-images.ts';
import { projectSources } from './photos-in-plan.ts';
import { isDrawnAlone } from './photos-of-one-image.ts';
import { deliveredContract } from './removed-images.ts';
import { isFinished, waitingReason } from './waiting-images.ts';

const OUTDATED = '图片内容来源已变化，受影响图片正在自动更新规划；请处理仍缺少的资料后重试';

/** Refuses a draft that has nothing to make yet. */
export function checkPlanned({ material_selection, images }: ImageDraft): void {
  if (!material_selection.primary_asset_id) throw refuse('请先选择一张真实产品规划主图');
  if (images.length === 0) throw refuse('请先生成图片规划');
}

/** The seller pays for the images. So they must be those that the seller has seen. */
export function checkSeen(product: PlannedProduct, draft: ImageDraft): void {
  const { stale_slot_ids = [] } = markDraftStale(product, draft);
  // A SKU without an image has no slot that could be marked stale, so it is looked for separately.
  if (stale_slot_ids.length === 0 && hasAllSkus(product, draft)) return;
  if (isFinished(draft)) throw refuse('商品资料有改动，请先点“创建新的图片规划版本”');
  // Reading the plan again doesn't help when an image can't be updated by itself.
  throw refuse(draft.refresh_failures?.[0]?.reason ?? OUTDATED);
}

/** Refuses a draft whose images can't be made. Only designed ones don't need each other. */
export function checkComplete(product: PlannedProduct, draft: ImageDraft): void {
  const { material_selection, images, style_references } = draft;
  const isDesigned = draft.image_system_version === 2;
  // The contract leaves out what the seller has removed, so a designed suite isn't measured
  // against the counts from before the removal.
  const delivered = { ...draft, count_contract: deliveredContract(draft) };
  const due = isDesigned ? orderableImages(delivered) : delivered;

  const waiting = waitingReason(due.images);
  if (waiting) throw refuse(waiting);
  if (!isDesigned && images.filter(slot => slot.image_type === 'standard_hero').length !== 2)
    throw refuse('标准主图要正好两张，请恢复已删除的标准主图');
  // `needs_input` is either `true`, which gets the general message, or a text that is itself the
  // message.
  const lacking = due.images.find(slot => slot.needs_input)?.needs_input;
  if (lacking) throw refuse(lacking === true ? '请先补充该图片所需的真实素材' : lacking);
  if (due.images.some(slot => slot.needs_refresh)) throw refuse(OUTDATED);

  const context: Required<EvidenceData> = {
    ...imageData(product),
    sources: projectSources(product.sources, { ...material_selection, images, style_references }),
    selling_points: sellingPointsOf(product),
  };
  if (isDesigned) validateDesigns(due, context);
  else {
    const mainPhotos = context.sources.filter(({ role }) => role === 'product_primary');
    const isShown = ({ reference_ids }: ImageSlot) =>
      mainPhotos.some(({ asset_id }) => reference_ids.includes(asset_id));
    // One main photo among an image's references is enough. Without any main photo, a single image
    // drawn alone is enough to refuse the draft.
    if (!images.filter(isDrawnAlone).every(isShown))
      throw refuse('标准主图要照着主照片做，请换一张照片，或把所选照片的用途改为“主照片”');
    validateContents(draft as ContentBundle, context);
  }
}

function hasAllSkus(product: PlannedProduct, { images }: ImageDraft): boolean {
  // Only images of kind `sku` count. With SKUs a and b and one such image for a, `shown` holds a
  // alone and the result is false; a product without SKUs gives true.
  const shown = new Set(images.flatMap(({ kind, sku_ids }) => (kind === 'sku' ? sku_ids : [])));
  return skusOf(product).every(({ id }) => shown.has(id));
}
