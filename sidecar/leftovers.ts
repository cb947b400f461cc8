import { readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setImmediate as restOfTurn } from 'node:timers/promises';
import { imageFolder } from './drafts/image-files.ts';
import { previewFile } from './drafts/previews.ts';
import { lookUpDraft } from './drafts/records.ts';
import type { Sidecar } from './sidecar.ts';

/** How the copy of an image is called, with whatever belongs to it: its preview, or a file that was never finished. */
const IMAGE_COPY = /^[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}\.\w+/;
/** An export that was never finished. */
const UNFINISHED_EXPORT = /^(?:运行记录|飞书模板备份)-.*\.tmp$/;

/** Open for as long as this process is at work. */
let presence: DatabaseSync | undefined;

/**
 * Removes what nobody needs any more: images that their draft no longer names, and files over which a process was
 * killed. It goes by what was there before the first command: whatever comes later may only be on its way.
 */
export function removeLeftovers(sidecar: Sidecar): void {
  const { root } = sidecar;
  const exports = join(root, 'runtime/exports');
  const found = whenAlone(root, () => ({
    images: imageCopies(root),
    unfinished: namesIn(exports).filter(name => UNFINISHED_EXPORT.test(name)),
  }));
  if (!found) return;
  void removeImages(found.images, sidecar);
  for (const name of found.unfinished) void remove(join(exports, name));
}

/** The sidecar before this one may still be at its last import. Then the next start looks, as after any failure. */
function whenAlone<R>(root: string, look: () => R): R | undefined {
  try {
    presence = new DatabaseSync(join(root, 'runtime/sidecar.lock'));
    try {
      presence.exec('BEGIN EXCLUSIVE');
      return look();
    } finally {
      if (presence.isTransaction) presence.exec('ROLLBACK');
      // To read is enough to keep others from being alone.
      presence.exec('PRAGMA busy_timeout = 5000; BEGIN; SELECT * FROM sqlite_schema');
    }
  } catch {
    return undefined;
  }
}

/** The copies in each draft's folder, by the draft's id. Whatever else is there isn't the sidecar's. */
function imageCopies(root: string): [id: string, names: string[]][] {
  return namesIn(imageFolder(root, '')).map(id => {
    return [id, namesIn(imageFolder(root, id)).filter(name => IMAGE_COPY.test(name))];
  });
}

async function removeImages(folders: [id: string, names: string[]][], sidecar: Sidecar): Promise<void> {
  const { root, records } = sidecar;
  for (const [id, names] of folders) {
    // Requests come first.
    await restOfTurn();
    const draft = lookUpDraft(records, id);
    const named = new Set(draft?.assets.flatMap(({ file }) => [file, previewFile(file)]));
    // Whoever deletes a draft is told that its images stay.
    const needless = names.filter(name => name.endsWith('.tmp') || (draft && !named.has(name)));
    for (const name of needless) await remove(join(imageFolder(root, id), name));
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** What somebody holds at the moment stays for the next start. */
async function remove(file: string): Promise<void> {
  await rm(file, { force: true }).catch(() => {});
}
