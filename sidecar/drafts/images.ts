/*
 * Answers the commands that add, classify, reorder and preview the images of a draft. A change
 * looks up the draft in the records, checks the request against its assets, builds a new asset
 * list and passes it to reviseDraft; preview only reads. Adding is the long path: the chosen paths
 * are read, importImages gets the image folder and a callback, and that callback writes the result
 * inside records.change. The folder import shares the helpers that make assets and refuse an empty
 * choice.
 */
import { join, relative } from 'node:path';
import {
  type AddedImages,
  type AssetCategory,
  type Draft,
  type DraftAsset,
  type DraftForm,
  type DraftSku,
  type DraftWithImages,
  MATERIAL_FOLDERS,
} from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { quotedNames } from '../../contract/products/photo-fault.ts';
import type { Refusal } from '../../platform/refusal.ts';
import type { Records } from '../database.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { noImageNotes } from './files-left-out.ts';
import { readFolders } from './folder-contents.ts';
import { importImages } from './image-copies.ts';
import { imageFolder } from './image-files.ts';
import { imagePreview } from './previews.ts';
import { findDraft, findEditable, findRevision, reviseDraft } from './records.ts';

export const imageCommands = {
  'builder.add_images': addImages,
  'builder.classify': classifyImage,
  'builder.reorder_images': reorderImages,
  'builder.preview': previewImage,
} satisfies Answers;

/**
 * The categories of the material folders plus 'unused', which the folder import doesn't assign
 * because it goes through MATERIAL_FOLDERS alone.
 */
const CATEGORIES: AssetCategory[] = [...Object.values(MATERIAL_FOLDERS), 'unused'];

async function addImages(request: AddedImages, { root, records }: Sidecar): Promise<DraftWithImages> {
  const { revision, category = 'main', replace_id, sku_id, usable_only } = request;
  const { id, assets, form } = findRevision(records, requiredText(request, 'id'), revision);
  requireCategory(category);
  // Looked up before any file is read, so that a request for a missing image fails without
  // copying.
  const replaced = replace_id ? findAsset(assets, replace_id) : undefined;
  if (sku_id && !form.skus?.some(sku => sku.id === sku_id))
    throw refuse('这个SKU已经移除了，图片没有添加', 'not_found');

  const found = await Promise.all(request.paths.map(readChosen));
  // A replacement takes over the category of the image it replaces, even if the request names
  // another one.
  const images = found.flatMap(({ paths }) =>
    paths.map(path => ({ path, category: replaced?.category ?? category })),
  );
  const notes = found.flatMap(({ notes }) => notes);
  if (images.length === 0) throw noImages(notes);
  if (replace_id && images.length > 1) throw refuse('替换图片时只能选择一张', 'invalid_payload');
  // Only a plain addition passes on what the category already holds. With a replacement or an SKU
  // image, the list stays empty.
  const present =
    usable_only && !replace_id && !sku_id ? assets.filter(asset => asset.category === category) : [];
  return importImages({ images, usable_only, notes, present }, imageFolder(root, id), added =>
    records.change(() => {
      // Reading and copying were awaited, so the draft is looked up again with the same revision.
      // The assets and form from the start of the request may be outdated by now.
      const draft = findRevision(records, id, revision);
      // The copied image has no id of its own, so the spread keeps the old id and SKUs that refer
      // to it stay valid.
      const assets = replace_id
        ? draft.assets.map(asset => (asset.id === replace_id ? { ...asset, ...added[0] } : asset))
        : [...draft.assets, ...added.map(image => newAsset(image, records))];
      // New assets go behind the existing ones: with 3 before and 2 added, assets[3] is the first
      // new one, and the SKU gets that.
      const image = replace_id || assets[draft.assets.length]?.id;
      const form = sku_id ? withSkuImage(draft.form, sku_id, image) : draft.form;
      return reviseDraft(records, draft, { assets, form });
    }),
  );
}

