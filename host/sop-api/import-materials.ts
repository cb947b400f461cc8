import { basename, dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Payload } from '../../contract/commands/index.ts';
import {
  type Draft,
  type DraftAsset,
  type DraftForm,
  type DraftSku,
  MATERIAL_FOLDERS,
  type MaterialFolder,
} from '../../contract/listings/drafts.ts';
import { unusableField } from '../../contract/listings/usable-form.ts';
import { isRecord } from '../../contract/payload.ts';
import type { JobView, ListingJob } from '../../contract/products/listing-jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { type Material, materialsDigest, readMaterials } from './check-materials.ts';
import { importFolder, readDraft, requireEditing, verifyAssets } from './draft.ts';
import { failWith, requireEditable } from './jobs.ts';
import type { Service } from './service.ts';
import { viewJob } from './shown-jobs.ts';

/** Imports the images that a client has put into the materials folder, together with the listing's form. */
export async function importMaterials(service: Service, id: string, body: Payload): Promise<JobView> {
  const { root, jobs, invoke } = service;
  await jobs.inTurn(id, async save => {
    const job = jobs.get(id);
    requireEditable(job);
    // A product is published only with images that were accepted with a receipt.
    if (job.preparation) throw refuse('这个商品的图片只能随图片请求的回执提交，请改用回执接口（receipt）');
    const draft = await readDraft(service, job);
    requireEditing(draft, body.revision);
    const { assets, sku_images } = body;
    if (!isRecord(body.form) || !Array.isArray(assets) || !isRecord(sku_images)) {
      throw refuse('缺少form、assets或sku_images', 400);
    }
    const form = readForm(body.form);
    const materials = await readMaterials(root, job);
    const source_digest = materialsDigest(materials);
    if (!assets.every(isMaterial) || materialsDigest(assets) !== source_digest) {
      throw refuse('文件清单与目录内容或哈希不一致');
    }
    const images = skuImages(form, sku_images, materials);

    // Reading many images takes a while. The seller may have changed the draft meanwhile.
    requireEditing(await readDraft(service, job), body.revision);
    await save({ state: 'importing' });
    try {
      const filled = await importFolder(invoke, draft, job.materials_directory ?? '');
      if (materialsDigest(await readMaterials(root, job)) !== source_digest) {
        throw refuse('资料目录在导入时发生变化，请重新导入');
      }
      await verifyAssets(root, filled);
      if (!isDeepStrictEqual(kindsAndNames(filled.assets), kindsAndNames(materials.map(asAsset)))) {
        throw refuse('导入的图片与资料目录不一致，请重新导入');
      }
      const skus = (form.skus as DraftSku[]).map(
        (sku): DraftSku => ({
          ...sku,
          image: skuAsset(filled, images.get(sku.id) ?? ''),
        }),
      );
      await invoke('builder.save', { id: draft.id, revision: filled.revision, form: { ...form, skus } });
      await save({ source_digest, checked_digest: undefined, state: 'editing', error: null });
    } catch (error) {
      // Nothing was sent to a store, and the next import replaces everything. Until then, the job can't be checked.
      const undone: Partial<ListingJob> = { source_digest: undefined, checked_digest: undefined };
      await failWith(save, error, { state: 'editing', ...undone });
    }
  });
  return viewJob(service, id);
}

/** Fails when the program can't work with the form of a client. Unknown fields are allowed. */
function readForm(form: Payload): DraftForm {
  const field = unusableField(form);
  if (field) throw refuse(`form.${field}的内容格式不正确`, 400);
  return form;
}

/** For a comparison without the bytes of the images, because the sidecar may store them in another form. */
function kindsAndNames(assets: Pick<DraftAsset, 'category' | 'name'>[]): string[] {
  return assets.map(({ category, name }) => `${category}/${name}`).toSorted();
}

function asAsset({ path }: Material): Pick<DraftAsset, 'category' | 'name'> {
  const folder = dirname(path).toUpperCase() as MaterialFolder;
  return { category: MATERIAL_FOLDERS[folder], name: basename(path) };
}

function isMaterial(entry: unknown): entry is Material {
  return isRecord(entry) && typeof entry.path === 'string' && typeof entry.sha256 === 'string';
}

/** The file name of each SKU's image, by the SKU's id. */
function skuImages({ skus }: DraftForm, images: Payload, materials: Material[]): Map<string, string> {
  const ids = Array.isArray(skus) ? skus.map(sku => (isRecord(sku) ? sku.id : undefined)) : [];
  if (!Array.isArray(skus) || ids.some(id => typeof id !== 'string') || new Set(ids).size !== ids.length) {
    throw refuse('每个SKU需要有不重复的id', 400);
  }
  const delivered = new Set(materials.map(({ path }) => path).filter(path => /^sku\//i.test(path)));
  const chosen = new Map(Object.entries(images));
  return new Map(
    ids.map(id => {
      const path = chosen.get(id as string);
      if (typeof path !== 'string' || !delivered.has(path)) throw refuse('每个SKU必须关联已交付SKU图片', 400);
      return [id as string, basename(path)];
    }),
  );
}

function skuAsset({ assets }: Draft, name: string): string {
  const [found, ...others] = assets.filter(asset => asset.category === 'sku' && asset.name === name);
  if (!found || others.length > 0) throw refuse(`SKU图片未能对应到填写记录：“${name}”`);
  return found.id;
}
