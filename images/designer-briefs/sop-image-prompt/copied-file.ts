import { existsSync } from 'node:fs';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { currentDigest } from '../../../platform/digest.ts';
import { whenFree } from '../../../platform/files.ts';

/**
 * Copies a file of any size, and says whether the copy has this digest. The file can change or vanish while others are copied. A
 * copy that is there already stays.
 */
export async function copyUnchanged(from: string, to: string, sha256: string): Promise<boolean> {
  if ((await currentDigest(to)) === sha256) return true;
  await whenFree(to, async () => {
    await mkdir(dirname(to), { recursive: true });
    // The copy of a file that can't be written can't be written either.
    await rm(to, { force: true });
  });
  await whenFree(from, () => copyFile(from, to)).catch(error => {
    if (existsSync(from)) throw error;
  });
  return (await currentDigest(to)) === sha256;
}
