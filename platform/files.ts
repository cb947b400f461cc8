import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readFileSync } from 'node:fs';
import {
  type FileHandle,
  mkdir,
  open,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Refusal } from './refusal.ts';
import { createTurns } from './turns.ts';

/** The content of a file, in one piece or in several. A large file is created and written in pieces. */
export type FileData =
  string | Uint8Array | Iterable<string | Uint8Array> | AsyncIterable<string | Uint8Array>;

/** The file can be read, but its content is damaged. */
export class DamagedFileError extends Error {}

/** Another program has blocked the file for longer than a moment, or the user has no right to it. */
export class BlockedFileError extends Refusal {
  constructor(path: string, cause: unknown) {
    const reason = `“${basename(path)}”正被其他程序占用（例如备份或杀毒软件），暂时不能使用`;
    super(`${reason}。请稍后再试；如果一直这样，请检查它的访问权限`, { status: 503, code: 'blocked_file' });
    this.cause = cause;
  }
}

/** Virus scanners and other programs block a file only for moments. So the work is tried again. */
const BLOCKED = new Set(['EPERM', 'EACCES', 'EBUSY', 'EROFS']);
const BLOCKED_PAUSES_MS = [20, 50, 100, 200, 400, 800];

/**
 * Windows reads these names as devices or streams, or changes them. They are refused on every system, because the
 * project folder may be moved.
 */
const DEVICE_NAME = /^(?:con|prn|aux|nul|conin\$|conout\$|com[\d¹²³]|lpt[\d¹²³]) *(?:\.|$)/i;
const MISREAD_NAME = /[\p{Cc}<>:"|?*]|[. ]$/u;

/** Writing many small pieces is slow. So they are collected until they have this size. */
const WRITTEN_TOGETHER = 4 * 1024 * 1024;

const inTurn = createTurns();

/**
 * Replaces a file, or creates it with its folder. A reader gets the old content or the new one, never a mixture. When a
 * file is replaced several times at once, the content of the last call stays.
 */
export function replaceFile(path: string, data: FileData): Promise<void> {
  const target = resolve(path);
  return inTurn(target, () => writeBeside(target, data));
}

/**
 * Works with a file or a folder, and tries again while another program blocks it. Fails with a `BlockedFileError` when
 * this takes too long.
 */
export async function whenFree<T>(path: string, work: () => Promise<T>): Promise<T> {
  for (let tries = 0; ; tries += 1) {
    try {
      return await work();
    } catch (error) {
      if (!BLOCKED.has(errorCode(error))) throw error;
      const wait = BLOCKED_PAUSES_MS[tries];
      if (wait === undefined) throw new BlockedFileError(path, error);
      await pause(wait);
    }
  }
}

export async function readIfPresent(path: string): Promise<Buffer | undefined> {
  try {
    return await whenFree(path, () => readFile(path));
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/** Reads a small file at once. Fails with a `BlockedFileError` when another program blocks it at this moment. */
export function readAtOnce(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch (error) {
    throw BLOCKED.has(errorCode(error)) ? new BlockedFileError(path, error) : error;
  }
}

export function removeIfPresent(path: string): Promise<void> {
  return whenFree(path, () => rm(path, { force: true }));
}

/** Renames a file or a folder. After that, not even a power failure brings the old name back. */
export async function renameSafely(from: string, to: string): Promise<void> {
  await whenFree(to, () => rename(from, to));
  // Windows and some file systems can't flush a folder. The file has its new name all the same.
  if (process.platform !== 'win32') await flushFolder(dirname(to)).catch(() => {});
}

/**
 * Removes the unfinished files that `replaceFile` leaves when the program ends in the middle. Files that are in use
 * stay.
 */
export async function removeUnfinished(path: string): Promise<void> {
  const folder = dirname(path);
  const names = await readdir(folder).catch(() => []);
  const unfinished = names.filter(name => name.startsWith(`${basename(path)}.`) && name.endsWith('.tmp'));
  await Promise.all(unfinished.map(name => rm(join(folder, name)).catch(() => {})));
}

/** Removes what was last changed longer ago. Files that are in use stay. */
export async function removeOld(folder: string, keptMs: number): Promise<void> {
  const oldest = Date.now() - keptMs;
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    const isOld = await stat(path).then(
      ({ mtimeMs }) => mtimeMs < oldest,
      () => false,
    );
    if (isOld) await rm(path, { recursive: true }).catch(() => {});
  }
}

/**
 * The JSON in a file, or undefined when there is no file. Fails with a `DamagedFileError` when the content isn't JSON,
 * and with another error when the file is larger than `limit` bytes or can't be read.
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

/** The content of a file. Fails when it has more than `limit` bytes. */
export function readLimited(path: string, limit: number): Promise<Buffer> {
  return whenFree(path, async () => {
    await using file = await open(path);
    const { size } = await file.stat();
    if (size > limit) throw new Error(`文件“${basename(path)}”过大，无法读取`);
    return await file.readFile();
  });
}

/** Keeps a damaged file under a new name, and returns its new path. */
export async function keepDamagedFile(path: string): Promise<string> {
  // The new name is reserved first. So the renaming can't replace another file.
  const stem = `${path}.damaged-${new Date().toISOString().replaceAll(/[-:.]/g, '')}`;
  const kept = await reserveName(stem);
  try {
    await renameSafely(path, kept);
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
 * The absolute path of something inside a folder. It doesn't have to exist yet. Refuses a path that leaves the folder,
 * the folder itself, a link on the way, and names that Windows would change.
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

/** Whether an existing path is really below a folder when all links are followed. */
export async function isBelow(folder: string, path: string): Promise<boolean> {
  try {
    return partBelow(await realpath(folder), await realpath(path)) !== null;
  } catch {
    return false;
  }
}

/** A text as the name of a file. Every system takes it, and a path with it doesn't become too long. */
export function fileNameFrom(text: string, most = 60): string {
  const plain = text
    .replace(/[\p{Cc}<>:"/\\|?*]+/gu, '_')
    .replace(/\s+/g, ' ')
    .trim();
  const name = [...plain]
    .slice(0, most)
    .join('')
    .replace(/[. ]+$/, '');
  return DEVICE_NAME.test(name) ? `_${name}` : name;
}

/** The path from a folder to something in it. Null for the folder itself, and for what lies outside. */
export function partBelow(folder: string, path: string): string | null {
  const part = relative(folder, path);
  const outside = part === '' || part === '..' || part.startsWith(`..${sep}`) || isAbsolute(part);
  return outside ? null : part;
}

async function writeBeside(target: string, data: FileData): Promise<void> {
  const folder = dirname(target);
  await mkdir(folder, { recursive: true }).catch(error => {
    // Windows refuses to create the root of a drive, such as `E:\`, although it exists.
    if (!existsSync(folder)) throw error;
  });
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    await writeFlushed(await whenFree(target, () => open(temporary, 'wx')), data);
    await renameSafely(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

async function flushFolder(path: string): Promise<void> {
  await using folder = await open(path);
  await folder.sync();
}

async function writeFlushed(opened: FileHandle, data: FileData): Promise<void> {
  await using file = opened;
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
    // On a disk that is nearly full, only a part may be written. Then writing the rest fails with the reason.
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

function errorCode(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? '';
}
