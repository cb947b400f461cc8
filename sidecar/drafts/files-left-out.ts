import { basename } from 'node:path';
import { faultSentences, quotedNames } from '../../contract/products/photo-fault.ts';
import type { FolderContent } from './folder-contents.ts';

/** Why some of these files aren't in a draft: one sentence for all that have the same fault. */
export function faultsOf(paths: string[], faults: Map<string, string>): string[] {
  return faultSentences(
    paths.flatMap(path => {
      const fault = faults.get(path);
      return fault ? { name: basename(path), fault } : [];
    }),
  );
}

/** Suppliers send their photos like this. */
const PACKED = /\.(?:zip|rar|7z)$/i;

/** Names the files in these folders that are no images, in one short line for each remedy. */
export function noImageNotes(folders: FolderContent[]): string[] {
  const others = folders.flatMap(({ others }) => others);
  const note = (paths: string[], fault: string) =>
    paths.length > 0 ? [`${namesOf(paths, '文件', 3)}${fault}`] : [];
  return [
    ...note(
      others.filter(path => PACKED.test(path)),
      '是压缩包，请解压后再选择',
    ),
    ...note(
      others.filter(path => !PACKED.test(path)),
      '不是图片，没有加入',
    ),
  ];
}

export function namesOf(paths: string[], unit?: string, most?: number): string {
  return quotedNames(
    paths.map(path => basename(path)),
    unit,
    most,
  );
}
