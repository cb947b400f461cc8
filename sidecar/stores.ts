import { join } from 'node:path';
import { isRecord, requiredText, text } from '../contract/payload.ts';
import type { PlatformIdentity, StoreRecord } from '../contract/stores.ts';
import { readJson } from '../platform/files.ts';
import { Refusal } from '../platform/refusal.ts';
import { now } from './clock.ts';
import type { Kind, Records } from './database.ts';
import { notFound, refuse } from './refusal.ts';
import { sampleStores } from './sample-stores.ts';
import { requireConnection } from './settings.ts';
import type { Answers, Sidecar } from './sidecar.ts';

export const storesCommands = {
  'stores.list': listStores,
  'stores.samples': () => ({ samples: true }),
  'stores.sync': syncStores,
  'stores.group.set': setStoreGroup,
} satisfies Answers;

/** A type alias, so that it is a `StoreRecord` as well. */
export type Store = {
  record_id: string;
  name: string;
  /** The row of the store in Feishu's table. */
  fields: Record<string, unknown>;
  /**
   * The shop that the store's browser is logged in to, or null. It is read from the store table only when the store is
   * new. After that, only a login check changes it.
   */
  logged_in: PlatformIdentity | null;
  /** What the store does with a submitted product. Without a value it takes the product. */
  on_submission?: 'take' | 'refuse' | 'never_answer';
  local_group?: string;
  login_status?: string;
  /** In Unix seconds. */
  last_checked?: number;
  platform_identity?: PlatformIdentity | null;
};

const STORES: Kind<Store> = { name: 'stores' };
const LARGEST_TABLE = 64 * 1024 * 1024;

export async function prepareStores(sidecar: Sidecar): Promise<void> {
  if (readStores(sidecar.records).length > 0) return;
  try {
    await readStoreTable(sidecar);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    console.error(`There are no stores yet: ${error.message}`);
  }
}

export function readStores(records: Records): readonly Store[] {
  return records.readAll(STORES);
}

export function readStore(records: Records, recordId: string): Store | undefined {
  return records.read(STORES, recordId);
}

export function findStore(records: Records, recordId: string): Store {
  const store = readStore(records, recordId);
  if (!store) throw notFound();
  return store;
}

export function saveStore(records: Records, store: Store): void {
  records.write(STORES, store.record_id, store);
}

/** Whether the browser shows the store's own shop. True as long as the store's identity isn't saved. */
export function showsOwnShop({ platform_identity, logged_in }: Store): boolean {
  return !platform_identity || platform_identity.platform_id === logged_in?.platform_id;
}

export function listStores(_: object, { records }: Sidecar): StoreRecord[] {
  requireConnection(records);
  return readStores(records).map(storeRecord);
}

async function syncStores(_: object, sidecar: Sidecar): Promise<StoreRecord[]> {
  requireConnection(sidecar.records);
  await readStoreTable(sidecar);
  return listStores(_, sidecar);
}

function setStoreGroup(change: { record_id: string; group_name: string }, { records }: Sidecar) {
  const store = findStore(records, requiredText(change, 'record_id'));
  saveStore(records, { ...store, local_group: text(change, 'group_name').trim() });
}

/** Reads the store table. What a login check found out, and the seller's own group, stay as they are. */
async function readStoreTable(sidecar: Sidecar): Promise<void> {
  const { root, records } = sidecar;
  const file = join(root, 'runtime/sidecar-fixtures/stores.json');
  const table = await readJson(file, { limit: LARGEST_TABLE }).catch(damagedTable);
  const rows = table ?? sampleStores(now(sidecar));
  if (!isStoreTable(rows)) damagedTable();
  records.change(() => {
    for (const row of rows) {
      const { logged_in, local_group, login_status, last_checked, platform_identity } =
        records.read(STORES, row.record_id) ?? row;
      saveStore(records, {
        ...row,
        logged_in,
        local_group,
        login_status,
        last_checked,
        platform_identity,
      });
    }
    const listed = new Set(rows.map(row => row.record_id));
    for (const { record_id } of readStores(records)) {
      if (!listed.has(record_id)) records.remove(STORES, record_id);
    }
  });
}

function isStoreTable(table: unknown): table is Store[] {
  return (
    Array.isArray(table) &&
    table.every(row => isRecord(row) && typeof row.record_id === 'string' && isRecord(row.fields))
  );
}

function damagedTable(): never {
  throw refuse('店铺表已损坏，无法读取', 'damaged_table');
}

function storeRecord({ logged_in: _, on_submission: __, ...store }: Store): StoreRecord {
  const binding_note = store.platform_identity ? '' : '核验登录后可以保存身份';
  return {
    local_group: '',
    login_status: '',
    platform_identity: null,
    ...store.fields,
    ...store,
    binding_note,
  };
}
