import { basename } from 'node:path';
import { setTimeout as letOthersRun } from 'node:timers/promises';
import type { Draft, DraftForm, DraftSku } from '../../../../contract/listings/drafts.ts';
import type { DeliveredAsset, ProductionRequest } from '../../../../contract/products/orders.ts';
import { same } from '../../../../platform/digest.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { insideFolder } from '../../../../platform/files.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { deliveryFolder, requestFolder } from '../../files/job-files.ts';
import { normalizedDraft, type ProductDraft } from '../../record.ts';
import { readDraft, type Services, type Work } from '../../work.ts';
import { readImages } from './image-checks.ts';
import {
  fillFolder,
  type Material,
  oneclickImages,
  ownCertificates,
  placeOf,
  skuImagesFromMain,
} from './materials.ts';
import { requireStyles } from './store-styles.ts';
import { requireCurrent, writeResult } from './write-result.ts';

interface Delivered {
  /** The draft with the images. */
  draft: ProductDraft;
  assets: DeliveredAsset[];
}

/**
 * Puts the images of a receipt into the draft, in place of those that were made for it before. From the import on, the job keeps the
 * receipt: when something fails or the program ends, the delivery can only be finished, not repeated.
 */
export async function deliverImages(
  work: Work,
  services: Services,
  request: ProductionRequest,
): Promise<Delivered> {
  const { job, draft, body } = work;
  const { root } = services;
  const produced = requestFolder(root, job.id, request.id);
  const folder = deliveryFolder(root, job.id, String(body.receipt_id));
  const assets = readImages(body, request.input, job.preparation, draft).map(image => {
    return { ...image, material_relative: placeOf(image) };
  });
  await letOthersRun(0);
  await requireStyles(work, request.input, assets, produced);
  const made = assets.map(image => ({ ...image, source: insideFolder(produced, image.path) }));
  const kept = oneclickImages(root, job.preparation, draft);
  const ofSkus = skuImagesFromMain([...made, ...kept], draft);
  const images = [...made, ...kept, ...ofSkus, ...ownCertificates(root, draft, assets)];
  await fillFolder(folder, images);

  const isRepeated = job.preparation.pending_receipt !== undefined;
  job.preparation.pending_receipt = { input: body };
  job.state = 'importing';
  job.error = null;
  await work.persist();
  const after = await putIntoDraft(work, services, request, images, folder).catch(async error => {
    // Each reader of the job would try it again. When a repetition gets no further, the seller can go on with the product.
    if (!isRepeated || !same((await readDraft(services, job)).assets, draft.assets)) throw error;
    job.state = 'editing';
    throw refuse(messageOf(error));
  });
  job.materials_directory = folder;
  job.source_digest = services.materialsDigest(
    images.map(({ material_relative: path, sha256 }) => ({ path, sha256 })),
  );
  job.state = 'editing';
  return { draft: after, assets };
}

async function putIntoDraft(
  work: Work,
  services: Services,
  request: ProductionRequest,
  images: Material[],
  folder: string,
): Promise<ProductDraft> {
  const { job, draft } = work;
  const imported = await importImages(work, services, images, folder);
  requireCurrent(job, imported, request);
  const after = await writeResult({ job, draft: imported }, services, withImages(imported, images, draft));
  if (!hasImages(after, images)) throw refuse('Builder成果回读不一致');
  return after;
}

/** An earlier attempt may have imported the images already. */
async function importImages(
  { job, draft }: Work,
  services: Services,
  images: Material[],
  folder: string,
): Promise<ProductDraft> {
  const current = await readDraft(services, job);
  // Copying many images takes a while. The import would remove a certificate that the seller has added meanwhile.
  if (!same(current.assets, draft.assets)) throw refuse('资料版本冲突，请重新打开当前任务');
  if (hasImages(current, images)) return current;
  return normalizedDraft(await services.invoke('builder.import_folder', { id: draft.id, folder }));
}

/** Whether the draft has exactly these images. */
function hasImages({ assets }: Draft, images: Material[]): boolean {
  const present = assets.map(({ category, name, sha256 }) => `${category}/${name}/${sha256}`);
  const expected = images.map(image => `${image.kind}/${basename(image.material_relative)}/${image.sha256}`);
  return same(present.toSorted(), expected.toSorted());
}

/** The form with the images of its SKUs. The seller's certificates may have other ids than before. */
function withImages(draft: ProductDraft, images: Material[], before: ProductDraft): DraftForm {
  const { form, assets } = draft;
  const kept = (id: string) => {
    const image = before.assets.find(asset => asset.id === id);
    return assets.find(({ sha256 }) => sha256 === image?.sha256)?.id ?? id;
  };
  return {
    ...form,
    skus: form.skus.map((sku): DraftSku => ({ ...sku, image: skuAsset(sku.id, draft, images) })),
    qualifications: form.qualifications?.map((row): typeof row => ({ ...row, image: kept(row.image) })),
  };
}

function skuAsset(sku: string, { assets }: Draft, images: Material[]): string {
  const image = images.find(({ kind, sku_ids }) => kind === 'sku' && sku_ids?.includes(sku));
  const name = basename(image?.material_relative ?? '');
  const asset = assets.find(({ category, name: own }) => category === 'sku' && own === name);
  if (!asset) throw refuse(`SKU图片未能对应到填写记录：“${name}”`);
  return asset.id;
}
