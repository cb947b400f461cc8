import { stat } from 'node:fs/promises';
import { join } from 'node:path';

/** What can't change without one of these files changing. */
const DATABASE = 'runtime/app.db';
const COMPANIONS = ['runtime/app.db-wal', 'runtime/app.db-shm'];

/** Names the present state of all drafts; undefined when it can't be told. */
export async function fingerprint(root: string): Promise<string | undefined> {
  try {
    const parts = [describe(join(root, DATABASE))];
    for (const file of COMPANIONS) parts.push(describe(join(root, file)).catch(orMissing));
    return (await Promise.all(parts)).join('|');
  } catch {
    return undefined;
  }
}

async function describe(file: string): Promise<string> {
  const { ino, size, mtimeNs, ctimeNs } = await stat(file, { bigint: true });
  return [ino, size, mtimeNs, ctimeNs].join(':');
}

function orMissing(error: NodeJS.ErrnoException): string {
  if (error.code === 'ENOENT') return 'missing';
  throw error;
}
