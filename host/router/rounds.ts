/*
 * Adds to a round's command what the workbench has frozen of its source job, then sends it to the
 * sidecar as `tasks.multi_link`. When the job has to be found through the plan, the sidecar is
 * first asked for it, so such a command makes two trips to the sidecar with the freeze in between.
 * The two validation functions hand their payload to the workbench and don't go through `send`.
 */
import type { Payload } from '../../contract/commands/index.ts';
import { isRecord, requiredText } from '../../contract/payload.ts';
import type { Collaborators } from '../collaborators.ts';
import { startedWorkbench } from './workbench.ts';

type Host = Pick<Collaborators, 'invokeSidecar' | 'workbench'>;

export async function createRound(host: Host, payload: Payload): Promise<unknown> {
  if (!payload.job_id) return send(host, payload);
  const capture = await freezeSource(host, requiredText(payload, 'job_id'));
  // The capture is spread last, so it replaces a value that the caller put under the same key.
  return send(host, { ...payload, ...capture });
}

export async function prepareValidationSource(host: Host, payload: Payload): Promise<unknown> {
  const workbench = await startedWorkbench(host, 'SOP工作台尚未就绪，不能准备V2验证来源');
  return workbench.prepareValidationSource(validationJob(payload), payload);
}

export async function validationSourceStatus(host: Host, payload: Payload): Promise<unknown> {
  const workbench = await startedWorkbench(host, 'SOP工作台尚未就绪，不能查询V2验证来源');
  return workbench.validationSourceStatus(validationJob(payload), payload);
}

/** Lets the sidecar change a link's texts against the product that the round was made from. */
export async function changeText(host: Host, payload: Payload): Promise<unknown> {
  const job = await sourceJob(host, payload);
  if (job === null) return send(host, payload);
  const capture = await freezeSource(host, job);
  if (payload.action !== 'v2_sku' || payload.operation !== 'preview') {
    return send(host, { ...payload, ...capture });
  }
  const workbench = await startedWorkbench(host);
  const preview = await workbench.previewSkuCopy(job, payload.rules);
  return send(host, { ...payload, ...capture, _trusted_electron_sku_preview: preview });
}

export async function bindRound(host: Host, payload: Payload): Promise<unknown> {
  const job_id = await sourceJob(host, payload);
  if (job_id === null) return send(host, payload);
  // The job from the binding replaces a `job_id` in the payload, so the job that is sent and the
  // one that is frozen can't differ.
  return send(host, { ...payload, job_id, ...(await freezeSource(host, job_id)) });
}

export async function cloneRound(host: Host, payload: Payload): Promise<unknown> {
  const target_job_id = requiredText(payload, 'target_job_id');
  // Built from named keys, not from the whole payload: whatever else the caller sent, another
  // `action` for instance, doesn't reach the sidecar.
  return send(host, {
    action: 'v2_clone_frozen',
    source_plan_id: requiredText(payload, 'source_plan_id'),
    target_parent_record_id: requiredText(payload, 'target_parent_record_id'),
    target_job_id,
    ...(await freezeSource(host, target_job_id)),
  });
}

function send({ invokeSidecar }: Host, payload: Payload): Promise<unknown> {
  return invokeSidecar('tasks.multi_link', payload);
}

async function freezeSource(host: Host, job: string): Promise<{ _trusted_electron_capture: unknown }> {
  const workbench = await startedWorkbench(host);
  return { _trusted_electron_capture: await workbench.freezeSource(job) };
}

/** The job that a round was made from; null when the round holds nothing but its content. */
async function sourceJob(host: Host, payload: Payload): Promise<string | null> {
  const plan_id = requiredText(payload, 'plan_id');
  const binding = await send(host, { action: 'v2_binding_identity', plan_id });
  // Comes before the check for an id: a round marked `content_only` gives null even when it also
  // has a `source_job_id`.
  if (isRecord(binding) && binding.content_only) return null;
  if (isRecord(binding) && typeof binding.source_job_id === 'string') return binding.source_job_id;
  throw new Error('方案没有关联商品来源，请刷新后重试');
}

function validationJob({ job_id, sop_job_id }: Payload): string {
  // An empty `job_id` falls back to `sop_job_id`, but a number such as 7 is taken and then
  // refused, even beside a valid `sop_job_id`.
  const job = job_id || sop_job_id;
  if (typeof job !== 'string' || job === '') throw new Error('缺少canonical SOP job_id');
  return job;
}
