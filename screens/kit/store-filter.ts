import { type StoreRecord, storeCode, storeField, storeName } from '../../contract/stores.ts';

export interface StoreFilter {
  search: string;
  /** Undefined means all groups. An empty text means the stores without a group. */
  group?: string;
}

export const NO_GROUP = '未分组';

export function shownStores(stores: readonly StoreRecord[], { search, group }: StoreFilter): StoreRecord[] {
  const wanted = comparable(search);
  return stores.filter(
    store =>
      (group === undefined || storeGroup(store) === group) &&
      [storeField(store, '店铺编号'), storeCode(store), storeName(store), store.name].some(text =>
        comparable(text).includes(wanted),
      ),
  );
}

export function storeGroup({ local_group = '' }: StoreRecord): string {
  return local_group;
}

/** The groups that the seller can choose. The first choice means no group. */
export function groupOptions(stores: readonly StoreRecord[]) {
  const groups = [...new Set(stores.map(storeGroup))].filter(Boolean);
  return [
    { value: '', label: NO_GROUP },
    ...groups.toSorted((a, b) => a.localeCompare(b, 'zh-CN')).map(group => ({ value: group, label: group })),
  ];
}

function comparable(text: unknown): string {
  return String(text ?? '')
    .trim()
    .toLowerCase();
}
