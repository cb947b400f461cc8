import { basename } from 'node:path';
import {
  type Draft,
  type DraftAsset,
  type DraftWithImages,
  type ImportedFolder,
  MATERIAL_FOLDERS,
} from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import { refuse } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { noImageNotes } from './files-left-out.ts';
import { folderGone, readFolder, readFolders } from './folder-contents.ts';
import { type ChosenImages, importImages } from './image-copies.ts';
import { imageFolder } from './image-files.ts';
import { newAsset, noImages } from './images.ts';
import type { FoundFolder } from './photo-folder-names.ts';
import { sortFolders } from './photo-folder-names.ts';
import { findEditable, findRevision, reviseDraft } from './records.ts';

export const folderCommands = {
  'builder.import_folder': importFolder,
  'builder.folder_batch': importBatches,
} satisfies Answers;

/**
 * Replaces the draft's images with those of a product folder. Images in folders with unusual names are only listed: the
 * seller decides whether to import them.
 */
export async function importFolder(request: ImportedFolder, sidecar: Sidecar): Promise<DraftWithImages> {
  const draft = findEditable(sidecar.records, requiredText(request, 'id'));
  const folder = requiredText(request, 'folder');
  const found = await readFolders(folder);
  if (found.length === 0) throw folderGone(folder);
  const { taken, waiting } = sortFolders(folder, found);
  const folder_batches = waiting.map(({ folder, category, images }) => {
    return { folder, category, count: images.length };
  });
  const { usable_only } = request;
  const notes = noImageNotes(found);
  return addFoundImages(
    { ...draft, assets: [], folder_batches },
    { images: imagesOf(taken), usable_only, notes },
    sidecar,
  );
}

/** Adds the images of the listed folders. */
async function importBatches(
  request: { id: string; revision: number },
  sidecar: Sidecar,
): Promise<DraftWithImages> {
  const draft = findRevision(sidecar.records, requiredText(request, 'id'), request.revision);
  const { folder_batches = [] } = draft;
  if (folder_batches.length === 0) throw refuse('没有待导入的文件夹，请先选择商品文件夹', 'no_folders');
  const folders = await Promise.all(
    folder_batches.map(async ({ folder, category }) => {
      const content = await readFolder(folder);
      if (!content) throw refuse(`文件夹“${basename(folder)}”已不在原处，请重新选择商品文件夹`, 'not_found');
      return { ...content, category };
    }),
  );
  return addFoundImages(
    { ...draft, folder_batches: [] },
    // The seller has read about the other files when the folders were listed.
    { images: imagesOf(folders), usable_only: true, notes: [] },
    sidecar,
  );
}

/** Adds images to the given draft, which isn't saved yet, and saves it. */
async function addFoundImages(
  { id, revision, assets, folder_batches }: Draft,
  chosen: ChosenImages,
  { root, records }: Sidecar,
): Promise<DraftWithImages> {
  if (chosen.images.length === 0) throw noImages(chosen.notes);
  return importImages(chosen, imageFolder(root, id), images =>
    records.change(() => {
      // Copying takes time. Meanwhile, another request may have changed the draft.
      const draft = findRevision(records, id, revision);
      const replaced = draft.assets.filter(({ id }) => !assets.some(kept => kept.id === id));
      const added = images.map((image): DraftAsset => {
        const asset = newAsset(image, records);
        // An image that was there before keeps its id, so that SKUs that use it keep it.
        const before = replaced.findIndex(
          ({ name, sha256 }) => name === image.name && sha256 === image.sha256,
        );
        return before < 0 ? asset : { ...asset, id: replaced.splice(before, 1)[0]?.id ?? asset.id };
      });
      return reviseDraft(records, draft, { assets: [...assets, ...added], folder_batches });
    }),
  );
}

/** Sorted by category, main images first. */
export function imagesOf(folders: Pick<FoundFolder, 'category' | 'images'>[]): ChosenImages['images'] {
  return Object.values(MATERIAL_FOLDERS).flatMap(category =>
    folders
      .filter(folder => folder.category === category)
      .flatMap(({ images }) => images.map(path => ({ path, category }))),
  );
}
