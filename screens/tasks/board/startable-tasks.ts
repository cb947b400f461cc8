/*
 * Computes from the day's task rows and the seller's choices which stores are offered, which have
 * everything already, and which task keys a start would contain. Each result builds on the one
 * before: published keys decide the finished stores, those are taken out of the chosen ones, and
 * the rest is crossed with the selected products.
 */
import type { StoreRecord } from '../../../contract/stores.ts';
import { isInStore } from '../../../contract/task-phases.ts';
import { type ListingTaskRow, taskKey } from '../../../contract/tasks.ts';
import type { BoardFacts, BoardState } from './state.ts';

/** The stores in which the selected products can be published, and those that have them already. */
export function startable(
  taskRows: readonly ListingTaskRow[],
  { liveStatus, selectedRecordIds, chosenStoreIds }: BoardFacts,
): Pick<BoardState, 'storeOptions' | 'publishedStoreIds' | 'targetStoreIds' | 'startTaskKeys'> {
  const done = taskRows.filter(row => isInStore(row, liveStatus));
  const published = new Set(done.map(row => row.task_key));
  // A key with one published row is not open, even when another row has the same key.
  const open = new Set(taskRows.map(row => row.task_key).filter(key => !published.has(key)));
  const storeOptions = storesOf(taskRows);
  const hasAll = (storeId: string) => selectedRecordIds.every(id => published.has(taskKey(id, storeId)));
  // With nothing selected, hasAll would be true for each store, so the empty selection is handled
  // apart.
  const publishedStoreIds =
    selectedRecordIds.length > 0 ? storeOptions.map(store => store.record_id).filter(hasAll) : [];
  const targetStoreIds = chosenStoreIds.filter(
    id => storeOptions.some(store => store.record_id === id) && !publishedStoreIds.includes(id),
  );
  // With products a and b, target store s1 and b published there, only the pair of a and s1 is
  // left. A pair without a task row drops out, too.
  return {
    storeOptions,
    publishedStoreIds,
    targetStoreIds,
    startTaskKeys: selectedRecordIds
      .flatMap(id => targetStoreIds.map(storeId => taskKey(id, storeId)))
      .filter(key => open.has(key)),
  };
}

export function storesOf(taskRows: readonly ListingTaskRow[]): StoreRecord[] {
  const stores = new Map<string, StoreRecord>();
  // A later row of the same store replaces its names, but the store keeps the place of its first
  // row.
  for (const { store_record_id: record_id, 店铺编号, 店铺后台名称 } of taskRows)
    stores.set(record_id, { record_id, name: 店铺后台名称, 店铺编号, 店铺后台名称 });
  return [...stores.values()];
}
