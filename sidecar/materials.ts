import { existsSync } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { LONGEST_WATERMARK, MATERIAL_LIMITS } from '../contract/limits.ts';
import type { AssetCategory } from '../contract/listings/drafts.ts';
import {
  FINISHED_PHOTOS,
  type ImportedMaterials,
  type MaterialOptions,
  type MaterialsImport,
  type MaterialsList,
  PHOTOS_PLACE,
} from '../contract/materials.ts';
import { asList, PayloadError } from '../contract/payload.ts';
import { builderImageCategories } from '../contract/readiness/image-categories.ts';
import { productCode } from '../contract/skus/codes.ts';
import { storeCode } from '../contract/stores.ts';
import { messageOf } from '../platform/failure.ts';
import {
  BlockedFileError,
  insideFolder,
  readIfPresent,
  renameSafely,
  replaceFile,
} from '../platform/files.ts';
import { ImageError, nativeImage, type Picture } from '../platform/images.ts';
import { Refusal } from '../platform/refusal.ts';
import { createTurns } from '../platform/turns.ts';
import { imageFolder } from './drafts/image-files.ts';
import { queueImageWork } from './drafts/image-queue.ts';
import { listedDrafts, readDraft } from './drafts/records.ts';
import { refuse } from './refusal.ts';
import type { Answers, Sidecar } from './sidecar.ts';
import { readStore, readStores, type Store } from './stores.ts';

export const materialsCommands = {
  'materials.list': listMaterials,
  'materials.import': importMaterials,
} satisfies Answers;

/** Beside the finished photos, so that sellers don't find half of them: `new` ones, and `earlier` ones on their way out. */
const UNFINISHED = `${FINISHED_PHOTOS}.unfinished`;

/** In the order in which a listing shows them. */
const CATEGORIES = builderImageCategories.filter(({ value }) => value !== 'unused');

/** The names that finished photos have. */
const FINISHED = new RegExp(`^(?:${CATEGORIES.map(({ label }) => label).join('|')})-\\d+\\.jpg$`);

const REPLACE_PHOTO = '请到“商品填写”更换，再处理这个商品。';
/** The images of a product that was handed over can't be changed. */
const REPLACE_IN_COPY = '商品已提交上架，不能换图。请到“商品填写”复制为新商品，换图后处理新商品。';

/** One product after the other, also when the seller has started twice. */
const inTurn = createTurns();

/** What a process has left half-done that was killed. */
export function prepareMaterials({ root }: Sidecar): Promise<void> {
  return clearUnfinished(root).catch(console.error);
}

/** Newest first. Products without images aren't listed. */
async function listMaterials(_: object, { root, records }: Sidecar): Promise<MaterialsList> {
  const finished = new Set(await readdir(join(root, FINISHED_PHOTOS)).catch(() => []));
  const stores = readStores(records);
  const prefixes = stores.map(store => ({ id: store.record_id, prefix: folderPrefix(store, stores) }));
  const items = listedDrafts(records).map(({ code, title, images }) => {
    const count = (category: AssetCategory) => images[category] ?? 0;
    const product_code = productCode({ code });
    return {
      product_code,
      name: title === code ? '' : title,
      main_count: count('main'),
      detail_count: count('detail'),
      sku_count: count('sku'),
      qualification_count: count('qualification'),
      total: CATEGORIES.reduce((sum, { value }) => sum + count(value), 0),
      finished_stores: prefixes
        .filter(({ prefix }) => finished.has(`${prefix}-${product_code}`))
        .map(({ id }) => id),
    };
  });
  return {
    items: items.filter(({ total }) => total > 0).toReversed(),
    description: `只存在这台电脑上，不写入飞书。打开软件所在文件夹，再打开 ${PHOTOS_PLACE}`,
  };
}

/** A product whose photos can't be finished keeps its earlier ones, and the others are done all the same. */
async function importMaterials(request: MaterialsImport, sidecar: Sidecar): Promise<ImportedMaterials> {
  const options = checkedOptions(request.options);
  const store = readStore(sidecar.records, request.store_record_id);
  if (!store) throw refuse('目标店铺已经删除，请重新选择', 'not_found');
  const codes = new Set(asList(request.product_codes).map(String));
  const refused: ImportedMaterials['refused'] = [];
  let small_photos = 0;
  for (const product_code of codes) {
    await inTurn(FINISHED_PHOTOS, async () => {
      const prefix = folderPrefix(store, readStores(sidecar.records));
      small_photos += await finishProduct(product_code, prefix, options, sidecar);
    }).catch(error => {
      if (!(error instanceof Refusal)) console.error(error);
      refused.push({ product_code, reason: messageOf(error) });
    });
  }
  return { count: codes.size - refused.length, refused, small_photos };
}

