import { ABOUT_IMAGE } from '../../contract/images/provider-diagnostic.ts';
import { leavesDoubt } from '../../contract/unclear-failures.ts';
import { messageOf } from '../../platform/failure.ts';
import type { RequestOutcome } from '../providers/multi-link-image-provider/order-types.ts';
import { ProviderError } from '../providers/provider-error.ts';
import type { Connector } from './connector-options.ts';
import type { Made } from './draw-image.ts';
import type { AttemptedSlot, ConnectorPlan, ConnectorSlot } from './plan-fields.ts';
import { providerCategory, recordProviderDiagnostic } from './provider-diagnostic.ts';

/** Where an image stands whose request was cut off, by what the engine knows of the request. */
export const SLOTS_BY_OUTCOME: Record<RequestOutcome['state'], Partial<ConnectorSlot>> = {
  none: { state: 'queued', attempt: undefined },
  rejected: { state: 'rejected' },
  rate_limited: { state: 'rejected' },
  given_up: { state: 'rejected' },
  answered: { state: 'received' },
  unknown: { state: 'submitting' },
};

/** The engine's code says what has become of the request. After any other error, the same request can be made again. */
export async function noteFailure(
  failure: unknown,
  plan: ConnectorPlan,
  slot: AttemptedSlot,
  { plans, provider }: Connector,
  wasPaidBefore: boolean,
): Promise<Made> {
  let error = messageOf(failure);
  if (!(failure instanceof ProviderError)) {
    const { state } = await provider.outcome(slot.attempt.id);
    await plans.changeSlot(plan.id, slot.id, { ...SLOTS_BY_OUTCOME[state], error });
    return { state: 'stopped', error };
  }
  const { code, http_status, reply, failed_before_submit, is_worked_on = false } = failure;
  const isPaid = code === 'PROVIDER_IMAGE_PENDING' || code === 'PROVIDER_IMAGE_MISSING';
  const isRefused = failed_before_submit || code === 'PROVIDER_REJECTED' || code === 'PROVIDER_RATE_LIMITED';
  // The answer is there, but it will never give a picture.
  const isUseless =
    code === 'PROVIDER_OUTCOME_UNKNOWN' && (await provider.outcome(slot.attempt.id)).state === 'answered';
  if (isUseless) {
    await plans.changeSlot(plan.id, slot.id, { state: 'expired', error });
    return { state: 'failed', error, wasted: !wasPaidBefore };
  }
  const state = isPaid ? 'received' : isRefused ? 'rejected' : 'submitting';
  if (state === 'submitting' && !leavesDoubt(error)) error += '，可能已经扣费，不会自动重发';
  const [category, category_label] = providerCategory(http_status);
  const wasAsked = !failed_before_submit && !isPaid;
  const provider_diagnostic = wasAsked
    ? recordProviderDiagnostic(plan, slot, {
        ...reply,
        http_status,
        category,
        category_label,
        provider_message: reply?.provider_message ?? error,
        result_state: isRefused ? 'rejected' : 'unknown',
        retry_semantics: isRefused ? 'rejected_no_automatic_retry' : 'unknown_no_automatic_retry',
      })
    : undefined;
  const provider_request_id = reply?.provider_request_id;
  await plans.changeSlot(plan.id, slot.id, {
    state,
    // As long as the service works on it, the seller has nothing to decide.
    error: is_worked_on ? undefined : error,
    http_status,
    provider_request_id,
    provider_diagnostic,
  });
  // What keeps a picture from being fetched, such as a host that isn't allowed, would cost the others as well.
  const isMissing = code === 'PROVIDER_IMAGE_MISSING';
  const isRefusedHere = code === 'PROVIDER_REJECTED' && ABOUT_IMAGE.includes(http_status);
  const isOnlyHere = isMissing || isRefusedHere || is_worked_on;
  return isOnlyHere
    ? { state: 'failed', error, wasted: isMissing && !wasPaidBefore }
    : { state: 'stopped', error };
}
