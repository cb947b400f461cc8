import { messageOf } from '../../../platform/failure.ts';
import { decrypt, encrypt } from '../../../platform/secrets.ts';
import { createTurns } from '../../../platform/turns.ts';
import type { ImagePlace } from '../../channels/index.ts';
import { type ProviderCode, ProviderError, unusable } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';
import { usageLog } from '../usage-log.ts';
import { requireSame } from './identity.ts';
import { pictureAddress } from './picture-address.ts';
import { answeredPicture, openPictures, type StoredPicture } from './pictures.ts';
import { type PrepareOptions, prepare } from './prepare.ts';
import { type Credential, openRecords, type RequestRecord } from './records.ts';
import { selectReferences } from './references.ts';
import type {
  GenerationResult,
  ImageProduction,
  ImageRequest,
  ProductionEvent,
  RequestOutcome,
  TaskQuery,
  TaskState,
} from './request.ts';
import { submit } from './submit.ts';
import { awaitTask, findTask, queryTask } from './tasks.ts';

export { create, managedPath } from './managed-requests.ts';
export { manifest } from './references.ts';

export interface ProductionOptions extends ImagePlace, PrepareOptions {
  request?: ImageTransport;
  credential?: Credential;
  onEvent?(event: ProductionEvent): unknown;
}

/** What the service has answered, and its picture when that is stored already. */
interface Answered {
  record: RequestRecord;
  stored?: StoredPicture;
}

/** Engines are created for a moment, so this holds for all of them: one request is never worked on twice at a time. */
const inTurn = createTurns();

const notSent = failure('PROVIDER_NOT_SUBMITTED');

/** Makes images with an image service. Each request is paid at most once, whatever breaks on the way. */
export function createProduction(options: ProductionOptions): ImageProduction {
  const { state, channels, imageDecoder, request = fetch, credential = { encrypt, decrypt } } = options;
  const records = openRecords(state, credential);
  const allowed = (address: string, record: RequestRecord) => pictureAddress(address, record, channels);
  const pictures = openPictures({ state, imageDecoder, request, allowed });
  const taskOptions = { ...options, request };
  const log = usageLog(state);
  const tell = async (event: ProductionEvent) => options.onEvent?.(event);

  async function generate(order: ImageRequest): Promise<GenerationResult> {
    if (records.isGivenUp(order.request_id)) throw unusable('这次请求已经放弃，请重新制作图片');
    const known = await records.read(order.request_id);
    const isSent = known && !isOpen(known);
    const { record, stored } = isSent ? await resume(order, known) : await sendNew(order, known);
    const { request_id, body_hash, provider_request_id = '', provider_task_id = '' } = record;
    const provider = { provider_request_id, provider_task_id };
    await tell({ type: 'response_cached', ...subjectOf(record), ...provider });
    const picture = stored ?? (await pictures.receive(record).catch(failure('PROVIDER_IMAGE_PENDING')));
    const { manifest_digest, ids } = selectReferences(order, record.profile_protocol);
    return {
      state: 'completed',
      request_id,
      body_hash,
      ...provider,
      selected_reference_ids: ids,
      reference_manifest_digest: manifest_digest,
      ...picture,
    };
  }

  /** Goes on with a request that may be paid. It is never sent again. */
  async function resume(order: ImageRequest, known: RequestRecord): Promise<Answered> {
    requireSame(order, known);
    const stored = await pictures.stored(known.request_id);
    if (!stored && !known.response && !known.provider_task_id) throw withoutAnswer(known, order);
    await announce(order, known).catch(failure('PROVIDER_IMAGE_PENDING'));
    if (stored || known.response) return { record: known, stored };
    const response = await findTask(known, {}, taskOptions)
      .then(task => awaitTask(task, taskOptions))
      .catch(failure('PROVIDER_RESULT_UNKNOWN'));
    const record = { ...known, response };
    await records.keep(record);
    return { record };
  }

  async function sendNew(order: ImageRequest, earlier: RequestRecord | undefined): Promise<Answered> {
    if (order.query_only) throw withoutRequest(earlier);
    const prepared = await prepare(order, earlier, options).catch(notSent);
    await announce(order, prepared.record).catch(notSent);
    await records.write({ ...prepared.record, state: 'submitting' }).catch(notSent);
    return { record: await submit(prepared, order, { request, records, log, tell }) };
  }

  async function announce(order: ImageRequest, record: RequestRecord): Promise<void> {
    const { ids } = selectReferences(order, record.profile_protocol);
    await tell({ type: 'submitting', ...subjectOf(record), selected_reference_ids: ids });
  }

  async function query(wanted: TaskQuery): Promise<TaskState> {
    const known = wanted.request_id ? await records.read(wanted.request_id) : undefined;
    const task = await findTask(known, wanted, taskOptions);
    const answer = await queryTask(task, taskOptions);
    const provider_task_id = task.id;
    return answer.done
      ? { state: 'completed', provider_task_id, response: answer.response }
      : { state: 'pending', provider_task_id };
  }

  async function outcome(requestId: string): Promise<RequestOutcome> {
    if (records.isGivenUp(requestId)) return { state: 'given_up' };
    const known = await records.read(requestId);
    if (!known || known.state === 'not_sent') return { state: 'none' };
    const { state, http_status, profile_id, profile_revision } = known;
    if (state === 'rate_limited_not_accepted') return { state: 'rate_limited' };
    if (state === 'rejected') return { state, http_status, profile_id, profile_revision };
    const isPaid = known.provider_task_id || answeredPicture(known) || (await pictures.stored(requestId));
    return { state: isPaid ? 'answered' : 'unknown' };
  }

  const alone = <T>(requestId: string, work: () => Promise<T>) =>
    inTurn(`${state} ${String(requestId).toLowerCase()}`, work);
  return {
    generate: order => alone(order.request_id, () => generate(order)),
    query,
    outcome: requestId => alone(requestId, () => outcome(requestId).catch(unknownIfUnreadable)),
    giveUp: requestId => alone(requestId, () => records.giveUp(requestId)),
  };
}