function checkedOptions(options: MaterialOptions): MaterialOptions {
  const { width, height, quality, watermark } = options;
  for (const [name, value] of Object.entries({ width, height, quality })) {
    const { least, most } = MATERIAL_LIMITS[name as keyof typeof MATERIAL_LIMITS];
    if (!Number.isInteger(value) || value < least || value > most)
      throw new PayloadError('图片的宽、高或质量超出范围');
  }
  if (typeof watermark !== 'string' || watermark.length > LONGEST_WATERMARK)
    throw new PayloadError(`水印最多 ${LONGEST_WATERMARK} 个字`);
  return { width, height, quality, watermark };
}

/**
 * Each store has its own watermark. Its code stands in the seller's table: there may be none, one that no folder can have, or one
 * that another store has, too.
 */
function folderPrefix(store: Store, stores: readonly Store[]): string {
  const code = storeCode(store);
  // Windows doesn't tell “a1” from “A1”.
  const alike = stores.filter(other => storeCode(other).toLowerCase() === code.toLowerCase());
  return /^[\p{L}\p{N}_-]+$/u.test(code) && alike.length === 1 ? code : store.record_id;
}

/** The new photos take the place of the earlier ones when all of them are there. Answers how many were too small. */
async function finishProduct(
  code: string,
  prefix: string,
  options: MaterialOptions,
  { root, records }: Sidecar,
): Promise<number> {
  const listed = listedDrafts(records).find(draft => productCode(draft) === code);
  const draft = listed && readDraft(records, listed.id);
  if (!draft) throw refuse('这个商品已经删除，请刷新素材', 'not_found');
  const photos = CATEGORIES.flatMap(({ value, label }) =>
    draft.assets
      .filter(({ category }) => category === value)
      .map(({ file }, index) => ({
        path: join(imageFolder(root, draft.id), file),
        category: value,
        label,
        number: index + 1,
      })),
  );
  if (photos.length === 0) throw refuse('这个商品已经没有图片，请刷新素材', 'no_images');

  const name = `${prefix}-${code}`;
  const folder = insideFolder(root, FINISHED_PHOTOS, name);
  const made = insideFolder(root, UNFINISHED, 'new', name);
  let smallPhotos = 0;
  await clearUnfinished(root);
  try {
    const broken: string[] = [];
    for (const { path, category, label, number } of photos) {
      const finished = await queueImageWork(() => finishPhoto(path, category, options)).catch(error => {
        if (!(error instanceof ImageError)) throw error;
        broken.push(`第 ${number} 张${label}`);
      });
      if (!finished) continue;
      if (finished.width < options.width) smallPhotos += 1;
      const file = `${label}-${String(number).padStart(2, '0')}.jpg`;
      await replaceFile(join(made, file), await finished.jpeg(options.quality));
    }
    if (broken.length > 0) {
      const remedy = draft.state === 'editing' ? REPLACE_PHOTO : REPLACE_IN_COPY;
      throw refuse(`${broken.join('、')}打不开。${remedy}`, 'unusable_image');
    }
    const earlier = insideFolder(root, UNFINISHED, 'earlier', name);
    for (const path of [folder, earlier]) await mkdir(dirname(path), { recursive: true });
    if (existsSync(folder))
      await renameSafely(folder, earlier).catch(error => {
        if (!(error instanceof BlockedFileError)) throw error;
        throw refuse(
          '处理好的图片正在其他程序里打开。请关闭图片和它的文件夹，再处理这个商品。',
          'blocked_file',
        );
      });
    await renameSafely(made, folder);
    return smallPhotos;
  } finally {
    await clearUnfinished(root).catch(console.error);
  }
}

async function finishPhoto(
  path: string,
  category: AssetCategory,
  { width, height, watermark }: MaterialOptions,
): Promise<Picture> {
  const bytes = await readIfPresent(path);
  if (!bytes) throw new ImageError('no-file');
  // Buyers scroll through detail images. Within the height, a long one would be too small to read.
  if (category === 'detail') return (await nativeImage.decode(bytes, { width })).watermark(watermark);
  const photo = await (await nativeImage.decode(bytes, { width, height })).watermark(watermark);
  // Below 1 for a photo that is smaller than the size.
  const scale = Math.max(photo.width / width, photo.height / height);
  return photo.contain({ width: Math.round(width * scale), height: Math.round(height * scale) });
}

/**
 * Earlier photos get their place back when the new ones haven't taken it. Otherwise they are removed, and only what the seller
 * has put beside them stays.
 */
async function clearUnfinished(root: string): Promise<void> {
  const unfinished = join(root, UNFINISHED);
  const earlier = join(unfinished, 'earlier');
  for (const name of await readdir(earlier).catch(() => [])) {
    const folder = join(root, FINISHED_PHOTOS, name);
    if (!existsSync(folder)) await renameSafely(join(earlier, name), folder);
    else
      for (const file of await readdir(join(earlier, name)))
        if (!FINISHED.test(file)) await renameSafely(join(earlier, name, file), join(folder, file));
  }
  await rm(unfinished, { recursive: true, force: true, maxRetries: 5 });
}
