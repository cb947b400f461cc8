import { normalizeStoreCode } from '../../contract/stores.ts';
import type { ListingTaskRow } from '../../contract/tasks.ts';
import type { Product } from './board/index.ts';
import { precheckOutcome } from './precheck-outcome.ts';
import { publishedLinks, taskStanding } from './state-words.ts';

/** With this number of stores in the same state, only the number is shown. */
const MANY_ALIKE = 4;
/** A product with more stores shows those in the same state together. */
const MOST_LINES = 6;

/**
 * The stores in each line, in their order. Each store has its own line, unless many are in the same state: they share
 * the line of the first.
 */
export function storeLines<T>(stores: readonly T[], standing: (store: T) => unknown): T[][] {
  const groups = Map.groupBy(stores, standing);
  const lines = stores.map(store => {
    const alike = groups.get(standing(store)) as T[];
    return alike.length < MANY_ALIKE ? [store] : alike;
  });
  return [...new Set(lines)];
}

/**
 * The stores that a product is for. Each column with stores has these lines, so that one can read across them. With few
 * stores, the lines stay the same while the tasks run, and the products below don't move.
 */
export function productLines({ row, liveStatus, precheckResults }: Product): ListingTaskRow[][] {
  const { items, completion_store_ids: chosen = [] } = row;
  const tasks = chosen.length > 0 ? items.filter(task => chosen.includes(task.store_record_id)) : items;
  if (tasks.length <= MOST_LINES) return tasks.map(task => [task]);
  return storeLines(tasks, task => {
    const precheck = precheckResults.find(({ task_key }) => task_key === task.task_key);
    const { text } = taskStanding(task, liveStatus);
    return [text, publishedLinks(task, liveStatus), precheck && precheckOutcome(precheck).text].join('\n');
  });
}

/** The store of a line, or the number of its stores. */
export function lineLabel(line: readonly ListingTaskRow[]): string {
  const [task] = line as [ListingTaskRow];
  return line.length === 1 ? storeShortLabel(task) : `${line.length} 家`;
}

/** The store of a task, with the shortest text that no other store has. */
export function storeShortLabel({ 店铺编号, 店铺后台名称, store_record_id }: ListingTaskRow): string {
  return normalizeStoreCode(店铺编号 || 店铺后台名称 || store_record_id);
}
