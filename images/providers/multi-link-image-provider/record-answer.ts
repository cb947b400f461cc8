/*
 * Sends one prepared request and sorts what comes of it into four ends: never sent, sent with an
 * unknown result, refused, or answered. The log gets a start event first, and `ended` then reports
 * the result under the same usage fields. An answer goes through `records.keep`, which holds it in
 * memory when the disk fails, so a write error doesn't lose it.
 */
import { OUT_OF_REACH } from '../../../contract/images/single-image.ts';
import { asText } from '../../../contract/payload.ts';
import { ProviderError } from '../provider-error.ts';
import type { ImageTransport } from '../transport.ts';
import type { UsageEvent } from '../usage-log.ts';
import { type Ended, refused, unknownOutcome } from './busy-or-refused.ts';
import type { PreparedRequest } from './checks-before-sending.ts';
import type { ImageRequest, Tell } from './order-types.ts';
import type { RequestRecord, RequestRecords } from './request-records.ts';
import { askService, neverSent, reasonOf } from './service-connection.ts';

export interface SubmitOptions {
  request: ImageTransport;
  records: RequestRecords;
  log(event: UsageEvent): void;
  tell: Tell;
}

/** Whose request it is, for the log. */
type Named = Pick<ImageRequest, 'feature' | 'plan_id' | 'link_id' | 'slot_id'>;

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
    // The service may have taken this request, so it isn't marked `not_sent` here: `outcome` reads
    // that state as `none`, as if nothing had been sent.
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
  // Kept before the success is logged, so that a log that throws can't cost the answer.
  await records.keep(answered);
  ended('success');
  return answered;
}

function usageOf(
  { feature: named, plan_id, link_id, slot_id }: Named,
  { request_id, profile_model: model }: RequestRecord,
): Omit<UsageEvent, 'event' | 'status'> {
  if (named) return { request_id, feature: named, link_id: null, model };
  // A `plan_id` counts only without a `link_id`: the event then carries plan and slot, with the
  // request id as `attempt_id`. With `link_id` 'single' the feature is `builder.single_image`,
  // whether there is a plan or not.
  if (plan_id && !link_id) {
    const image = { plan_id, slot_id, attempt_id: request_id };
    return { request_id, feature: 'connector.image', link_id: null, ...image, model };
  }
  const feature = link_id === 'single' ? 'builder.single_image' : 'multi_link.image';
  return { request_id, feature, link_id: asText(link_id), model };
}
