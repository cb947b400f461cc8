import { OUT_OF_REACH } from '../../../contract/images/single-image.ts';
import { asText } from '../../../contract/payload.ts';
import { ProviderError, type ServiceReply } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';
import type { UsageEvent } from '../usage-log.ts';
import { COSTS_NOTHING, refusalText } from './busy-or-refused.ts';
import type { PreparedRequest } from './checks-before-sending.ts';
import type { ImageRequest, Tell } from './order-types.ts';
import type { RequestRecord, RequestRecords } from './request-records.ts';
import { askService, neverSent, reasonOf, type ServiceAnswer } from './service-connection.ts';

export interface SubmitOptions {
  request: ImageTransport;
  records: RequestRecords;
  log(event: UsageEvent): void;
  tell: Tell;
}

/** Whose request it is, for the log. */
type Named = Pick<ImageRequest, 'feature' | 'plan_id' | 'link_id' | 'slot_id'>;

type Ended = (status: UsageEvent['status'], error_code?: string) => void;

/** Sends a request once, and returns its record with the answer, or with the task that the service works on now. Whatever the service says is recorded first. */
export async function submit(
  { record, ask }: PreparedRequest,
  order: Named,
  options: SubmitOptions,
): Promise<RequestRecord> {
  const { request, records, log } = options;
  const usage = usageOf(order, record);
  log({ ...usage, event: 'request_started', status: 'started' });
  const ended: Ended = (status, error_code) => log({ ...usage, event: 'request_result', status, error_code });

  const answer = await askService(request, ask).catch(async cause => {
    if (!neverSent(cause)) {
      ended('unknown', 'PROVIDER_RESULT_UNKNOWN');
      throw unknownOutcome(reasonOf(cause), record, { cause });
    }
    const message =
      cause instanceof ProviderError ? cause.message : `${OUT_OF_REACH}，没有扣费。请检查网络，再试一次`;
    await records.keep({ ...record, state: 'not_sent', error: message });
    ended('failure', 'PROVIDER_NOT_SUBMITTED');
    throw new ProviderError(message, 'PROVIDER_NOT_SUBMITTED', { cause });
  });
  if ('refusal' in answer) throw await refused(answer, record, ended, options);

  const { http_status: _, ...result } = answer;
  const answered = { ...record, ...result };
  await records.keep(answered);
  ended('success');
  return answered;
}

/** Records a refusal, and returns what the seller learns about it. */
async function refused(
  { http_status, provider_request_id, refusal, reply: said }: Extract<ServiceAnswer, { refusal: string }>,
  record: RequestRecord,
  ended: Ended,
  { records, tell }: SubmitOptions,
): Promise<ProviderError> {
  const error = refusalText(refusal, http_status, record.profile_model);
  const reply = { ...said, provider_request_id };
  const failed = { ...record, http_status, error, provider_request_id };
  if (http_status === 429) {
    const at = new Date().toISOString();
    const attempt = { at, http_status, provider_request_id, accepted: false } as const;
    const rate_limit_attempts = [...record.rate_limit_attempts, attempt];
    await records.keep({ ...failed, state: 'rate_limited_not_accepted', rate_limit_attempts });
    ended('failure', 'PROVIDER_RATE_LIMITED');
    const { request_id, body_hash } = record;
    const details = { http_status, rate_limit_count: rate_limit_attempts.length } as const;
    // The caller learns the same from the error.
    await tell({ type: 'rate_limited', request_id, body_hash, accepted: false, ...details }).catch(() => {});
    return new ProviderError(error, 'PROVIDER_RATE_LIMITED', { ...details, reply });
  }
  if (COSTS_NOTHING.includes(http_status)) {
    await records.keep({ ...failed, state: 'rejected' });
    ended('failure', 'PROVIDER_REJECTED');
    return new ProviderError(error, 'PROVIDER_REJECTED', { http_status, reply });
  }
  ended('unknown', `HTTP_${http_status}`);
  return unknownOutcome(refusal, record, { http_status, reply });
}

function unknownOutcome(
  reason: string,
  { request_id, body_hash }: RequestRecord,
  more: { http_status?: number; reply?: ServiceReply; cause?: unknown },
): ProviderError {
  const message = `图片请求中断：${reason}，结果未知，请核对原请求，不自动重提`;
  const details = { request_id, body_hash };
  return new ProviderError(message, 'PROVIDER_RESULT_UNKNOWN', { details, ...more });
}

function usageOf(
  { feature: named, plan_id, link_id, slot_id }: Named,
  { request_id, profile_model: model }: RequestRecord,
): Omit<UsageEvent, 'event' | 'status'> {
  if (named) return { request_id, feature: named, link_id: null, model };
  if (plan_id && !link_id) {
    const image = { plan_id, slot_id, attempt_id: request_id };
    return { request_id, feature: 'connector.image', link_id: null, ...image, model };
  }
  const feature = link_id === 'single' ? 'builder.single_image' : 'multi_link.image';
  return { request_id, feature, link_id: asText(link_id), model };
}
