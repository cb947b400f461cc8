import { normalizeStoreCode } from '../../../contract/stores.ts';
import type { ListingTaskRow } from '../../../contract/tasks.ts';
import type { ProductTaskRow } from '../phases.ts';

/** A task's store in as few letters as tell it from the others. */
export function storeShortLabel(task: ListingTaskRow): string {
  return normalizeStoreCode(task.店铺编号 || task.店铺后台名称 || task.store_record_id);
}

/** The stores that the product is for, each once. */
export function storeLabels({ items, completion_store_ids: chosen = [] }: ProductTaskRow): string {
  const tasks = chosen.length > 0 ? items.filter(task => chosen.includes(task.store_record_id)) : items;
  return [...new Set(tasks.map(storeShortLabel))].join('、');
}
