/*
 * Gets a listing with a record authorized for its stores, has the tasks synchronized and compares
 * them with the adopted version. The requested statuses are saved before the commands they
 * announce, so an interrupted run shows how far it came. An authorization that was started is not
 * sent again, whereas the synchronization can be repeated until the status is synced.
 */
import { targetStores } from '../../../../contract/listings/drafts.ts';
import type { TasksOutcome } from '../../../../contract/products/plan.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { readDraft, type Services, type Work } from '../../work.ts';
import { sendOnce } from './send-once.ts';

const UNKNOWN = '上次授权结果未知，先核对原 Builder 记录，不自动重提';
const MISSING = '采用版本目标店铺或任务未完整同步，或SKU引用校验失败';

/**
 * Lets the stores of an adopted plan publish its listing, when the plan says so, and sees that each of them has got its
 * task. The listing has its product record.
 */
export async function createTasks(work: Work, services: Services): Promise<void> {
  const { job, persist } = work;
  const { record_id = '', preparation } = job;
  const { operation_plan: plan = {} } = preparation;
  const { adopted, adopted_version: version } = plan;
  if (!version || adopted?.execution_policy?.auto_task_generation !== true) return;
  if (plan.task_handoff?.status === 'synced') return;
  const note = async (handoff: TasksOutcome) => {
    plan.task_handoff = { ...handoff, adopted_version_id: version.id, product_record_id: record_id };
    await persist();
  };

  const { state, form } = await readDraft(services, job);
  // A listing that is ready has its authorization behind it, so a later run only synchronizes.
  if (state !== 'ready') {
    if (job.authorize_started) return note({ status: 'authorize_uncertain', reason: UNKNOWN });
    await services.approve?.(job, { creates_tasks: true, warnings: [] });
    // Set before sending, so a later run that finds the listing not ready notes the doubt instead
    // of authorizing again.
    job.authorize_started = true;
    await note({ status: 'authorize_requested' });
    const { draft, failure } = await sendOnce(services, job, () =>
      services.invoke('builder.authorize', { id: job.builder_id }),
    );
    // The draft's state decides, not the failure: an error doesn't stop the tasks when the listing
    // has become ready.
    if (draft?.state !== 'ready') {
      if (!failure)
        return note({ status: 'authorize_uncertain', reason: '商品还没有加入上架列表，请在商品填写页核对' });
      await note({ status: 'authorize_failed', reason: messageOf(failure) });
      throw failure;
    }
  }

  const { publish_date = '' } = form;
  const store_ids = targetStores(form);
  const target = { store_ids, publish_date };
  await note({ status: 'sync_requested', ...target });
  const { stores } = await services.invoke('tasks.sync', { publish_date, select_stores: true });
  const listed = await services.invoke('tasks.list', { publish_date });
  const own = listed.filter(task => task.record_id === record_id);
  // A store without a task is left out here, and the lengths below reveal it: three stores with
  // two tasks give 2 against 3.
  const tasks = store_ids.flatMap(id => own.find(task => task.store_record_id === id) ?? []);
  const task_keys = tasks.map(({ task_key }) => task_key);
  const isComplete =
    store_ids.every(id => stores.some(store => store.record_id === id)) &&
    tasks.length === store_ids.length &&
    tasks.every(({ sku_error }) => !sku_error);
  if (!isComplete) return note({ status: 'sync_blocked', ...target, task_keys, reason: MISSING });

  const { rows } = await services.invoke('tasks.sku_details', { record_id });
  const { sku_ids, image_plan_hash } = version.builder_snapshot;
  // Without rows the count is undefined, which never equals the number of adopted SKUs, so a
  // missing answer blocks the synchronization too.
  const sku_count = rows?.length;
  if (sku_count !== sku_ids.length) {
    const reason = `SKU数量与采用版本不一致：${sku_count ?? '未知'} / ${sku_ids.length}`;
    return note({ status: 'sync_blocked', ...target, task_keys, reason });
  }
  await note({
    status: 'synced',
    ...target,
    task_id: tasks[0]?.任务编号,
    task_keys,
    sku_count,
    image_plan_hash,
  });
}
