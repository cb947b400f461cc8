import { IMAGE_KINDS, KIND_NAMES } from '../../contract/images/planned-image.ts';
import type { Draft, DraftAsset, DraftSku } from '../../contract/listings/drafts.ts';
import { listedPhotoOfSku } from '../../contract/products/photos.ts';
import { keepsImages } from '../../contract/products/plan.ts';
import { type CheckIssue, isFault } from '../../contract/readiness/index.ts';
import { SKU_FAULTS } from '../../contract/readiness/skus.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { hasFinishedImages, type ImageProgress, imageProgress } from '../plan/image-progress.ts';
import type { PlannedJob } from '../plan/open-product/index.ts';
import { photoStep, skusWithMainPhoto } from '../plan/photos/skus-without-photo.ts';
import { missingImages } from '../plan/plan-editor/listing-progress.ts';
import { isAdoptionOutdated } from '../plan/plan-editor/shown-plan.ts';
import type { Found, ListingStep } from './steps-before-publishing.ts';

export const IMAGES = { key: 'images', name: '商品图片' } as const;

/** Until the images that others make are delivered, the seller can take the product's photos. */
export function orOwnImages(job: PlannedJob, step: ListingStep): ListingStep {
  if (step.state === 'done' || hasOwnImages(job)) return step;
  return { ...step, ways: [...(step.ways ?? []), 'own'] };
}

/** What the seller settles in the plan. Until then, the images can't be ordered, and nothing else is prepared either. */
export function photosFirst(job: PlannedJob): ListingStep | undefined {
  if (hasOwnImages(job) || imageProgress(job)) return undefined;
  const step = { ...IMAGES, state: 'open' } as const;
  const need = photoStep(job);
  if (need) return { ...step, text: '还要选照片', need, ways: ['photos'] };
  if (!isAdoptionOutdated(job.preparation.operation_plan ?? {})) return undefined;
  return {
    ...step,
    text: '照片有改动',
    need: '采用后照片或资料有改动，请重新采用方案',
    ways: ['adopt'],
  };
}

export function imageStep({ job, draft, hints, issues }: Found): ListingStep {
  const step = IMAGES;
  const { preparation } = job;
  const { image_layers: layers, listing_handoff: handoff } = preparation;
  if (issues.length === 0 && handoff?.ready && !handoff.publish_ready && handoff.reason)
    return {
      ...step,
      state: 'open',
      text: '图片待处理',
      need: sellerText(handoff.reason),
      ways: ['plan-images'],
    };
  if (issues.length === 0) return { ...step, state: 'done', text: imagesText(job, draft) };
  if (hasOwnImages(job))
    return {
      ...step,
      state: 'open',
      text: `还缺：${missingImages(issues)}`,
      need: `还缺：${missingImages(issues)}`,
      hints: hints.filter(hint => isFault(hint) && isAboutImages(hint)),
    };
  if (layers?.plan.count === 0)
    return { ...step, state: 'open', text: '没有规划图片', need: '方案里没有规划图片，请改用自己的图' };
  const count = layers?.plan.count ?? 0;
  const progress = imageProgress(job);
  if (progress) return { ...step, ...progressStep(progress) };
  const text = hasFinishedImages(job) ? '准备时安排更新' : `准备时安排 ${count} 张`;
  return { ...step, state: 'next', text, task: 'prepare' };
}

function imagesText(job: PlannedJob, draft: Draft): string {
  const images = usedImages(draft);
  // They may look different. The seller can still give them another image in the table below.
  const alike = skusShownWithMainPhoto(job, draft).length;
  if (alike > 0) return `${alike} 个SKU先用主照片`;
  // Photos that are main and detail images at the same time count once.
  const photos = new Set(images.map(({ sha256 }) => sha256));
  return areAllPhotos(job, draft) ? `用你的 ${photos.size} 张照片` : countsText(images);
}

/** Such as "主图 18 · 详情图 9 · SKU图 2". */
function countsText(images: DraftAsset[]): string {
  return IMAGE_KINDS.map(kind => [
    KIND_NAMES[kind],
    images.filter(({ category }) => category === kind).length,
  ])
    .filter(([, count]) => count !== 0)
    .map(counted => counted.join(' '))
    .join(' · ');
}

/** The SKUs that look like another one, unless the seller has chosen their image. */
function skusShownWithMainPhoto(job: PlannedJob, { form, assets }: Draft): DraftSku[] {
  const photoOf = listedPhotoOfSku(job);
  const others = new Set(skusWithMainPhoto(job).map(({ id }) => id));
  const imageOf = (sku: DraftSku) => assets.find(({ id }) => id === sku.image);
  return (form.skus ?? []).filter(
    sku => others.has(sku.id) && imageOf(sku)?.sha256 === photoOf(sku.id)?.sha256,
  );
}

/** Whether the listing has no other images than the product's photos. */
export function areAllPhotos({ preparation }: PlannedJob, draft: Draft): boolean {
  const listed = new Set(preparation.listed_photos?.map(({ sha256 }) => sha256));
  return usedImages(draft).every(({ sha256 }) => listed.has(sha256));
}

export function usedImages({ assets }: Draft): DraftAsset[] {
  return assets.filter(({ category }) => category !== 'unused' && category !== 'qualification');
}

/** Whoever makes the images, the seller can look at them in the plan. */
function progressStep(progress: ImageProgress): Omit<ListingStep, 'key' | 'name'> {
  const { short, text, needsSeller, advice } = progress;
  return {
    state: needsSeller ? 'open' : 'working',
    text: short,
    need: advice ? `${text}。${advice}，或改用自己的图` : text,
    tag: progress,
    ways: [advice ? 'make' : 'plan-images'],
  };
}

/** Whether the draft has the images that the seller has added. Otherwise they are made as the plan says. */
export function hasOwnImages({ preparation }: PlannedJob): boolean {
  return keepsImages(preparation.operation_plan?.adopted);
}

export function isAboutImages({ target, message }: CheckIssue): boolean {
  return target === 'materials' || message.endsWith(SKU_FAULTS.image);
}
