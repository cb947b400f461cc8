import type { Payload } from '../../contract/commands/index.ts';
import { isRecord, requiredText } from '../../contract/payload.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Host, HostAnswers } from '../collaborators.ts';
import { readyWorkbench } from '../ready-workbench.ts';
import { replaceMainImage } from './manual-main-image.ts';
import { shareSku } from './sku-texts.ts';

/** A multi-link round makes several listings from one source. The sidecar stores it, and the host adds the source. */
export const roundsCommands = {
  'tasks.multi_link': serveRound,
} satisfies Partial<HostAnswers>;

type Answer = (payload: Payload, host: Host) => Promise<unknown>;

/** The actions in which the host takes part. All others are sent to the sidecar unchanged. */
const ACTIONS = new Map<string, Answer>([
  ['v2_provider_progress', refuseResult],
  ['v2_provider_result', refuseResult],
  ['v2_image_result', refuseResult],
  ['v2_create', createRound],
  ['v2_prepare_validation_source', prepareValidationSource],
  ['v2_validation_source_status', validationSourceStatus],
  ['v2_sku_shared', shareSku],
  ['v2_title', lendSource],
  ['v2_sku', lendSource],
  ['v2_image_manual_replace', replaceMainImage],
  ['v2_bind', lendSource],
  ['v2_clone', cloneRound],
]);

/** Operations on texts that don't need the source. */
const WITHOUT_SOURCE: Readonly<Record<string, readonly unknown[]>> = {
  v2_title: ['switch', 'query_origin'],
  v2_sku: ['generate', 'get', 'query'],
};

async function serveRound(received: Payload, host: Host): Promise<unknown> {
  const action = requiredText(received, 'action');
  const payload = publicPart(received);
  const answer = ACTIONS.get(action) ?? send;
  return answer(payload, host);
}

/** The sidecar trusts the values of the other keys. So only the host may set them, never the sender of a command. */
function publicPart(payload: Payload): Payload {
  const keys = Object.entries(payload).filter(([key]) => !key.startsWith('_') && key !== 'trusted');
  return Object.fromEntries(keys);
}

async function refuseResult(): Promise<never> {
  throw refuse('私有图片回传只允许桌面主进程调用', 400);
}

async function createRound(payload: Payload, host: Host): Promise<unknown> {
  if (!payload.job_id) return send(payload, host);
  const capture = await freezeSource(host, requiredText(payload, 'job_id'));
  return send({ ...payload, ...capture }, host);
}

async function prepareValidationSource(payload: Payload, host: Host): Promise<unknown> {
  const { jobs } = await readyWorkbench(host, 'SOP工作台尚未就绪，不能准备V2验证来源');
  return jobs.prepareValidationSource(validationJob(payload), payload);
}

async function validationSourceStatus(payload: Payload, host: Host): Promise<unknown> {
  const { jobs } = await readyWorkbench(host, 'SOP工作台尚未就绪，不能查询V2验证来源');
  return jobs.validationSourceStatus(validationJob(payload));
}

/** The sidecar gets the product that the round was made from: what it writes rests on that. */
async function lendSource(payload: Payload, host: Host): Promise<unknown> {
  const { action, operation } = payload;
  if (WITHOUT_SOURCE[String(action)]?.includes(operation)) return send(payload, host);
  const job = await sourceJob(host, payload);
  if (job === null) return send(payload, host);
  const capture = await freezeSource(host, job);
  if (action === 'v2_bind') return send({ ...payload, job_id: job, ...capture }, host);
  if (action !== 'v2_sku' || operation !== 'preview') return send({ ...payload, ...capture }, host);
  const { jobs } = await readyWorkbench(host);
  const preview = await jobs.previewSkuCopy(job, payload.rules);
  return send({ ...payload, ...capture, _trusted_electron_sku_preview: preview }, host);
}

async function cloneRound(payload: Payload, host: Host): Promise<unknown> {
  const target_job_id = requiredText(payload, 'target_job_id');
  const clone = {
    action: 'v2_clone_frozen',
    source_plan_id: requiredText(payload, 'source_plan_id'),
    target_parent_record_id: requiredText(payload, 'target_parent_record_id'),
    target_job_id,
    ...(await freezeSource(host, target_job_id)),
  };
  return send(clone, host);
}

function send(payload: Payload, { invokeSidecar }: Host): Promise<unknown> {
  return invokeSidecar('tasks.multi_link', payload);
}

async function freezeSource(host: Host, job: string): Promise<{ _trusted_electron_capture: unknown }> {
  const { jobs } = await readyWorkbench(host);
  return { _trusted_electron_capture: await jobs.freezeSource(job) };
}

/** The job that a round was made from. Null when the round has only its content and no job. */
async function sourceJob(host: Host, payload: Payload): Promise<string | null> {
  const plan_id = requiredText(payload, 'plan_id');
  const binding = await send({ action: 'v2_binding_identity', plan_id }, host);
  if (isRecord(binding) && binding.content_only) return null;
  if (isRecord(binding) && typeof binding.source_job_id === 'string') return binding.source_job_id;
  throw refuse('没有找到这些链接的商品资料，请重新打开链接，再试一次', 400);
}

function validationJob({ job_id, sop_job_id }: Payload): string {
  const job = job_id || sop_job_id;
  if (typeof job !== 'string' || job === '') throw refuse('缺少canonical SOP job_id', 400);
  return job;
}
