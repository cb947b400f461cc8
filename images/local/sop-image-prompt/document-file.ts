import { open } from 'node:fs/promises';
import { bytesDigest, currentDigest } from '../../../platform/digest.ts';
import { BlockedFileError, replaceFile, whenFree } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';

const EXTENSION = /\.docx$/i;

/** The place that the seller has chosen for a document, and the folder beside it for all that belongs to it. */
export function documentPlace(chosen: string, token: string): { path: string; folder: string } {
  const path = EXTENSION.test(chosen) ? chosen : `${chosen}.docx`;
  return { path, folder: `${path.replace(EXTENSION, '')}_资料_${token.slice(0, 8)}` };
}

/** Word keeps others from writing what it shows. The seller learns it before large files are copied. */
export function requireClosed(path: string): Promise<void> {
  return unlessOpenElsewhere(() =>
    whenFree(path, async () => {
      try {
        await using _ = await open(path, 'r+');
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      }
    }),
  );
}

export async function saveDocument(path: string, document: Buffer): Promise<void> {
  await unlessOpenElsewhere(() => replaceFile(path, document));
  if ((await currentDigest(path)) !== bytesDigest(document)) throw refuse('文档保存回读不一致');
}

async function unlessOpenElsewhere(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    if (!(error instanceof BlockedFileError)) throw error;
    throw refuse('文档没有保存：同名文档正在其他程序中打开。请先关闭它，再保存一次');
  }
}
