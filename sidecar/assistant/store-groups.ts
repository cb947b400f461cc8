import type { JobOperation } from '../../contract/assistant.ts';
import { LONGEST_GROUP } from '../../contract/limits.ts';
import { storeCode, storeLabel, storeName } from '../../contract/stores.ts';
import type { Records } from '../database.ts';
import { readStore, readStores, type Store, saveStore } from '../stores.ts';
import type { Proposal, StoredOperation } from './agreed-changes.ts';

const NO_GROUP = '未分组';
const ANOTHER_GROUP = /分组(?:改成|改为|设为)/;

/** What can stand around the names of stores. With any other word, the seller may mean something else. */
const AROUND_STORES =
  /^(?:请|帮我|麻烦|把|将|我的|所有|全部|各|每|个|家|店铺|店|的|都|和|与|跟|及|[、，,\s])*$/;

interface GroupWish {
  /** What the seller has said. */
  wish: string;
  /** The stores that it names. */
  whose: string;
  group: string;
}

/** Puts the named stores into one group, or all of them when none is named. Without a proposal, nothing is to be written. */
export function proposeGroup(
  { wish, whose, group }: GroupWish,
  records: Records,
): { text: string; proposal?: Proposal } {
  if (group.length > LONGEST_GROUP) return { text: `分组名称最多 ${LONGEST_GROUP} 个字，请换一个短的。` };
  const all = readStores(records);
  if (all.length === 0) return { text: '还没有店铺。请先在“店铺管理”里点“刷新识别”。' };
  // The next proposal takes the place of one that nobody has agreed to.
  if (ANOTHER_GROUP.test(whose)) return { text: '一次只能改成一个分组。请先说一个，确认后再说下一个。' };
  const stores = meantStores(whose, all);
  if (stores.length === 0)
    return { text: '没有听懂是哪些店铺。请写店铺编号或全名，例如“ST04的分组改为宠物”。' };
  const others = stores.filter(store => groupOf(store) !== group);
  if (others.length === 0) return { text: `${stores.length} 家店铺的分组已经是“${group}”，不用写入。` };
  return {
    text: `已列出 ${others.length} 家店铺的新分组。\n请在“本次处理”里核对，确认后才会写入。`,
    proposal: {
      title: `把 ${others.length} 家店铺的分组改为“${group}”`,
      label: '修改店铺分组',
      summary: `共 ${others.length} 家店铺`,
      summary_detail: '只改分组，不影响商品和上架任务',
      operations: others.map(store => changeOf(store, group, wish)),
    },
  };
}

/** None when the text has anything that isn't understood, such as “除ST04外” or “ST01到ST03”. */
function meantStores(text: string, all: readonly Store[]): readonly Store[] {
  const namesOf = (store: Store) =>
    [storeCode(store), storeName(store)].filter(Boolean).map(name => name.toUpperCase());
  // “收纳店” is a part of “大象收纳店”.
  const longestFirst = [...new Set(all.flatMap(namesOf))].toSorted((one, other) => other.length - one.length);
  const named = new Set<string>();
  let rest = text.toUpperCase();
  for (const name of longestFirst) {
    if (rest.includes(name)) named.add(name);
    rest = rest.replaceAll(name, ' ');
  }
  if (!AROUND_STORES.test(rest)) return [];
  return named.size === 0 ? all : all.filter(store => namesOf(store).some(name => named.has(name)));
}

function changeOf(store: Store, group: string, wish: string): StoredOperation {
  return {
    store_record_id: store.record_id,
    action: '修改店铺分组',
    payload: { table: `店铺 · ${storeLabel(store)}`, fields: { 分组: group } },
    before: { 分组: groupOf(store) },
    reason: `按你的指令“${wish}”`,
    state: '待写入',
    error: '',
    result: '',
  };
}

/** What the store has now in place of what an operation would write; undefined when the store is gone. */
export function presentValue(
  { store_record_id }: StoredOperation,
  records: Records,
): JobOperation['before'] | undefined {
  const store = readStore(records, store_record_id);
  return store && { 分组: groupOf(store) };
}

export function writeValue({ store_record_id, payload }: StoredOperation, records: Records): void {
  const store = readStore(records, store_record_id);
  if (store) saveStore(records, { ...store, local_group: String(payload.fields?.分组) });
}

function groupOf({ local_group }: Store): string {
  return local_group || NO_GROUP;
}
