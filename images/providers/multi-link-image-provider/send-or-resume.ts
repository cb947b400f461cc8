/*
 * Brings one image request to a finished result, whether it is new, was cut off or is answered
 * already. The stored record decides the path: without one, or with an open one, the order is
 * prepared, announced, written down as submitting and submitted; with any other it is resumed and
 * not submitted. Both paths then wait for a task's picture if needed, tell that the response is
 * cached, and reuse or receive the picture. The stage of a failure decides its error code, so
 * callers can tell an unsent request from a picture that is still to come.
 */
import { asList } from '../../../contract/payload.ts';
import { FETCHED_LATER } from '../../../contract/recognized-messages.ts';
import { messageOf } from '../../../platform/failure.ts';
import { type ProviderCode, ProviderError, unusable } from '../provider-error.ts';
import { type PrepareOptions, prepare } from './checks-before-sending.ts';
import type { GenerationResult, ImageRequest } from './order-types.ts';
import type { Pictures, StoredPicture } from './received-pictures.ts';
import { type SubmitOptions, submit } from './record-answer.ts';
import type { RequestRecord } from './request-records.ts';
import { requireSame } from './same-request.ts';
import { selectReferences } from './sent-photos.ts';
import { awaitTask, findTask, isWithoutPicture } from './wait-for-jimeng.ts';

export interface Engine extends PrepareOptions, SubmitOptions {
  pictures: Pictures;
  /** Whether the seller doesn't want to wait any more. */
  isStopping(): boolean;
}

/** A request that a service has answered or works on, with its picture when that is stored already. */
interface Taken {
  record: RequestRecord;
  stored?: StoredPicture;
}

export const notSent = failure('PROVIDER_NOT_SUBMITTED');
const stillToCome = failure('PROVIDER_IMAGE_PENDING');

export async function generate(order: ImageRequest, engine: Engine): Promise<GenerationResult> {
  const { records, pictures, tell } = engine;
  // Checked before the record is read, so an id that was given up is neither resumed nor sent.
  if (records.isGivenUp(order.request_id)) throw unusable('这次请求已经放弃，请重新制作图片');
  const known = await records.read(order.request_id);
  // A record alone doesn't count as sent. One left at 'submitting' by a crash does, and without an
  // answer or task it ends in `withoutAnswer`.
  const isSent = known && !isOpen(known);
  const taken = isSent ? await resume(order, known, engine) : await send(order, known, engine);
  const { record, stored } = await answered(taken, engine);
  const { request_id, body_hash, provider_request_id = '', provider_task_id = '' } = record;
  const provider = { provider_request_id, provider_task_id };
  await tell({ type: 'response_cached', ...subjectOf(record), ...provider });
  const picture = stored ?? (await pictures.receive(record).catch(stillToCome));
  const { manifest_digest, ids } = selectReferences(order, record.profile_protocol);
  return {
    state: 'completed',
    request_id,
    body_hash,
    ...provider,
    selected_reference_ids: ids,
    reference_manifest_digest: manifest_digest,
    answered_pictures: asList(record.response?.data).length,
    usage: record.response?.usage ?? null,
    ...picture,
  };
}

/** Goes on with a request that may be paid. It is never sent again. */
async function resume(order: ImageRequest, known: RequestRecord, engine: Engine): Promise<Taken> {
  requireSame(order, known);
  const stored = await engine.pictures.stored(known.request_id);
  const isAnswered = stored || known.response;
  // Without a picture, an answer or a task id there is nothing to fetch, and sending again could
  // cost twice.
  if (!isAnswered && !known.provider_task_id) throw withoutAnswer(known, order);
  // Listeners get the 'submitting' event on this path too, though nothing is submitted.
  await announce(order, known, engine).catch(stillToCome);
  return { record: known, stored };
}

