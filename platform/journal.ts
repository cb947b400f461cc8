import { open } from 'node:fs/promises';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { DamagedFileError, readIfPresent, removeIfPresent, replaceFile, whenFree } from './files.ts';

/**
 * A file with one JSON value in each line. An entry is stored completely or not at all. Only one call may run at a
 * time.
 */
export interface Journal {
  /** In bytes. It is 0 when there is no file. */
  size(): number;
  /** Settles when the entry is safely on disk. Fails with ENOENT when somebody has removed the file. */
  append(entry: unknown): Promise<void>;
  /** Creates the file, or replaces all its entries. */
  replace(entries: unknown[]): Promise<void>;
  remove(): Promise<void>;
}

/**
 * Opens a journal, and calls `take` with each entry, the oldest first. Fails with a `DamagedFileError` when an entry
 * isn't JSON or when `take` fails.
 */
export async function openJournal(path: string, take: (entry: unknown) => void): Promise<Journal> {
  const bytes = await readIfPresent(path);
  let size = bytes ? await readEntries(bytes, take) : 0;

  return {
    size: () => size,
    async append(entry) {
      const line = journalLine(entry);
      await whenFree(path, async () => {
        await using file = await open(path, 'r+');
        // On a full disk, for example, an entry may have been written only in part. That part is removed here.
        await file.truncate(size);
        let written = 0;
        while (written < line.length) {
          const { bytesWritten } = await file.write(line, written, line.length - written, size + written);
          written += bytesWritten;
        }
        await file.datasync();
      });
      size += line.length;
    },
    async replace(entries) {
      const lines = entries.map(journalLine);
      await replaceFile(path, lines);
      size = lines.reduce((sum, { length }) => sum + length, 0);
    },
    async remove() {
      await removeIfPresent(path);
      size = 0;
    },
  };
}

/** Returns the position at which the last complete entry ends. */
async function readEntries(bytes: Buffer, take: (entry: unknown) => void): Promise<number> {
  let start = 0;
  try {
    for (let end = bytes.indexOf('\n'); end !== -1; end = bytes.indexOf('\n', start)) {
      const line = bytes.subarray(start, end);
      // After a power failure, an entry that didn't reach the disk has zeros. Nobody was told that it is stored.
      if (end + 1 === bytes.length && line.includes(0)) break;
      take(JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(line)));
      start = end + 1;
      await letOthersRun();
    }
    if (start === 0) throw new Error('There is no entry, and the file began with one');
  } catch (cause) {
    throw new DamagedFileError('The journal is damaged', { cause });
  }
  return start;
}

function journalLine(entry: unknown): Buffer {
  return Buffer.from(`${JSON.stringify(entry)}\n`);
}
