import { lstat, readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { fileDigests, textDigest } from '../../platform/digest.ts';

export interface AppPayload {
  layout: 'archive' | 'directory';
  /** SHA-256 in upper-case hex, like the installer's digests. */
  hash: string;
}

/** The digest of the program's code, which is one file or a folder. */
export async function appPayload(path: string): Promise<AppPayload> {
  const payload = await lstat(path);
  if (payload.isFile()) {
    const [hash = ''] = await upperCaseDigests([path]);
    return { layout: 'archive', hash };
  }
  if (!payload.isDirectory()) throw new Error(`程序内容不是文件或文件夹：${path}`);

  const entries = await readdir(path, { recursive: true, withFileTypes: true });
  const link = entries.find(entry => entry.isSymbolicLink());
  if (link) throw new Error(`程序内容不能包含链接：${join(link.parentPath, link.name)}`);
  const files = entries.filter(entry => entry.isFile()).map(entry => join(entry.parentPath, entry.name));
  const digests = await upperCaseDigests(files);
  const lines = await Promise.all(
    files.map(async (file, index) => {
      const { size } = await lstat(file);
      return `${relative(path, file).replaceAll(sep, '/')}|${size}|${digests[index]}\n`;
    }),
  );
  return { layout: 'directory', hash: textDigest(lines.sort().join('')).toUpperCase() };
}

export async function upperCaseDigests(paths: string[]): Promise<string[]> {
  const digests = await fileDigests(paths);
  return digests.map(digest => digest.toUpperCase());
}
