import { join } from 'node:path';
import { isRecord } from '../../contract/payload.ts';
import { DamagedFileError, readJson, replaceFile } from '../../platform/files.ts';
import { createTurns } from '../../platform/turns.ts';
import { fail } from './failure.ts';
import type { SetRecord } from './set-record.ts';

/** The stored sets. Each is one object in memory, on which everybody works. */
export interface Sets {
  /** The set with this id, or else the last one of the product. */
  find(job_id: string, set_id?: string): Promise<SetRecord | undefined>;
  read(set_id: string): Promise<SetRecord | undefined>;
  /** Makes a new set the last one of its product. */
  add(set: SetRecord): Promise<void>;
  /** Settles when the set is safely on disk as it is now. */
  save(set: SetRecord): Promise<void>;
}

const LARGEST = 64 * 1024 * 1024;

/** `opened` puts in order what the last end of the program has cut off. It runs once for each set that is read. */
export function openSets(folder: string, opened: (set: SetRecord) => Promise<void>): Sets {
  const last = join(folder, 'latest.json');
  const fileOf = (set_id: string) => join(folder, 'sets', `${set_id}.json`);
  const sets = new Map<string, Promise<SetRecord | undefined>>();
  const inTurn = createTurns();

  async function readStored(file: string): Promise<unknown> {
    try {
      return await readJson(file, { limit: LARGEST });
    } catch (error) {
      if (!(error instanceof DamagedFileError)) throw error;
      throw fail(`一键主图的记录损坏，无法读取。请把这个文件移到别处，再试一次：${file}`);
    }
  }

  async function lastSets(): Promise<Record<string, unknown>> {
    const known = await readStored(last);
    return isRecord(known) ? known : {};
  }

  async function open(set_id: string): Promise<SetRecord | undefined> {
    const set = (await readStored(fileOf(set_id))) as SetRecord | undefined;
    if (set) await opened(set);
    return set;
  }

  function read(set_id: string): Promise<SetRecord | undefined> {
    const known = sets.get(set_id);
    if (known) return known;
    const reading = open(set_id);
    sets.set(set_id, reading);
    // A file that is blocked or damaged now may be read later, and a set may be made under this id.
    const forget = () => void sets.delete(set_id);
    reading.then(set => set ?? forget(), forget);
    return reading;
  }

  async function save(set: SetRecord): Promise<void> {
    set.updated_at = new Date().toISOString();
    await replaceFile(fileOf(set.set_id), JSON.stringify(set, null, 2));
  }

  return {
    read,
    async find(job_id, set_id) {
      const id = set_id ?? (await lastSets())[job_id];
      return typeof id === 'string' ? read(id) : undefined;
    },
    async add(set) {
      await save(set);
      sets.set(set.set_id, Promise.resolve(set));
      await inTurn(last, async () => {
        const known = await lastSets();
        await replaceFile(last, JSON.stringify({ ...known, [set.job_id]: set.set_id }, null, 2));
      });
    },
    save,
  };
}
