import { stat } from 'node:fs/promises';
import type { PayloadOf } from '../../../contract/commands/index.ts';
import type { ConnectorAttempt } from '../../../contract/images/making.ts';
import type { ProviderDiagnostic } from '../../../contract/images/provider-diagnostic.ts';
import { asText, isFilled } from '../../../contract/payload.ts';
import type { Question } from '../../../platform/desktop/page-messages.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { readLimited, replaceFile } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { Connector } from '../connector-options.ts';
import { isUsable } from '../fit-received-picture.ts';
import { fileName } from '../image-files.ts';
import { labelOf } from '../image-purpose.ts';
import { changePictures, findPicture } from '../image-state.ts';
import type { ConnectorPlan, ConnectorSlot } from '../plan-fields.ts';
import { callText } from '../problem-texts.ts';
import { afterDecision, takeUpAnswers } from '../recover-plan.ts';
import { checkExecutionPreconditions } from '../unchanged-since-order.ts';
import { answerIn, readFilledIn, taskIn } from './filled-in-answer.ts';

export type RecoveryWish = PayloadOf<'sop.image_recovery_export'>;

/** What a seller takes to the image service's people, and gets back with their answer. */
interface RecoveryRecord extends Record<(typeof IDENTITY)[number], string> {
  /** Only of services that work in tasks. A person may find only that. */
  task_id: string;
  provider_request_id: string;
  image_purpose: string;
  /** The service's answer, as it would have sent it. */
  response: object | null;
  provider_diagnostic: ProviderDiagnostic | null;
  diagnostic_status: 'recorded' | 'not_recorded_at_failure';
  diagnostic_note?: string;
  /** How the seller knows that the answer belongs to this request. */
  evidence: string;
}

type CalledSlot = ConnectorSlot & { attempt: ConnectorAttempt };

const IDENTITY = ['plan_id', 'slot_id', 'attempt_id', 'body_hash', 'input_digest'] as const;
const FIELDS: readonly (keyof RecoveryRecord)[] = [
  ...IDENTITY,
  ...(['task_id', 'provider_request_id', 'image_purpose', 'response', 'provider_diagnostic'] as const),
  ...(['diagnostic_status', 'diagnostic_note', 'evidence'] as const),
];
const NO_EVIDENCE = '填写服务商查询记录及本次响应匹配依据';
const LONGEST_EVIDENCE = 2000;
/** An answer can contain the picture itself. */
const LARGEST_FILE = 35 * 1024 * 1024;

/** Saves what is needed to find a request in the service's own records. Null when the seller has chosen no file. */
export async function exportRecovery(
  { plan_id, slot_id }: RecoveryWish,
  { plans, chooseSaveTarget }: Connector,
): Promise<{ exported: true } | null> {
  const plan = plans.read(plan_id);
  const slot = calledSlot(plan, slot_id);
  const path = await chooseSaveTarget({
    title: '导出给服务商的核对信息',
    suggestedName: `${fileName(slot.id)}-服务商核对.json`,
    filters: [{ name: '核对信息', extensions: ['json'] }],
  });
  if (!path) return null;
  const { provider_diagnostic, provider_request_id = '' } = slot;
  const record: RecoveryRecord = {
    ...identityOf(plan, slot),
    task_id: '',
    provider_request_id,
    image_purpose: labelOf(slot),
    response: null,
    provider_diagnostic: provider_diagnostic ?? null,
    diagnostic_status: provider_diagnostic ? 'recorded' : 'not_recorded_at_failure',
    ...(!provider_diagnostic && { diagnostic_note: '没有收到图片服务的答复，请用请求编号和时间核对' }),
    evidence: NO_EVIDENCE,
  };
  await replaceFile(path, JSON.stringify(record, null, 2));
  return { exported: true };
}

/**
 * Takes the answer that the seller has got from the service's people for a lost request. It costs nothing, and the next run
 * finishes the image. Null when the seller has chosen no file, or isn't sure.
 */
