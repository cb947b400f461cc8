import { areDesigned, plainPurpose } from '../../../../contract/images/drawn-images.ts';
import { hasOneclickImages } from '../../../../contract/images/oneclick-adoption.ts';
import type { ImageDraft } from '../../../../contract/images/plan-draft.ts';
import { type ImageSlot, isWaiting, KIND_NAMES } from '../../../../contract/images/planned-image.ts';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { sellerText } from '../../../../contract/seller-texts/index.ts';
import { hasPlan } from '../../generate-plan.ts';
import { imageOrder } from '../../image-source.ts';
import type { ProductState } from '../../open-product/index.ts';
import { editedDraft, SUITE_PLACE } from '../edit-planned-images.ts';
import { isOrderCurrent } from '../order-still-fits.ts';

/** Something that planned images lack, and where the seller settles it. */
export interface OpenPoint {
  /** An image that only waits doesn't keep the others from being made. */
  kind: 'error' | 'open' | 'waiting';
  text: string;
  /** Those that it is about. Each says what it waits for. */
  images: ImageSlot[];
  way?: WayOut;
}

export type WayOut =
  | { label: '选择照片'; skus: string[] }
  | { label: '选主照片'; fold: 'photos' }
  | { label: '去选类目'; page: 'plan-basic' }
  | { label: '补充资料'; page: 'plan-basic'; facts: string[] }
  | { label: '修改SKU'; page: 'plan-copy'; sku?: string }
  | { label: '修改文字'; image: string };

/** Why an image can't be made yet, in the words of its frame. */
export type Lack = '缺照片' | '缺资料' | '文字待改' | '待更新';

export function lackOf(
  { id, needs_input, needs_processing, needs_refresh }: ImageSlot,
  { image_support }: Pick<ImageDraft, 'image_support'>,
): Lack | undefined {
  if (needs_input) {
    const reason = image_support?.missing_reasons.find(({ slot_id }) => slot_id === id);
    return reason?.code === 'sku_source_missing' ? '缺照片' : '缺资料';
  }
  if (needs_processing) return '文字待改';
  return needs_refresh ? '待更新' : undefined;
}

/** What is missing in the planned images, the most important first. */
export function openPoints(state: Pick<ProductState, 'job' | 'unsaved' | 'outcomes'>): OpenPoint[] {
  const draft = editedDraft(state);
  if (!draft) return [];
  const { kind, text = '' } = state.outcomes[SUITE_PLACE] ?? {};
  const failed: OpenPoint[] = kind === 'error' ? [{ kind, text, images: [] }] : [];
  // Images that were handed over are made as they are, and a listing that has its images lacks nothing.
  if (draft.state === 'promoted' || areDelivered(state)) return failed;
  return [
    ...failed,
    ...withoutMainPhoto(draft),
    ...withoutCategory(state.job),
    ...withoutKind(draft, state.job),
    ...outdated(draft),
    ...waiting(draft),
  ];
}

function areDelivered(state: Pick<ProductState, 'job' | 'unsaved'>): boolean {
  const order = state.job && imageOrder(state.job);
  return order?.state === 'completed' && isOrderCurrent(state);
}

function withoutMainPhoto({ material_selection }: ImageDraft): OpenPoint[] {
  if (material_selection.primary_asset_id) return [];
  const text = '还没有主照片，图片都照着它做';
  return [{ kind: 'open', text, images: [], way: { label: '选主照片', fold: 'photos' } }];
}

/** The category decides which certificates the images come with. Often the product's plan brings it. */
function withoutCategory(job: ProductState['job']): OpenPoint[] {
  if (!job || !hasPlan(job) || categoryNames(job.form).every(Boolean)) return [];
  const text = '还没有选类目，选好才能开始做图';
  return [{ kind: 'open', text, images: [], way: { label: '去选类目', page: 'plan-basic' } }];
}

function outdated(draft: ImageDraft): OpenPoint[] {
  const { images, refresh_failures: failures = [] } = draft;
  // The others follow within a moment.
  const old = images.filter(({ id }) => failures.some(({ slot_id }) => slot_id === id));
  // None of them can be planned without a main photo, and that is said already.
  if (old.length === 0 || !draft.material_selection.primary_asset_id) return [];
  const reason = failures[0]?.reason;
  const text = `${subject(old)}没能跟上商品资料的变化${reason ? `：${sellerText(reason)}` : ''}`;
  return [{ kind: 'open', text, images: old }];
}

/** What this image lacks. */
export function openPointOf(image: ImageSlot, draft: ImageDraft): OpenPoint | undefined {
  const alone = { ...draft, images: [image] };
  return [...outdated(alone), ...waiting(alone)][0];
}

/** Images that can't be made yet, together when the same settles them. Only designed ones are made without each other. */
function waiting(draft: ImageDraft): OpenPoint[] {
  const point = (images: ImageSlot[], lack: string, way: WayOut): OpenPoint[] => {
    const [kind, effect] = areDesigned(draft)
      ? (['waiting', images.length > 1 ? '先不做' : '这张先不做'] as const)
      : (['open', '补好才能开始做图'] as const);
    return images.length > 0 ? [{ kind, text: `${subject(images)}${lack}，${effect}`, images, way }] : [];
  };
  const lacking = (lack: Lack) => draft.images.filter(image => lackOf(image, draft) === lack);
  const [skus, others] = partition(lacking('缺资料'), ({ kind }) => kind === 'sku');
  const photos = lacking('缺照片');
  const skusWithoutPhoto = photos.flatMap(({ sku_ids }) => sku_ids);
  return [
    ...point(photos, '缺照片', { label: '选择照片', skus: skusWithoutPhoto }),
    ...point(others, '缺资料', supplyFacts(others)),
    ...point(skus, '缺规格资料', { label: '修改SKU', page: 'plan-copy', sku: skus[0]?.sku_ids[0] }),
    ...lacking('文字待改').flatMap(image =>
      point([image], '的文字要改', { label: '修改文字', image: image.id }),
    ),
  ];
}

/** A listing needs a main image and a detail image. Without one of each that can be made, none is ordered. */
function withoutKind(draft: ImageDraft, job: ProductState['job']): OpenPoint[] {
  return (['main', 'detail'] as const).flatMap((needed): OpenPoint[] => {
    const own = draft.images.filter(({ kind }) => kind === needed);
    // Main images that were made with one click are in the listing already.
    const isElsewhere = needed === 'main' && own.length === 0 && job && hasOneclickImages(job.preparation);
    const isReady = isElsewhere || own.some(image => !isWaiting(image));
    const text = `还没有可以制作的${KIND_NAMES[needed]}`;
    return isReady ? [] : [{ kind: 'open', text, images: [], way: supplyFacts(own) }];
  });
}

/** Leads to the facts, with the names of those that the images ask for: "写一种“用途”，或…". */
function supplyFacts(images: ImageSlot[]): WayOut {
  const asked = images.map(({ needs_processing = '' }) => /^缺少.*?“(.+?)”/.exec(needs_processing)?.[1]);
  return {
    label: '补充资料',
    page: 'plan-basic',
    facts: [...new Set(asked.filter(name => name !== undefined))],
  };
}

function partition<T>(all: T[], belongs: (one: T) => boolean): [T[], T[]] {
  return [all.filter(belongs), all.filter(one => !belongs(one))];
}

function subject(images: ImageSlot[]): string {
  const [first, ...others] = images;
  if (!first || others.length > 0) return `${images.length} 张图片`;
  const name = first.kind === 'sku' ? first.copy : (first.role_label ?? plainPurpose(first));
  return `“${name || KIND_NAMES[first.kind]}”`;
}
