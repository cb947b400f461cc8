import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { DraftAsset, DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import type { Attachment } from '../../contract/products/attachments.ts';
import { photosOf, photoUses } from '../../contract/products/photos.ts';
import type { ProductPlan } from '../../contract/products/plan.ts';
import type { ListedPhoto, PreparationRecord } from '../../contract/products/preparation.ts';
import { same } from '../../platform/digest.ts';
import { replaceFile } from '../../platform/files.ts';
import { saveForm } from './changes.ts';
import { jobFolder } from './files/job-files.ts';
import { readAttachedPhoto } from './files/photos-for-images.ts';
import { addImages, assetOf, bringBack, classify, orderMainImages } from './images-in-draft.ts';
import { madeImages } from './outdated-results.ts';
import type { ProductDraft, ProductJob } from './record.ts';
import type { Services } from './work.ts';

type Category = ListedPhoto['category'];

const CATEGORIES: Category[] = ['main', 'detail', 'sku'];
/** Windows takes no file with one of these characters in its name. */
const NOT_IN_NAMES = /[\\/:*?"<>|\p{Cc}]/gu;

/** Whether the listing of the adopted plan has the product's photos as its images. */
export function usesPhotos({ operation_plan }: Pick<PreparationRecord, 'operation_plan'>): boolean {
  return wantsPhotos(operation_plan?.adopted ?? {}) === true;
}

/** Whether a plan's listing gets the photos. Undefined when it keeps the images that are in its draft, whatever they are. */
export function wantsPhotos({
  execution_policy,
}: Pick<ProductPlan, 'execution_policy'>): boolean | undefined {
  const { ai_image_generation: ai, uses_photos } = execution_policy ?? {};
  return ai === false ? uses_photos : false;
}

/** Lets the images of a listing follow its product, as long as they are the product's photos. */
export async function updateListedPhotos(
  services: Services,
  job: ProductJob,
  draft: ProductDraft,
): Promise<ProductDraft> {
  const isOpen = usesPhotos(job.preparation) && draft.state === 'editing';
  return isOpen ? listPhotos(services, job, draft, true) : draft;
}

/**
 * Puts the product's photos into its listing, or takes them out again. Images that the seller has added there themselves
 * stay, and so does what they have changed about the photos since. A step that was cut off is done by the next attempt.
 */
export async function listPhotos(
  services: Services,
  job: ProductJob,
  draft: ProductDraft,
  isWanted: boolean,
): Promise<ProductDraft> {
  const { listed_photos: before = [] } = job.preparation;
  const photos = isWanted ? photosToList(job, draft) : [];
  const made = isWanted ? deliveredImages(job, draft) : [];
  const others = { ...draft, assets: draft.assets.filter(asset => !made.includes(asset)) };
  const wanted = photos.filter(photo => isFree(photo, others, before, photos));
  if (made.length === 0 && same(wanted, before)) return draft;
  const has = (list: ListedPhoto[], { category, sha256 }: ListedPhoto) =>
    list.some(photo => photo.category === category && photo.sha256 === sha256);
  const removed = before.filter(photo => !has(wanted, photo));
  const added = wanted.filter(photo => !has(before, photo));

  let current = draft;
  for (const asset of made) current = await classify(services, current, asset, 'unused');
  for (const photo of removed) {
    const asset = assetOf(current, photo);
    if (asset) current = await classify(services, current, asset, 'unused');
  }
  for (const category of CATEGORIES)
    current = await addPhotos(
      services,
      job,
      current,
      added.filter(photo => photo.category === category),
    );
  current = await inOrder(services, current, before, wanted);
  const form = withSkuImages(current, before, wanted);
  if (!same(form, current.form)) current = await saveForm(services, { job, draft: current }, form);
  job.preparation.listed_photos = wanted;
  return current;
}

/** Images that were made for the listing. The photos take their place. */
function deliveredImages({ preparation }: ProductJob, draft: ProductDraft): DraftAsset[] {
  const delivered = Object.values(preparation.receipts).flatMap(({ assets }) => assets);
  return madeImages(draft).filter(asset => delivered.some(({ sha256 }) => sha256 === asset.sha256));
}

function photosToList(job: ProductJob, { form }: ProductDraft): ListedPhoto[] {
  const { main, detail, skus } = photoUses(job, form.skus);
  const list = (category: Category, listed: Attachment[]) =>
    listed.map(({ sha256 }): ListedPhoto => ({ category, sha256, sku_ids: [] }));
  return [
    ...list('main', main),
    ...list('detail', detail),
    ...skus.map(({ photo: { sha256 }, ids }): ListedPhoto => ({ category: 'sku', sha256, sku_ids: ids })),
  ];
}

/** Where the seller has put images of their own in place of the photos, those aren't needed. */
function isFree(
  { category, sku_ids }: ListedPhoto,
  draft: ProductDraft,
  before: ListedPhoto[],
  photos: ListedPhoto[],
): boolean {
  const { assets, form } = draft;
  // The last attempt may have ended before it was noted.
  const isPhoto = (asset: DraftAsset) =>
    [...before, ...photos].some(photo => photo.category === asset.category && photo.sha256 === asset.sha256);
  const own = assets.filter(asset => asset.category === category && !isPhoto(asset));
  const areListed = before.some(photo => photo.category === category && assetOf(draft, photo));
  if (category !== 'sku') return own.length === 0 || areListed;
  const ids = new Set(own.map(({ id }) => id));
  return form.skus.some(({ id, image }) => sku_ids.includes(id) && !ids.has(image));
}

async function addPhotos(
  services: Services,
  job: ProductJob,
  before: ProductDraft,
  photos: ListedPhoto[],
): Promise<ProductDraft> {
  const { draft, missing } = await bringBack(services, before, photos);
  if (missing.length === 0) return draft;
  const folder = join(jobFolder(services.root, job.id), 'listed');
  const remove = () => rm(folder, { recursive: true, force: true, maxRetries: 5 });
  try {
    const paths: string[] = [];
    for (const [index, { sha256 }] of missing.entries()) {
      const photo = photosOf(job).find(photo => photo.sha256 === sha256) as Attachment;
      const { bytes } = await readAttachedPhoto(services.root, job.id, photo);
      // The seller finds the photo by its own name. Two can have the same.
      const path = join(folder, String(index), photo.name.replace(NOT_IN_NAMES, '') || `${index}.png`);
      await replaceFile(path, bytes);
      paths.push(path);
    }
    return await addImages(services, job, draft, missing, { paths, usable_only: true });
  } finally {
    await remove().catch(() => {});
  }
}

/**
 * The first main image is what buyers see first. An order that the seller has made there stays, and so does the place of
 * their own images.
 */
async function inOrder(
  services: Services,
  draft: ProductDraft,
  before: ListedPhoto[],
  wanted: ListedPhoto[],
): Promise<ProductDraft> {
  const main = draft.assets.filter(({ category }) => category === 'main');
  const orderOf = (photos: ListedPhoto[]) =>
    photos.flatMap(photo => (photo.category === 'main' && assetOf(draft, photo)?.id) || []);
  const [earlier, next] = [before, wanted].map(orderOf) as [string[], string[]];
  const present = main.map(({ id }) => id);
  const isUntouched = same(
    present.filter(id => earlier.includes(id)),
    earlier,
  );
  const photos = next.values();
  const order = present.map(id => (next.includes(id) ? (photos.next().value ?? id) : id));
  return isUntouched ? orderMainImages(services, draft, order) : draft;
}

/** A SKU for which the seller has chosen another image, or none, stays so. */
function withSkuImages(draft: ProductDraft, before: ListedPhoto[], wanted: ListedPhoto[]): DraftForm {
  const imageOf = (photos: ListedPhoto[], sku: string) =>
    photos.find(({ category, sku_ids }) => category === 'sku' && sku_ids.includes(sku));
  const skus = draft.form.skus.map((sku): DraftSku => {
    const known = draft.assets.find(({ id }) => id === sku.image);
    const isOwn = known && known.category !== 'unused' && known.sha256 !== imageOf(before, sku.id)?.sha256;
    const photo = imageOf(wanted, sku.id);
    const isCleared = !sku.image && photo && photo.sha256 === imageOf(before, sku.id)?.sha256;
    const image = (photo && assetOf(draft, photo)?.id) ?? '';
    return isOwn || isCleared || sku.image === image ? sku : { ...sku, image };
  });
  return { ...draft.form, skus };
}