export async function recoverResponse(
  { plan_id, slot_id }: RecoveryWish,
  connector: Connector,
): Promise<ConnectorPlan | null> {
  const { plans, provider, chooseFiles, ask } = connector;
  const plan = await takeUpAnswers(plans.read(plan_id), connector);
  const slot = calledSlot(plan, slot_id);
  // The answer has come after all.
  if (slot.state === 'received' && !slot.error) return plan;
  await checkExecutionPreconditions(connector, plan);
  const [path] =
    (await chooseFiles({
      title: '导入服务商已取得的本次生成响应（只恢复下载）',
      filters: [{ name: '响应核对记录', extensions: ['json'] }],
    })) ?? [];
  if (!path) return null;
  const { answer, evidence, record_hash } = await readRecord(path, identityOf(plan, slot));
  if ((await ask(questionAbout(plan, slot, evidence))) !== 1) return null;

  await checkExecutionPreconditions(connector, plan);
  await provider.importAnswer(slot.attempt.id, answer, picture => {
    if (!isUsable(slot, picture))
      throw refuse('这张图片的比例和规划的不同，可能是另一次请求的图片。请核对后再导入');
  });
  const recovery = { at: new Date().toISOString(), evidence, record_hash };
  const answered: Partial<ConnectorSlot> = {
    state: 'received',
    recovery,
    error: undefined,
    settled: undefined,
  };
  return plans.change(plan.id, current => {
    const slots = changePictures(current.slots, ({ id }) => (id === slot.id ? answered : undefined));
    return { slots, ...afterDecision({ ...current, slots }) };
  });
}

/** The image whose last request gave none. */
function calledSlot(plan: ConnectorPlan, slot_id: string): CalledSlot {
  const slot = findPicture(plan, slot_id);
  if (!slot?.attempt || slot.asset) throw refuse('请选择已发送、尚无可用成果的停止请求');
  return slot as CalledSlot;
}

/** As soon as a new request was made for the image, an answer to the old one is worth nothing. */
function identityOf(
  { id: plan_id, input_digest }: ConnectorPlan,
  { id: slot_id, attempt }: CalledSlot,
): Pick<RecoveryRecord, (typeof IDENTITY)[number]> {
  return { plan_id, slot_id, attempt_id: attempt.id, body_hash: attempt.body_hash, input_digest };
}

async function readRecord(path: string, identity: Pick<RecoveryRecord, (typeof IDENTITY)[number]>) {
  if ((await stat(path)).size > LARGEST_FILE) throw refuse('响应文件过大');
  const record = readFilledIn(new TextDecoder().decode(await readLimited(path, LARGEST_FILE)), FIELDS);
  if (!record) throw refuse('这个文件的格式有误，请重新填写导出的核对信息');
  if (IDENTITY.some(key => record[key] !== identity[key]))
    throw refuse('这个文件不是这张图片最后一次请求的核对信息，请重新导出，再填写这份新的');
  const provider_task_id = asText(record.task_id).trim() || taskIn(record.response);
  const answer = provider_task_id ? { provider_task_id } : { response: oneImageIn(record.response) };
  const { evidence } = record;
  if (!isFilled(evidence) || evidence.trim() === NO_EVIDENCE)
    throw refuse('请先在核对信息的最后一行写明：怎样确定这份响应属于这次请求');
  if (evidence.length > LONGEST_EVIDENCE) throw refuse(`匹配依据最多 ${LONGEST_EVIDENCE} 字`);
  return { answer, evidence: evidence.trim(), record_hash: writtenDigest(record) };
}

function oneImageIn(given: unknown): Record<string, unknown> {
  const response = answerIn(given);
  const { length } = response.data;
  if (length === 0)
    throw refuse('没有一张明确图片响应，请在“response”后面粘贴服务商给的内容，换掉那里的 null');
  if (length > 1) throw refuse(`没有一张明确图片响应，里面有 ${length} 张图片。请只留下这次请求的那一张`);
  return response;
}

function questionAbout({ profile, slots }: ConnectorPlan, slot: CalledSlot, evidence: string): Question {
  const { provider_request_id = '', attempt } = slot;
  const { id: call_id, at } = attempt;
  return {
    title: '确认服务商查询结果',
    message: `${profile.name} · ${labelOf(slot)}`,
    detail: [
      `导入的响应确实属于这次请求？\n${callText({ call_id, at, provider_request_id }, slot, slots)}`,
      `匹配依据：${evidence.replaceAll(/\s+/g, ' ')}`,
      '确认后，继续做图时会用这份响应里的图片，不会重新生成，也不再付费。',
    ].join('\n\n'),
    buttons: ['返回检查', '确认匹配并恢复已有响应'],
  };
}
