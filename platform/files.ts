import { randomUUID } from 'node:crypto';
import { lstatSync } from 'node:fs';
import {
  type FileHandle,
  mkdir,
  open,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { createTurns } from './turns.ts';

/** A whole file, or its pieces in order: a large one is made and written piece by piece. */
export type FileData =
  string | Uint8Array | Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>;

/** The file is there and readable, but its content is broken. */
export class DamagedFileError extends Error {}

/** A virus scanner or a reader holds a file for moments only, so what it refuses is tried again. */
const BUSY = new Set(['EPERM', 'EACCES', 'EBUSY']);
const BUSY_PAUSES = [20, 50, 100, 200, 400, 800];

/** What Windows takes for a device, a stream or another name. Refused everywhere: a project folder may move. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|conin\$|conout\$|com[\d¹²³]|lpt[\d¹²³]) *(?:\.|$)/i;
const MISREAD_NAME = /[\p{Cc}<>:"|?*]|[. ]$/u;

/** Many small writes cost more time than their bytes, so pieces are written together from this size on. */
const WRITTEN_TOGETHER = 4 * 1024 * 1024;

const inTurn = createTurns();

/**
 * Replaces a file, or makes it and its folder. Whoever reads it meets the old content or the new one, never a
 * part. Of several replacements of one file the last call's content stays.
 */
export function replaceFile(path: string, data: FileData): Promise<void> {
  const target = resolve(path);
  return inTurn(target, () => writeBeside(target, data));
}

/** Works with a file as soon as nobody else holds it. */
export async function whenFree<T>(work: () => Promise<T>): Promise<T> {
  for (const wait of BUSY_PAUSES) {
    try {
      return await work();
    } catch (error) {
      if (!BUSY.has(errorCode(error))) throw error;
    }
    await pause(wait);
  }
  return await work();
}

export async function readIfPresent(path: string): Promise<Buffer | undefined> {
  try {
    return await whenFree(() => readFile(path));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/** Gives something its new name for good: after this, not even a power failure brings the old one back. */
export async function renameForGood(from: string, to: string): Promise<void> {
  await whenFree(() => rename(from, to));
  // Windows can't flush a folder, and neither can some file systems. The new name stands all the same.
  if (process.platform !== 'win32') await flushFolder(dirname(to)).catch(() => {});
}

/** Removes what replacements left beside a file when the program ended in their midst. What is held stays for now. */
export async function removeUnfinished(path: string): Promise<void> {
  const folder = dirname(path);
  const names = await readdir(folder).catch(() => []);
  const unfinished = names.filter(name => name.startsWith(`${basename(path)}.`) && name.endsWith('.tmp'));
  await Promise.all(unfinished.map(name => rm(join(folder, name)).catch(() => {})));
}

/**
 * A file's JSON, or undefined when there is no file. Fails with a `DamagedFileError` when it holds no JSON, and
 * with another error when it is larger than `limit` bytes or out of reach.
 */
export async function readJson(path: string, { limit }: { limit: number }): Promise<unknown> {
  let bytes: Buffer;
  try {
    bytes = await readLimited(path, limit);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch (cause) {
    throw new DamagedFileError(`文件“${basename(path)}”已损坏，无法读取`, { cause });
  }
}

/** A file's bytes, unless there are more than `limit`. */
export async function readLimited(path: string, limit: number): Promise<Buffer> {
  await using file = await open(path);
  const { size } = await file.stat();
  if (size > limit) throw new Error(`文件“${basename(path)}”过大，无法读取`);
  return await file.readFile();
}

/** Keeps a damaged file under a new name beside it and returns its path there. */
export async function setAside(path: string): Promise<string> {
  // Renaming onto an empty file of its own can't replace anybody else's.
  const stem = `${path}.damaged-${new Date().toISOString().replaceAll(/[-:.]/g, '')}`;
  const kept = await reserveName(stem);
  try {
    await renameForGood(path, kept);
  } catch (error) {
    await rm(kept, { force: true });
    throw error;
  }
  return kept;
}

/** Creates an empty file under the first free name, such as `name.csv` or `name-2.csv`, and returns its path. */
export async function reserveName(stem: string, extension = ''): Promise<string> {
  for (let number = 1; ; number += 1) {
    const path = `${number === 1 ? stem : `${stem}-${number}`}${extension}`;
    try {
      await writeFile(path, '', { flag: 'wx' });
      return path;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

/**
 * The absolute path of something inside a folder, which need not exist yet. Refuses a way out of the folder, the
 * folder itself, a link or junction on the way, and names that Windows reads as something else.
 */
export function insideFolder(folder: string, ...segments: string[]): string {
  if (segments.some(segment => isAbsolute(segment))) throw new Error('文件路径必须是相对路径');
  const root = resolve(folder);
  const path = resolve(root, ...segments);
  const names = partBelow(root, path)?.split(sep);
  if (!names) throw new Error('文件越界');
  if (names.some(name => DEVICE_NAME.test(name) || MISREAD_NAME.test(name)))
    throw new Error('文件路径包含不允许的名称');

  let place = root;
  for (const name of names) {
    place = join(place, name);
    const entry = lstatSync(place, { throwIfNoEntry: false });
    if (!entry) break;
    if (entry.isSymbolicLink()) throw new Error(place === path ? '文件不能为链接' : '目录不能为链接');
  }
  return path;
}

/** Whether an existing path truly lies below a folder, all links followed. */
export async function isBelow(folder: string, path: string): Promise<boolean> {
  try {
    return partBelow(await realpath(folder), await realpath(path)) !== null;
  } catch {
    return false;
  }
}

async function writeBeside(target: string, data: FileData): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    await writeFlushed(temporary, data);
    await renameForGood(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

async function flushFolder(path: string): Promise<void> {
  await using folder = await open(path);
  await folder.sync();
}

async function writeFlushed(path: string, data: FileData): Promise<void> {
  await using file = await open(path, 'wx');
  if (typeof data === 'string' || data instanceof Uint8Array) await file.writeFile(data);
  else await writePieces(file, data);
  await file.sync();
}

async function writePieces(
  file: FileHandle,
  data: Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>,
): Promise<void> {
  let pieces: Uint8Array[] = [];
  let size = 0;
  const flush = async () => {
    const { bytesWritten } = await file.writev(pieces);
    // A disk that is nearly full may take a part only; the rest then tells what is wrong.
    if (bytesWritten < size) await file.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
    pieces = [];
    size = 0;
  };
  for await (const piece of data) {
    const bytes = typeof piece === 'string' ? Buffer.from(piece) : piece;
    pieces.push(bytes);
    size += bytes.length;
    if (size >= WRITTEN_TOGETHER) await flush();
  }
  if (size > 0) await flush();
}

function partBelow(folder: string, path: string): string | null {
  const part = relative(folder, path);
  const outside = part === '' || part === '..' || part.startsWith(`..${sep}`) || isAbsolute(part);
  return outside ? null : part;
}

function errorCode(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? '';
}