/** A file, or the images directly in a folder. The seller reads what else is in it. */
async function readChosen(path: string): Promise<{ paths: string[]; notes: string[] }> {
  // The first entry stands for the chosen folder itself and the rest for folders below it. No
  // entry at all means that the path is treated as a single file.
  const [chosen, ...below] = await readFolders(path);
  if (!chosen) return { paths: [path], notes: [] };
  const inner = below.filter(({ images }) => images.length > 0).map(({ folder }) => folder);
  if (inner.length === 0) return { paths: chosen.images, notes: noImageNotes([chosen]) };
  const names = quotedNames(
    inner.map(folder => relative(path, folder)),
    '文件夹',
  );
  // Images are never taken from subfolders silently: if they are only there, the request is
  // refused, and otherwise a note names those folders.
  if (chosen.images.length === 0) throw refuse(`图片在${names}里，请选择其中一个文件夹`, 'no_images');
  return {
    paths: chosen.images,
    notes: [...noImageNotes([chosen]), `子文件夹${names}里的图片，需要时请单独添加`],
  };
}

function classifyImage(
  request: { id: string; asset_id: string; category: AssetCategory },
  { records }: Sidecar,
): Draft {
  const { asset_id, category } = request;
  const draft = findEditable(records, requiredText(request, 'id'));
  requireCategory(category);
  const classified = findAsset(draft.assets, asset_id);
  // Compares by identity, which works because findAsset returned an element of this same array.
  // The list is rebuilt instead of changing the stored asset.
  const assets = draft.assets.map(
    (asset): DraftAsset => (asset === classified ? { ...asset, category } : asset),
  );
  return reviseDraft(records, draft, { assets });
}

/** Changes the order of the main images. All other images keep their positions. */
function reorderImages(
  request: { id: string; revision: number; order: string[] },
  { records }: Sidecar,
): Draft {
  const { revision, order } = request;
  const draft = findRevision(records, requiredText(request, 'id'), revision);
  const mainImages = draft.assets.filter(({ category }) => category === 'main');
  const ordered = order.map(id => mainImages.find(asset => asset.id === id));
  // The order must name each main image exactly once. With main images a, b and c, [a, b] fails by
  // length, [a, a, b] by the set's size of 2, and [a, b, x] because x was not found.
  if (
    order.length !== mainImages.length ||
    new Set(ordered).size !== order.length ||
    ordered.includes(undefined)
  )
    throw refuse('主图刚才有变化，请再排一次', 'order_outdated');
  // Each main slot takes the next image of the new order. With a and b as main images around a
  // detail image d, [a, d, b] and the order [b, a] give [b, d, a]. This empties ordered, so it
  // can't be used afterwards.
  const assets = draft.assets.map(asset => (asset.category === 'main' && ordered.shift()) || asset);
  return reviseDraft(records, draft, { assets });
}

function previewImage(
  request: { id: string; asset_id: string },
  { root, records }: Sidecar,
): Promise<string> {
  const { id, assets } = findDraft(records, requiredText(request, 'id'));
  const { file, name } = findAsset(assets, request.asset_id);
  return imagePreview(join(imageFolder(root, id), file), name);
}

export function newAsset(image: Omit<DraftAsset, 'id'>, records: Records): DraftAsset {
  return { id: records.nextId('img'), ...image };
}

function findAsset(assets: DraftAsset[], id: string): DraftAsset {
  const asset = assets.find(asset => asset.id === id);
  if (!asset) throw refuse('这张图片已经不在商品里了', 'not_found');
  return asset;
}

/**
 * Copies the form and changes the one matching SKU; a form without SKUs stays without them.
 */
function withSkuImage(form: DraftForm, skuId: string, image = ''): DraftForm {
  return { ...form, skus: form.skus?.map((sku): DraftSku => (sku.id === skuId ? { ...sku, image } : sku)) };
}

function requireCategory(category: AssetCategory): void {
  if (!CATEGORIES.includes(category)) throw refuse('请选择图片用途', 'invalid_payload');
}

/** The notes say what is in the folder instead. */
export function noImages(notes: string[]): Refusal {
  return refuse(['所选文件夹中没有图片，请换一个文件夹', ...notes].join('；'), 'no_images');
}
