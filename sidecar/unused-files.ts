import { readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setImmediate as afterRequests } from 'node:timers/promises';
import { imageFolder } from './drafts/image-files.ts';
import { previewFile } from './drafts/previews.ts';
import { readDraft } from './drafts/records.ts';
import type { Sidecar } from './sidecar.ts';

/** The name of an image copy, of its preview, or of a copy that was never finished. */
const IMAGE_COPY = /^[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}\.\w+/;
/** An export that was never finished. */
const UNFINISHED_EXPORT = /^(?:运行记录|飞书模板备份)-.*\.tmp$/;

/** Stays open as long as this process runs: it shows other sidecars that this one is running. */
let lock: DatabaseSync | undefined;

/**
 * Removes images that their draft no longer uses, and files that were never finished because the process was killed.
 * The files are listed before the first command: later files may belong to an import that is still running.
 */
export function removeUnusedFiles(sidecar: Sidecar): void {
  const { root } = sidecar;
  const exports = join(root, 'runtime/exports');
  const found = ifOnlySidecar(root, () => ({
    images: imageCopies(root),
    unfinished: namesIn(exports).filter(name => UNFINISHED_EXPORT.test(name)),
  }));
  if (!found) return;
  void removeImages(found.images, sidecar);
  for (const name of found.unfinished) void remove(join(exports, name));
}

/**
 * Calls `look` only when no other sidecar runs in this project: the last one may still be busy with an import. If
 * another one runs, or if anything fails, the next start tries again.
 */
function ifOnlySidecar<R>(root: string, look: () => R): R | undefined {
  try {
    lock = new DatabaseSync(join(root, 'runtime/sidecar.lock'));
    try {
      lock.exec('BEGIN EXCLUSIVE');
      return look();
    } finally {
      if (lock.isTransaction) lock.exec('ROLLBACK');
      // An open read is enough: another sidecar can't get exclusive access meanwhile.
      lock.exec('PRAGMA busy_timeout = 5000; BEGIN; SELECT * FROM sqlite_schema');
    }
  } catch {
    return undefined;
  }
}

/** The image copies in each draft's folder, by the draft's id. Other files there don't belong to the sidecar. */
function imageCopies(root: string): [id: string, names: string[]][] {
  return namesIn(imageFolder(root, '')).map(id => {
    return [id, namesIn(imageFolder(root, id)).filter(name => IMAGE_COPY.test(name))];
  });
}

async function removeImages(folders: [id: string, names: string[]][], sidecar: Sidecar): Promise<void> {
  const { root, records } = sidecar;
  for (const [id, names] of folders) {
    // Requests must not wait for this work.
    await afterRequests();
    const draft = readDraft(records, id);
    const used = new Set(draft?.assets.flatMap(({ file }) => [file, previewFile(file)]));
    // The images of a deleted draft stay: the seller was told so.
    const unused = names.filter(name => name.endsWith('.tmp') || (draft && !used.has(name)));
    for (const name of unused) await remove(join(imageFolder(root, id), name));
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** A file that another program has open can't be removed. The next start tries again. */
async function remove(file: string): Promise<void> {
  await rm(file, { force: true }).catch(() => {});
}
