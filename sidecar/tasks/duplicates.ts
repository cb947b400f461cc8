import { canonicalDigest } from '../../platform/digest.ts';
import type { Records } from '../database.ts';
import { readExecution } from './executions.ts';
import type { Task } from './task-records.ts';

export interface Duplicates {
  duplicate_pending: boolean;
  /** Approves exactly these duplicates. After another run of one of the tasks it is no longer valid. */
  duplicate_token: string;
  error: string;
  keys: Set<string>;
}

/** The tasks whose store has the product already, or may have it, unless the seller has approved a second one. */
export function unapprovedDuplicates(
  tasks: Task[],
  approval: string | undefined,
  records: Records,
): Duplicates {
  const published = tasks.filter(task => task.product_id !== '' || task.in_doubt);
  const token = canonicalDigest(
    published.map(({ key }) => [key, readExecution(records, key)?.run_id ?? '']).toSorted(),
  );
  if (published.length === 0 || approval === token)
    return { duplicate_pending: false, duplicate_token: '', error: '', keys: new Set() };
  const others = tasks.length - published.length;
  return {
    duplicate_pending: true,
    duplicate_token: token,
    error: [
      `再次上架会产生重复商品${others > 0 ? `。只想上架其余 ${others} 条任务，请先返回核对，把店铺已有的标记为已完成` : ''}：`,
      ...duplicateLines(published),
    ].join('\n'),
    keys: new Set(published.map(({ key }) => key)),
  };
}

/** One line for each text, with all products that it is true for. */
function duplicateLines(tasks: Task[]): string[] {
  const groups = Map.groupBy(tasks, duplicateText);
  return [...groups].map(([text, tasks]) => tasks.map(task => task.product_code).join('、') + text);
}

export function duplicateText({ product_id, store }: Task): string {
  const found = product_id ? `已发布（商品ID ${product_id}）` : '可能已发布，请先在店铺后台核对';
  return `在“${store.platform_name}”${found}`;
}
