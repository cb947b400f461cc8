/*
 * Lets the seller walk through the folders in a dialog and returns the path of a folder or of a
 * file to save, or null if they give up. Each round of the loop shows one view in the page and
 * gets one choice, which leads to the next view or to the result. The host alone reads the disk,
 * and it writes nothing.
 */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { pageScript } from '../page-script.ts';
import type { FirstWindow } from './first-window.ts';
import type { SaveTargetOptions } from './index.ts';
import type { FolderChoice, FolderView } from './page-messages.ts';
import { openDialog } from './popup-window.ts';

/*
 * Outside Windows, the system has no dialog that a program can open for a folder or a new file. The browser's dialogs
 * don't tell the path of an empty folder or of a file that doesn't exist yet. So the program shows a window of its
 * own.
 */

const SIZE = { width: 560, height: 480 };

export function chooseFolder(first: FirstWindow, { title }: { title: string }): Promise<string | null> {
  return browse(first, title);
}

export function chooseSaveTarget(
  first: FirstWindow,
  { title, suggestedName, filters }: SaveTargetOptions,
): Promise<string | null> {
  return browse(first, title, suggestedName, filters?.[0]?.extensions[0]);
}

async function browse(
  first: FirstWindow,
  title: string,
  suggestedName?: string,
  extension?: string,
): Promise<string | null> {
  const script = await pageScript(new URL('./folder-window.page.ts', import.meta.url));
  const dialog = await openDialog(first, SIZE);
  try {
    // The name stays undefined when a folder is wanted, and that tells the page which form to
    // show.
    let view: FolderView = { title, name: suggestedName, ...(await readFolder(homedir())) };
    let replaced: string | undefined;
    for (;;) {
      const choice = await dialog.show<FolderChoice | undefined>(script, view);
      if (!choice) return null;
      if (choice.open !== undefined) {
        // If the folder can't be read, only a notice comes back, so the former folder stays in
        // view.
        const next = await readFolder(choice.open).catch(() => ({ notice: '打不开这个文件夹' }));
        // The order matters: the old notice is cleared first, then the next folder or a new notice
        // is laid over it.
        view = { ...view, notice: undefined, ...next, name: suggestedName && choice.name };
        continue;
      }
      if (suggestedName === undefined) return view.folder;

      // Only the last part of the typed name counts, so ../a becomes a and the file stays in the
      // folder shown.
      const target = join(view.folder, withExtension(basename(choice.name), extension));
      // An existing file is returned only when the same full path is chosen again after the
      // notice. Another name or folder that also exists is asked about anew.
      if (!existsSync(target) || target === replaced) return target;
      replaced = target;
      view = { ...view, name: choice.name, notice: '已有同名文件，再次点“保存”将替换它' };
    }
  } finally {
    await dialog.close();
  }
}

async function readFolder(path: string): Promise<Pick<FolderView, 'folder' | 'parent' | 'folders'>> {
  const folder = resolve(path);
  const entries = await readdir(folder, { withFileTypes: true });
  // Symbolic links don't count as directories here, so they aren't listed.
  const folders = entries.filter(entry => entry.isDirectory() && !entry.name.startsWith('.'));
  const names = folders.map(entry => entry.name).toSorted(new Intl.Collator('zh-CN').compare);
  // The parent of / is / again, by which the page knows the root.
  return { folder, parent: dirname(folder), folders: names };
}

function withExtension(name: string, extension: string | undefined): string {
  // With xlsx, A.XLSX stays as it is, while a.xls becomes a.xls.xlsx.
  if (extension === undefined || name.toLowerCase().endsWith(`.${extension}`)) return name;
  return `${name}.${extension}`;
}