/** Waits for the picture of a task, if the service works in tasks. */
async function answered({ record, stored }: Taken, engine: Engine): Promise<Taken> {
  if (stored || record.response) return { record, stored };
  const response = await findTask(record, {}, engine)
    .then(task => awaitTask(task, engine))
    .catch(cause => {
      // These two keep their own codes. Any other failure, such as a missing key or a lost
      // connection, becomes a pending picture that a later call can fetch.
      if (isWithoutPicture(cause) || Object(cause).code === 'PROVIDER_IMAGE_MISSING') throw cause;
      throw toFetch(`暂时无法取回即梦的图片：${messageOf(cause)}`, record, { cause });
    });
  // `awaitTask` gives undefined both when its patience ends and when the seller stops, so both end
  // here.
  if (!response) throw toFetch('即梦还在制作这张图片', record, { is_worked_on: true });
  const finished = { ...record, response };
  // Kept before the picture is received. If receiving fails, the next call finds the response and
  // needn't ask for the task.
  await engine.records.keep(finished);
  return { record: finished };
}

function toFetch(
  reason: string,
  { provider_request_id }: RequestRecord,
  more: { is_worked_on?: true; cause?: unknown },
): ProviderError {
  const message = `${reason}。${FETCHED_LATER}，不会再次扣费`;
  return new ProviderError(message, 'PROVIDER_IMAGE_PENDING', { reply: { provider_request_id }, ...more });
}

/** An earlier record is one of a request that no service has accepted. */
async function send(order: ImageRequest, earlier: RequestRecord | undefined, engine: Engine): Promise<Taken> {
  if (order.query_only) throw withoutRequest(earlier);
  const prepared = await prepare(order, earlier, engine).catch(notSent);
  await announce(order, prepared.record, engine).catch(notSent);
  // Must be written before `submit`: if the program dies in between, the next call finds a closed
  // record and doesn't send a second time.
  await engine.records.write({ ...prepared.record, state: 'submitting' }).catch(notSent);
  // `notSent` isn't used here, because from this step on the service may have the request.
  return { record: await submit(prepared, order, engine) };
}

async function announce(order: ImageRequest, record: RequestRecord, { tell }: Engine): Promise<void> {
  const { ids } = selectReferences(order, record.profile_protocol);
  await tell({ type: 'submitting', ...subjectOf(record), selected_reference_ids: ids });
}

/** Whether a request can still be sent. */
export function isOpen({ state }: RequestRecord): boolean {
  // Any other state counts as sent, so a state added later isn't sent again unless it is listed
  // here.
  return state === 'not_sent' || state === 'rate_limited_not_accepted';
}

/** What events tell of a request and its channel. */
function subjectOf(record: RequestRecord) {
  const { request_id, body_hash, profile_id, profile_protocol, profile_model, profile_revision } = record;
  return { request_id, body_hash, profile_id, profile_protocol, profile_model, profile_revision };
}

/** Why a request that was sent can't be finished. */
export function withoutAnswer(
  { state, error, http_status }: RequestRecord,
  { query_only }: Pick<ImageRequest, 'query_only'> = {},
): Error {
  if (state === 'rejected')
    return new ProviderError(error ?? '图片服务拒绝了这次请求', 'PROVIDER_REJECTED', { http_status });
  return new ProviderError(
    query_only
      ? '原图片请求缓存没有provider任务证据，禁止提交'
      : '结果未知：没有收到图片，可能已经扣费，不会自动重发',
    'PROVIDER_OUTCOME_UNKNOWN',
  );
}

/** Why there is nothing to finish. */
function withoutRequest(earlier: RequestRecord | undefined): Error {
  if (earlier?.state !== 'rate_limited_not_accepted')
    return new ProviderError('原图片请求没有可核验缓存，禁止提交', 'PROVIDER_OUTCOME_UNKNOWN');
  const { error, http_status } = earlier;
  return new ProviderError(error ?? '图片服务未接收原请求', 'PROVIDER_RATE_LIMITED', { http_status });
}

/** Gives an error this code, unless it has one of ours. */
function failure(code: ProviderCode): (cause: unknown) => never {
  return cause => {
    if (cause instanceof ProviderError) throw cause;
    // `Object` lets this work for a thrown null or undefined too: the code then reads 'undefined'
    // and the given one is used.
    const own = String(Object(cause).code);
    const isOurs = own.startsWith('BUILTIN_');
    throw new ProviderError(messageOf(cause), isOurs ? (own as ProviderCode) : code, { cause });
  };
}
