import { open, rm } from 'node:fs/promises';
import { setImmediate as letOthersRun } from 'node:timers/promises';
import { DamagedFileError, readIfPresent, replaceFile, whenFree } from './files.ts';

/** A file with one JSON value a line. An entry is in it whole or not at all. One call at a time. */
export interface Journal {
  /** In bytes; 0 as long as there is no file. */
  size(): number;
  /** Settles once the entry is safely on disk. Fails with ENOENT when somebody has removed the file. */
  append(entry: unknown): Promise<void>;
  /** Begins the file, or puts these entries in place of all others. */
  replace(entries: unknown[]): Promise<void>;
  remove(): Promise<void>;
}

/** Hands over the entries, oldest first. Fails with a `DamagedFileError` when one of them is no JSON or `take` fails. */
export async function openJournal(path: string, take: (entry: unknown) => void): Promise<Journal> {
  const bytes = await readIfPresent(path);
  let size = bytes ? await readEntries(bytes, take) : 0;

  return {
    size: () => size,
    async append(entry) {
      const line = journalLine(entry);
      await whenFree(async () => {
        await using file = await open(path, 'r+');
        // An entry that failed halfway, on a full disk for instance, has left its beginning.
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
      await whenFree(() => rm(path, { force: true }));
      size = 0;
    },
  };
}

/** Answers where the last whole entry ends. */
async function readEntries(bytes: Buffer, take: (entry: unknown) => void): Promise<number> {
  let start = 0;
  try {
    for (let end = bytes.indexOf('\n'); end !== -1; end = bytes.indexOf('\n', start)) {
      const line = bytes.subarray(start, end);
      // A power failure leaves zeros where the last entry didn't reach the disk. Nobody was told that it is stored.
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
