/*
 * Tells from the disk and the kept records how far a request has come: the states that settle it
 * are tested first, and what is left counts as `answered` only with some proof of an answer.
 */
import { ProviderError } from '../provider-error.ts';
import { isTextRequest } from './ask-text-model.ts';
import type { RequestOutcome } from './order-types.ts';
import { answeredPicture, type Pictures } from './received-pictures.ts';
import type { RequestRecords } from './request-records.ts';

/** What the record of a request tells. Nothing is sent. */
export async function outcome(
  requestId: string,
  { records, pictures }: { records: RequestRecords; pictures: Pictures },
): Promise<RequestOutcome> {
  // Must come first: giving up moves the record aside, so reading it would find nothing and tell
  // `none`.
  if (records.isGivenUp(requestId)) return { state: 'given_up' };
  const known = await records.read(requestId).catch(unreadable);
  if (known === 'unreadable') return { state: 'unknown' };
  if (!known || known.state === 'not_sent') return { state: 'none' };
  if (known.state === 'rate_limited_not_accepted') return { state: 'rate_limited' };
  if (known.state === 'rejected') return { state: 'rejected' };
  const isText = isTextRequest(known) && known.response;
  // A task id is enough, even without a picture yet. The stored file is looked at last, since that
  // means reading and decoding it.
  const isPaid =
    isText || known.provider_task_id || answeredPicture(known) || (await pictures.stored(requestId));
  return { state: isPaid ? 'answered' : 'unknown' };
}

/** Another failure, such as a blocked file, is only one for the moment. */
function unreadable(error: unknown): 'unreadable' {
  if (error instanceof ProviderError && error.code === 'PROVIDER_OUTCOME_UNKNOWN') return 'unreadable';
  throw error;
}
