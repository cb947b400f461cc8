import { basename } from 'node:path';
import type { FolderContent } from './image-files.ts';

/** The seller finds the others in the same folder. */
const MOST_NAMES = 10;

/** Why some of these files aren't in a draft: one sentence for all that have the same fault. */
export function faultSentences(paths: string[], faults: Map<string, string>): string[] {
  const refused = paths.filter(path => faults.has(path));
  const alike = Map.groupBy(refused, path => faults.get(path));
  return [...alike].map(([fault, files]) => `${namesOf(files)}${fault}`);
}

/** Names the files in these folders that are no images, in one short line. */
export function noImageNotes(folders: FolderContent[]): string[] {
  const others = folders.flatMap(({ others }) => others);
  return others.length > 0 ? [`${namesOf(others, '文件', 3)}不是图片，没有加入`] : [];
}

/** Such as “1.jpg”、“2.jpg”. Of many files, it names the first ones. */
export function namesOf(paths: string[], unit = '文件', most = MOST_NAMES): string {
  const names = paths.slice(0, most).map(path => `“${basename(path)}”`);
  return names.join('、') + (paths.length > most ? `等 ${paths.length} 个${unit}` : '');
}
