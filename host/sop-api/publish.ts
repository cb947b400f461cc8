/*
 * Publishes one listing job in two parts. The first runs in the job's turn: it obtains the
 * approval, saves that the work has begun, and answers. The second goes on in the background, from
 * the product record through authorisation, the task table and validation to the run, and notes
 * its progress in the job on the way. What fails there leaves the job in needs_reconcile, with the
 * message as its error.
 */
import type { Payload } from '../../contract/commands/index.ts';
import type { ExecutionAnswer, JobView } from '../../contract/products/listing-jobs.ts';
import type { TaskSelection } from '../../contract/tasks.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { type Approved, approveListing } from './approval.ts';
import { commitListing } from './create-product-record.ts';
import { changeJob } from './jobs.ts';
import type { Service } from './service.ts';
import { viewJob } from './shown-jobs.ts';

/** Publishes a checked listing, once. It answers when the seller has agreed. The publication continues after that. */
export async function executeJob(
  service: Service,
  id: string,
  body: Payload,
): Promise<ExecutionAnswer | JobView> {
  const { jobs } = service;
  const begun = await jobs.inTurn(id, async (save): Promise<ExecutionAnswer | null> => {
    const job = jobs.get(id);
    // Null leads to viewJob below, without a second approval. The mark run_started also stops a
    // job whose run was requested but whose state has become needs_reconcile since.
    if (job.state === 'executing' || job.state === 'finished' || job.run_started) return null;
    const approval = await approveListing(service, job, body.revision, 'execute');
    const stage = '正在创建商品记录';
    // This is stored before the work starts. If the save fails, the call fails too, and no commit
    // is attempted.
    await save({ state: 'executing', commit_started: true, stage, error: null });
    // Not awaited, so that the answer doesn't wait for the whole publication. What the steps throw
    // becomes a state of the job in publish.
    void jobs.outsideTurns(id, () => publish(service, id, approval));
    return { id, state: 'executing', stage };
  });
  return begun ?? viewJob(service, id);
}

/** A step that fails here may have reached the store. So it is never repeated, and a person has to check the job. */
async function publish(service: Service, id: string, approval: Approved): Promise<void> {
  const { jobs } = service;
  try {
    await runTasks(service, id, approval);
    await changeJob(jobs, id, { state: 'finished', stage: '执行已返回，见逐店平台状态', error: null });
  } catch (error) {
    // When this can't be stored, the next reader of the job changes its state.
    await changeJob(jobs, id, { state: 'needs_reconcile', error: messageOf(error) }).catch(() => {});
  }
}

async function runTasks(service: Service, id: string, approval: Approved): Promise<void> {
  const { jobs, invoke } = service;
  const { draft, store } = approval;
  const made = await commitListing(service, jobs.get(id), approval, 'builder.sop_commit');
  // Stored before authorisation, so that the code and the task keys stay known if a later step
  // fails.
  const { code: product_code = '', task_keys = [] } = await changeJob(jobs, id, made);
  if (!product_code || /[/\\]/.test(product_code)) throw refuse('提交后没有收到有效的商品编码');
  await invoke('builder.authorize', { id: draft.id });

  await changeJob(jobs, id, { stage: '正在核对上架任务' });
  const publish_date = draft.form.publish_date ?? '';
  const { tasks } = await invoke('tasks.sync', { publish_date, product_code });
  const listed = new Set(tasks.map(task => task.task_key));
  // With the keys a and b, a table that lists only a and c is refused.
  if (!task_keys.every(key => listed.has(key))) throw refuse('上架任务尚未出现在任务表中，请核对飞书记录');

  // Validation and run get the same selection, so what runs is what was validated.
  const selection: Required<Omit<TaskSelection, 'start_request_id'>> = {
    product_code,
    publish_date,
    task_keys,
    store_ids: [store],
  };
  const validation = await invoke('tasks.validate', {
    ...selection,
    approve_low_prices: true,
    approve_duplicates: false,
  });
  if (!validation.ok) throw refuse(`上架前校验未通过：${JSON.stringify(validation.results)}`);

  // Noted before the request, because a run whose answer is lost may have begun all the same.
  await changeJob(jobs, id, { stage: '原助手执行中', run_started: true });
  const result = await jobs.awaitAnswer(id, invoke('tasks.run', selection));
  // Stored before it is judged, so a run that is refused below still leaves its details in the
  // job.
  await changeJob(jobs, id, { result });
  if (!result.run_started || result.confirmation_required || result.duplicate_pending) {
    throw refuse(result.error || result.message || '上架任务没有开始执行');
  }
}
