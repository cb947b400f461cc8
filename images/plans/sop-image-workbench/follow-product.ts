import type { ImageDraft, RefreshFailure } from '../../../contract/images/plan-draft.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { SQUARE } from '../../../contract/images/sizes.ts';
import { type PlannedProduct, skusOf } from '../planned-product.ts';
import { LIMITS } from '../sop-image-plan-capacity.ts';
import { draftDigest, plannedContents } from './build-draft.ts';
import { businessCountContract } from './designed-images.ts';
import { presentSelection } from './main-and-sku-photos.ts';
import { renewImages } from './replan-images.ts';
import { settledStyles } from './style-photos.ts';
import { syncBundle } from './summary.ts';
import { isFinished } from './waiting-images.ts';

/**
 * Brings a draft in line with the product as it is now. Only images that don't fit any more change, and what the seller
 * has typed and chosen stays. Gives back the same draft when nothing changes.
 */
export function reconcileDraft(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  if (isFinished(draft)) return draft;
  const updated = withCurrentImages(product, draft);
  const contents = plannedContents(product, draft);
  const result = syncBundle({ ...updated, ...contents }, product.form);
  const digest = draftDigest(result);
  return digest === draft.digest ? draft : { ...result, digest };
}

/** The same only for the images, without what the draft says about all of them. */
export function withCurrentImages(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  const present = withPresentSettings(product, draft);
  const followed = withImagesOfSkus(product, present);
  const conflicts = skuConflicts(present, followed);
  return renewImages(product, conflicts.length > 0 ? present : followed, conflicts);
}

/** Photos and SKUs that the product hasn't any more can't be selected. */
export function withPresentSettings(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  const material_selection = presentSelection(product, draft);
  const present: ImageDraft = { ...draft, material_selection };
  return { ...present, ...settledStyles(product, present) };
}

/** Why the images can't follow the product's SKUs. The seller has to decide. */
function skuConflicts({ images }: ImageDraft, followed: ImageDraft): RefreshFailure[] {
  const report = (slots: ImageSlot[], reason: string) => slots.map(({ id }) => ({ slot_id: id, reason }));
  const most = LIMITS.max_slots;
  if (followed.images.length > most && followed.images.length > images.length)
    return report(
      images.filter(({ kind }) => kind === 'sku'),
      `加上新SKU的图片，共 ${followed.images.length} 张，一个图片规划最多 ${most} 张。请减少SKU`,
    );
  return report(
    images.filter(slot => isFinished(slot) && !followed.images.includes(slot)),
    'SKU已从当前事实源移除；已保留人工或历史成果，请创建新的图片规划',
  );
}

/** Each SKU has one image. That of a new SKU is empty until it is planned. */
function withImagesOfSkus(product: PlannedProduct, draft: ImageDraft): ImageDraft {
  // The images of an empty plan are still to come.
  if (!draft.image_content_version) return draft;
  const skus = skusOf(product);
  const isPresent = (id: string) => skus.some(sku => sku.id === id);
  const shown = new Set(draft.images.flatMap(({ kind, sku_ids }) => (kind === 'sku' ? sku_ids : [])));
  const added = skus.filter(({ id }) => !shown.has(id));
  const images = [
    ...draft.images.filter(({ kind, sku_ids }) => kind !== 'sku' || sku_ids.every(isPresent)),
    ...added.map(({ id }) =>
      unplannedImage({
        id: `sku-${id}`,
        kind: 'sku',
        order: skus.findIndex(sku => sku.id === id) + 1,
        sku_ids: [id],
      }),
    ),
  ];
  const contract = businessCountContract(product, draft.count_contract);
  const isSameContract = contract?.source.digest === draft.count_contract?.source.digest;
  return {
    ...draft,
    images,
    ...(contract &&
      draft.count_contract &&
      !isSameContract &&
      ({ count_contract: contract } satisfies Partial<ImageDraft>)),
  };
}

/** An image of which no more is known than the given fields. It is planned as soon as its draft is reconciled. */
export function unplannedImage(known: Partial<ImageSlot>): ImageSlot {
  return {
    id: '',
    kind: 'main',
    order: 1,
    ...SQUARE,
    sku_ids: [],
    copy: '',
    scene: '',
    fact_ids: [],
    reference_ids: [],
    source_refs: [],
    ...known,
  };
}
