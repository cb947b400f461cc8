import { randomUUID } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import { link, lstat, mkdir, open, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

/**
 * A folder outside the project for files that no other user may read or replace. It isn't needed on Windows, which has
 * its own protection for them.
 */
export async function privateFolder(): Promise<string> {
  const folder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'vendara');
  await mkdir(dirname(folder), { recursive: true });
  await mkdir(folder, { mode: 0o700 }).catch(error => {
    if (error.code !== 'EEXIST') throw error;
  });
  const entry = await lstat(folder);
  if (!entry.isDirectory()) throw new Error(`${folder} 不是文件夹`);
  requireOwnerOnly(folder, entry);
  return folder;
}

/** The content of a file in the private folder. The first call creates the file, and it never changes after that. */
export async function createdOnce(name: string, make: () => Uint8Array): Promise<Buffer> {
  const path = join(await privateFolder(), name);
  return (await readPrivate(path)) ?? (await makePrivate(path, make()));
}

async function readPrivate(path: string): Promise<Buffer | null> {
  try {
    await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW);
    requireOwnerOnly(path, await file.stat());
    return await file.readFile();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/** When two programs create the file at the same time, `link` fails for the second one, and both use the first file. */
async function makePrivate(path: string, content: Uint8Array): Promise<Buffer> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    await using file = await open(temporary, 'wx', 0o600);
    await file.writeFile(content);
    await file.sync();
    await link(temporary, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    await rm(temporary, { force: true });
  }
  const kept = await readPrivate(path);
  if (!kept) throw new Error(`无法保存 ${path}`);
  return kept;
}

function requireOwnerOnly(path: string, entry: Stats): void {
  if (entry.uid !== process.getuid?.()) throw new Error(`${path} 属于其他用户，不能使用`);
  if (entry.mode & 0o077) throw new Error(`${path} 可被其他用户访问，请改为仅本人可访问后重试`);
}
