import { open, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** What can't change without one of these files changing. */
const DATABASE = 'runtime/app.db';
const LOG = 'runtime/app.db-wal';
const INDEX = 'runtime/app.db-shm';

/**
 * The database changes the beginning of its index with each transaction. Windows may tell the new time of a file only
 * when the file is closed, and a log that is used again keeps its size.
 */
const INDEX_HEADER_LENGTH = 96;

/** Names the present state of all drafts; undefined when it can't be told. */
export async function fingerprint(root: string): Promise<string | undefined> {
  try {
    const parts = await Promise.all([
      describe(join(root, DATABASE)),
      describe(join(root, LOG)).catch(orMissing),
      indexHeader(join(root, INDEX)).catch(orMissing),
    ]);
    return parts.join('|');
  } catch {
    return undefined;
  }
}

async function describe(file: string): Promise<string> {
  const { ino, size, mtimeNs, ctimeNs } = await stat(file, { bigint: true });
  return [ino, size, mtimeNs, ctimeNs].join(':');
}

async function indexHeader(path: string): Promise<string> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(INDEX_HEADER_LENGTH));
  return buffer.toString('hex', 0, bytesRead);
}

function orMissing(error: NodeJS.ErrnoException): string {
  if (error.code === 'ENOENT') return 'missing';
  throw error;
}
