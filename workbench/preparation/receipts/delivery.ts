import { createReadStream, lstatSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import {
  type Draft,
  type DraftForm,
  LARGEST_IMAGE,
  MATERIAL_FOLDERS,
  withoutImages,
} from '../../../contract/drafts.ts';
import type { DeliveredAsset, ProductionRequest } from '../../../contract/preparation.ts';
import { fileDigests, readUnchanged } from '../../../platform/digest.ts';
import { messageOf } from '../../../platform/failure.ts';
import { insideFolder, replaceFile } from '../../../platform/files.ts';
import { nativeImage } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { same } from '../digests.ts';
import { deliveryFolder, requestFolder } from '../files.ts';
import { normalizedDraft, type ProductDraft } from '../record.ts';
import { readDraft, type Services, type Work } from '../work.ts';
import { readImages } from './images.ts';
import { writeResult } from './result.ts';

interface Delivered {
  /** The draft with the images. */
  draft: ProductDraft;
  assets: PlacedImage[];
}

type PlacedImage = DeliveredAsset & { material_relative: string };

/**
 * Puts the images of a receipt into the draft, in place of those that it has. From the import on, the job keeps the
 * receipt: when something fails or the program ends, the delivery can only be finished, not repeated.
 */
export async function deliverImages(
  work: Work,
  services: Services,
  { id, input }: ProductionRequest,
): Promise<Delivered> {
  const { job, draft, body } = work;
  const { preparation } = job;
  const produced = requestFolder(services.root, job.id, id);
  const folder = deliveryFolder(services.root, job.id, String(body.receipt_id));
  const assets = readImages(body, input, preparation, draft.form).map(place);
  await requireReviewedFiles(assets, produced);
  await copyImages(assets, produced, folder);

  // Reading many images takes a while. The seller may have changed the draft meanwhile.
  const { revision, state } = await readDraft(services, job);
  if (revision !== draft.revision || state !== 'editing') throw refuse('资料版本冲突，请重新打开当前任务');
  preparation.pending_receipt = { input: body, form: draft.form };
  job.state = 'importing';
  await work.persist();
  try {
    const after = await importImages(work, services, assets, folder);
    const source_digest = services.materialsDigest(
      assets.map(({ material_relative: path, sha256 }) => ({ path, sha256 })),
    );
    Object.assign(job, { materials_directory: folder, source_digest, state: 'editing', error: null });
    return { draft: after, assets };
  } catch (error) {
    Object.assign(job, { state: 'needs_reconcile', error: messageOf(error) });
    // When this can't be stored, the next reader of the job changes its state.
    await work.persist().catch(() => {});
    throw error;
  }
}

/** Fails unless each image is the file that was reviewed. */
async function requireReviewedFiles(images: PlacedImage[], produced: string): Promise<void> {
  for (const { path, sha256, width, height } of images) {
    const file = insideFolder(produced, path);
    const entry = lstatSync(file, { throwIfNoEntry: false });
    if (entry && entry.size > LARGEST_IMAGE) throw refuse('图片超过20MB');
    const bytes = entry?.isFile() && (await readUnchanged(file, sha256));
    if (!bytes) throw refuse('图片类型或哈希不匹配');
    const size = await nativeImage.size(bytes);
    if (size.width !== width || size.height !== height) throw refuse(`图片的实际尺寸与回执不一致：${path}`);
  }
}

/** Copies the images into a folder of their own, all or none. An earlier attempt may have left files there. */
async function copyImages(images: PlacedImage[], produced: string, folder: string): Promise<void> {
  const clear = () => rm(folder, { recursive: true, force: true, maxRetries: 5 });
  await clear();
  try {
    for (const { path, material_relative } of images)
      await replaceFile(join(folder, material_relative), createReadStream(insideFolder(produced, path)));
    const digests = await fileDigests(images.map(image => join(folder, image.material_relative)));
    if (images.some(({ sha256 }, index) => sha256 !== digests[index])) throw refuse('复制过程中图片变化');
  } catch (error) {
    await clear().catch(() => {});
    throw error;
  }
}

/** An earlier attempt may have imported the images already. */
async function importImages(
  { job, draft }: Work,
  services: Services,
  images: PlacedImage[],
  folder: string,
): Promise<ProductDraft> {
  const filled = hasImages(draft, images)
    ? draft
    : normalizedDraft(await services.invoke('builder.import_folder', { id: draft.id, folder }));
  requireSameForm(filled.form, draft.form);
  const skus = filled.form.skus.map(sku => ({ ...sku, image: skuAsset(sku.id, filled, images) }));
  const after = await writeResult({ job, draft: filled }, services, { ...filled.form, skus });
  if (!hasImages(after, images)) throw refuse('Builder成果回读不一致');
  return after;
}

/** Fails when somebody has changed the draft during a delivery. Its images don't count. */
export function requireSameForm(one: DraftForm, other: DraftForm): void {
  if (!same(withoutImages(one), withoutImages(other)))
    throw refuse('上架页的内容在图片交付期间有改动，请改回后重新打开商品');
}

/** Whether the draft has exactly these images. */
function hasImages({ assets }: Draft, images: PlacedImage[]): boolean {
  const present = assets.map(({ category, name, sha256 }) => `${category}/${name}/${sha256}`);
  const expected = images.map(image => `${image.kind}/${basename(image.material_relative)}/${image.sha256}`);
  return same(present.toSorted(), expected.toSorted());
}

function skuAsset(sku: string, { assets }: Draft, images: PlacedImage[]): string {
  const image = images.find(({ kind, sku_ids }) => kind === 'sku' && sku_ids?.includes(sku));
  const name = basename(image?.material_relative ?? '');
  const asset = assets.find(({ category, name: own }) => category === 'sku' && own === name);
  if (!asset) throw refuse(`SKU图片未能对应到填写记录：${name}`);
  return asset.id;
}

/** Where the image is in the materials of the listing, such as "主图/001.png". */
function place(image: DeliveredAsset): PlacedImage {
  const [folder] = Object.entries(MATERIAL_FOLDERS).find(([, kind]) => kind === image.kind) ?? [];
  const name = String(image.order).padStart(3, '0') + extname(image.path).toLowerCase();
  return { ...image, material_relative: `${folder}/${name}` };
}
