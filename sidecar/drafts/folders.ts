import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type AssetCategory, type Draft, MATERIAL_FOLDERS } from '../../contract/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { importImages } from './image-copies.ts';
import { imageFolder, imagesIn } from './image-files.ts';
import { newAsset, noImages } from './images.ts';
import { findEditable, findRevision, reviseDraft } from './records.ts';

export const folderCommands = {
  'builder.import_folder': importFolder,
  'builder.folder_batch': importBatches,
} satisfies Answers;

interface FoundImage {
  path: string;
  category: AssetCategory;
}

interface FoundFolder {
  folder: string;
  category: AssetCategory;
  images: FoundImage[];
}

/** Folders with system data. Some zip files contain the first one, and every drive of Windows has the second one. */
const SYSTEM_FOLDERS = ['__MACOSX', 'System Volume Information'];

/** The words in the names of sellers' other folders. A folder without such a word mostly has detail images. */
const CATEGORY_NAMES: [AssetCategory, RegExp][] = [
  ['qualification', /资质|证书|证明|检测|质检|授权|执照/],
  ['sku', /sku|规格|颜色|款式|尺码/i],
  ['main', /主图|首图|白底|轮播|方图/],
];

/**
 * Replaces the draft's images with those of a product folder. Images in folders with unusual names are only listed: the
 * seller decides whether to import them.
 */
async function importFolder(request: { id: string; folder: string }, sidecar: Sidecar): Promise<Draft> {
  const draft = findEditable(sidecar.records, requiredText(request, 'id'));
  const { images, waiting } = await readProductFolder(requiredText(request, 'folder'));
  const folder_batches = waiting.map(({ folder, category, images }) => {
    return { folder, category, count: images.length };
  });
  return addFoundImages({ ...draft, assets: [], folder_batches }, images, sidecar);
}

/** Adds the images of the listed folders. */
async function importBatches(request: { id: string; revision: number }, sidecar: Sidecar): Promise<Draft> {
  const draft = findRevision(sidecar.records, requiredText(request, 'id'), request.revision);
  const { folder_batches = [] } = draft;
  if (folder_batches.length === 0) throw refuse('没有待导入的文件夹，请先选择商品文件夹', 'no_folders');
  const images = await Promise.all(
    folder_batches.map(async ({ folder, category }) => {
      const paths = await imagesIn(folder);
      if (!paths) throw refuse(`文件夹“${basename(folder)}”已不在原处，请重新选择商品文件夹`, 'not_found');
      return paths.map(path => ({ path, category }));
    }),
  );
  return addFoundImages({ ...draft, folder_batches: [] }, images.flat(), sidecar);
}

/** Adds images to the given draft, which isn't saved yet, and saves it. */
async function addFoundImages(
  { id, revision, assets, folder_batches }: Draft,
  images: FoundImage[],
  { root, records }: Sidecar,
): Promise<Draft> {
  if (images.length === 0) throw noImages();
  const paths = images.map(({ path }) => path);
  return importImages(paths, imageFolder(root, id), copies =>
    records.change(() => {
      // Copying takes time. Meanwhile, another request may have changed the draft.
      const draft = findRevision(records, id, revision);
      const replaced = draft.assets.filter(({ id }) => !assets.some(kept => kept.id === id));
      const added = copies.map((copy, index) => {
        const asset = newAsset(copy, images[index]?.category ?? 'main', records);
        // An image that was there before keeps its id, so that SKUs that use it keep it.
        const before = replaced.findIndex(({ name, sha256 }) => name === copy.name && sha256 === copy.sha256);
        return before < 0 ? asset : { ...asset, id: replaced.splice(before, 1)[0]?.id ?? asset.id };
      });
      return reviseDraft(records, draft, { assets: [...assets, ...added], folder_batches });
    }),
  );
}

/**
 * Takes the images in folders with usual names. If there are none, it takes the images directly in the product folder
 * as main images. If there are none either, it takes all folders.
 */
async function readProductFolder(folder: string): Promise<{ images: FoundImage[]; waiting: FoundFolder[] }> {
  const loose = await imagesIn(folder);
  if (!loose) throw refuse(`文件夹“${basename(folder)}”不存在，请重新选择`, 'not_found');
  const names = (await readdir(folder)).filter(name => !SYSTEM_FOLDERS.includes(name)).sort();
  const found = await Promise.all(names.map(name => readSubfolder(join(folder, name))));
  const folders = found.filter(({ images }) => images.length > 0);
  const usual = folders.filter(({ folder }) => usualCategory(folder));
  const others = folders.filter(({ folder }) => !usualCategory(folder));
  if (usual.length > 0) return { images: inOrder(usual), waiting: others };
  if (loose.length === 0) return { images: inOrder(others), waiting: [] };
  return { images: loose.map(path => ({ path, category: 'main' })), waiting: others };
}

async function readSubfolder(folder: string): Promise<FoundFolder> {
  const category = usualCategory(folder) ?? likelyCategory(folder);
  const paths = (await imagesIn(folder)) ?? [];
  return { folder, category, images: paths.map(path => ({ path, category })) };
}

/** Sorted by category, main images first. */
function inOrder(folders: FoundFolder[]): FoundImage[] {
  return Object.values(MATERIAL_FOLDERS).flatMap(category =>
    folders.filter(folder => folder.category === category).flatMap(({ images }) => images),
  );
}

function usualCategory(folder: string): AssetCategory | undefined {
  const name = basename(folder).toUpperCase();
  return Object.entries(MATERIAL_FOLDERS).find(([usual]) => usual === name)?.[1];
}

function likelyCategory(folder: string): AssetCategory {
  return CATEGORY_NAMES.find(([, names]) => names.test(basename(folder)))?.[0] ?? 'detail';
}
