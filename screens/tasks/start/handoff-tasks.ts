import { type Draft, targetStores } from '../../../contract/listings/drafts.ts';
import { byTask, isInStore, type TaskPhase, taskItemStatus } from '../../../contract/task-phases.ts';
import { type ListingTaskRow, type TaskExecutionStatus, taskKey } from '../../../contract/tasks.ts';
import type { TaskHandoff } from '../../kit/task-handoff.ts';
import type { PendingStart } from './steps-to-running.ts';

/** While a task is in one of these states, a second start could publish the product twice. */
const ACTIVE_PHASES: readonly TaskPhase[] = ['running', 'paused', 'uncertain'];

const CHANGED = '商品资料、店铺或发布日期刚才有变化';
const INCOMPLETE = '本次方案的商品或店铺任务未加载完整，已停止自动启动';

/** The tasks of a hand-off that have to be started. Refuses when the product has changed since. */
export function resolveHandoffTasks(
  handoff: TaskHandoff,
  draft: Draft,
  rows: readonly ListingTaskRow[],
  live: readonly TaskExecutionStatus[] = [],
): PendingStart {
  const { product_record_id, store_ids, publish_date } = handoff;
  const stores = targetStores(draft.form);
  const unchanged =
    draft.state === 'ready' &&
    draft.id === handoff.item_id &&
    draft.steps?.product?.id === product_record_id &&
    draft.form.publish_date === publish_date &&
    stores.length === store_ids.length &&
    stores.every(store => store_ids.includes(store));
  if (!unchanged) throw new Error(CHANGED);

  const tasks = store_ids.map(store => {
    const key = taskKey(product_record_id, store);
    const row = rows.find(({ task_key }) => task_key === key);
    if (row?.record_id !== product_record_id || row.store_record_id !== store) throw new Error(INCOMPLETE);
    return row;
  });
  const open = tasks.filter(task => !isInStore(task, byTask(live)));
  return {
    taskKeys: open.map(({ task_key }) => task_key),
    storeIds: [...store_ids],
    publishDate: publish_date,
    tasks: 1,
  };
}

/** Whether one of the tasks is running, or may have reached its store. */
export function handoffTasksActive(
  { taskKeys }: PendingStart,
  rows: readonly ListingTaskRow[],
  live: readonly TaskExecutionStatus[],
): boolean {
  return rows.some(
    task => taskKeys.includes(task.task_key) && ACTIVE_PHASES.includes(taskItemStatus(task, byTask(live))),
  );
}