/** Whether a request can still be sent: no service has accepted it. */
function isOpen({ state }: RequestRecord): boolean {
  return state === 'not_sent' || state === 'rate_limited_not_accepted';
}

/** What callers and events tell of a request and its channel. */
function subjectOf(record: RequestRecord) {
  const { request_id, body_hash, profile_id, profile_protocol, profile_model, profile_revision } = record;
  return { request_id, body_hash, profile_id, profile_protocol, profile_model, profile_revision };
}

/** Why a request that was sent can't be finished. */
function withoutAnswer({ state, error, http_status }: RequestRecord, { query_only }: ImageRequest): Error {
  if (state === 'rejected')
    return new ProviderError(error ?? '图片服务拒绝了这次请求', 'PROVIDER_REJECTED', { http_status });
  return new ProviderError(
    query_only
      ? '原图片请求缓存没有provider任务证据，禁止提交'
      : '这张图片已经提交过，但没有收到结果，结果未知；不自动重提',
    'PROVIDER_OUTCOME_UNKNOWN',
  );
}

/** Why there is nothing to finish. */
function withoutRequest(known: RequestRecord | undefined): Error {
  if (known?.state !== 'rate_limited_not_accepted')
    return new ProviderError('原图片请求没有可核验缓存，禁止提交', 'PROVIDER_OUTCOME_UNKNOWN');
  const { error, http_status } = known;
  return new ProviderError(error ?? '图片服务未接收原请求', 'PROVIDER_RATE_LIMITED', { http_status });
}

/** The reason is in the error when the same request is made again. */
function unknownIfUnreadable(error: unknown): RequestOutcome {
  if (error instanceof ProviderError && error.code === 'PROVIDER_OUTCOME_UNKNOWN')
    return { state: 'unknown' };
  throw error;
}

/** Gives an error this code, unless it has one of ours. */
function failure(code: ProviderCode): (cause: unknown) => never {
  return cause => {
    if (cause instanceof ProviderError) throw cause;
    const own = String(Object(cause).code);
    const isOurs = own.startsWith('BUILTIN_');
    throw new ProviderError(messageOf(cause), isOurs ? (own as ProviderCode) : code, { cause });
  };
}
