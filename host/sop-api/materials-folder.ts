import { mkdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { MATERIAL_FOLDERS } from '../../contract/listings/drafts.ts';
import { insideFolder, renameSafely, whenFree } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';

export function materialsRoot(root: string): string {
  return join(root, '商品素材');
}

/** The folder for the images of a listing. Its name is the draft's code, so that the seller finds it. */
export function materialsFolder(root: string, code: string): string {
  try {
    return insideFolder(materialsRoot(root), code);
  } catch {
    throw refuse('商品编码不能作为素材目录名');
  }
}

/** Creates a folder that no other job uses. A code can come a second time when the sidecar's records were lost. */
export async function claimMaterialsFolder(root: string, code: string): Promise<string> {
  await mkdir(materialsRoot(root), { recursive: true });
  for (let number = 1; ; number += 1) {
    const folder = materialsFolder(root, number === 1 ? code : `${code}-${number}`);
    const made = await mkdir(folder).then(
      () => true,
      error => allowOnly(error, 'EEXIST'),
    );
    if (!made) continue;
    await makeSubfolders(folder);
    return folder;
  }
}

/** Puts images into an empty materials folder, all or none. Fails when the folder has other files. */
export async function fillMaterialsFolder(
  folder: string,
  collect: (folder: string) => Promise<void>,
): Promise<void> {
  const incoming = `${folder}.new`;
  const removeIncoming = () => rm(incoming, { recursive: true, force: true, maxRetries: 5 });
  // An earlier attempt that was interrupted may have left files.
  await removeIncoming();
  await makeSubfolders(incoming);
  try {
    await collect(incoming);
    await removeEmpty(folder);
    await renameSafely(incoming, folder);
  } catch (error) {
    await removeIncoming().catch(() => {});
    throw error;
  }
}

/** The subfolders of a materials folder, one for each kind of image. */
function subfolders(folder: string): string[] {
  return Object.keys(MATERIAL_FOLDERS).map(kind => join(folder, kind));
}

async function makeSubfolders(folder: string): Promise<void> {
  for (const place of subfolders(folder)) await mkdir(place, { recursive: true });
}

async function removeEmpty(folder: string): Promise<void> {
  for (const place of [...subfolders(folder), folder]) {
    await whenFree(place, () => rmdir(place)).catch(error => {
      if (error.code === 'ENOTEMPTY') throw refuse(`素材目录中已有其他文件，请先把整个目录移走：“${folder}”`);
      allowOnly(error, 'ENOENT');
    });
  }
}

/** Returns false for the expected error, and throws any other. */
function allowOnly(error: NodeJS.ErrnoException, expected: string): false {
  if (error.code !== expected) throw error;
  return false;
}
