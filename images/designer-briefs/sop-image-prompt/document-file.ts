import { mkdir, open, rmdir } from 'node:fs/promises';
import { bytesDigest, currentDigest } from '../../../platform/digest.ts';
import { BlockedFileError, replaceFile, whenFree } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';

const EXTENSION = /\.docx$/i;

/** Where the seller wants a document, with the folder beside it for all that belongs to it. */
interface DocumentPlace {
  path: string;
  folder: string;
}

export function documentPlace(chosen: string, token: string): DocumentPlace {
  const path = EXTENSION.test(chosen) ? chosen : `${chosen}.docx`;
  return { path, folder: `${path.replace(EXTENSION, '')}_资料_${token.slice(0, 8)}` };
}

/**
 * Word keeps others from writing what it shows, and some folders take no files. The seller learns it before large ones are
 * copied.
 */
export function requireWritable({ path, folder }: DocumentPlace): Promise<void> {
  return unlessBlocked(() =>
    whenFree(path, async () => {
      if (await mkdir(folder, { recursive: true })) await rmdir(folder);
      try {
        await using _ = await open(path, 'r+');
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      }
    }),
  );
}

export async function saveDocument(path: string, document: Buffer): Promise<void> {
  await unlessBlocked(() => replaceFile(path, document));
  if ((await currentDigest(path)) !== bytesDigest(document)) throw refuse('文档保存回读不一致');
}

async function unlessBlocked(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    if (!(error instanceof BlockedFileError)) throw error;
    const reasons = '同名文档正在其他程序中打开，或这个文件夹不能写入';
    throw refuse(`文档没有保存：${reasons}。请先关闭那个文档，或换一个文件夹，再保存一次`);
  }
}
