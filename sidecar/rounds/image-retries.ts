import { OUT_OF_REACH } from '../../contract/images/single-image.ts';
import type { RoundImageResult } from '../../contract/rounds/images.ts';
import { NOTHING_ASKED, type StoredRequest } from './records.ts';

/**
 * How the request for an image goes on by itself. An image is paid when its request leaves the host, so nothing that may have
 * left is ever ordered again. After a while without news, the `next` line is sent:
 *
 * | state      | next  | the request                                              |
 * | ---------- | ----- | -------------------------------------------------------- |
 * | waiting    |       | isn't made yet                                           |
 * | generating | order | waits for its turn, or until the service works again     |
 * | generating | query | is with the host, which orders the image                 |
 * | querying   | query | is with the host, which looks what has become of it      |
 * | unknown    | query | may be paid, and its image is still to come              |
 * | all others |       | is over                                                  |
 */

export type Failure = Exclude<RoundImageResult, { state: 'completed' }>;

/** An image service may take five minutes. */
const SILENCE_LIMIT_MS = 6 * 60_000;
/** What can pass is waited for: 30 seconds, 2 minutes, 8 minutes. Then an order is given up, but never a paid image. */
const FIRST_WAIT_MS = 30_000;
const MOST_REPEATS = 3;
/** An image service keeps an image for a day. What couldn't be fetched by then never comes. */
const KEPT_MS = 24 * 3_600_000;

const STOPPED: StoredRequest = { ...NOTHING_ASKED, state: 'stopped' };

/** Whether it may be paid, and its image is still to come. */
export function isAwaited({ next }: StoredRequest): boolean {
  return next === 'query';
}

/** Whether the host works on it. */
export function isWithHost(request: StoredRequest): boolean {
  return isAwaited(request) && request.state !== 'unknown';
}

/** Whether it may be paid although there is no image. */
export function isInDoubt({ state }: StoredRequest): boolean {
  return state === 'unknown' || state === 'not_found';
}

/** Whether a time is up. It is when the clock was set back, too: otherwise the work could wait for hours. */
export function hasPassed(limit: number, since: number): boolean {
  const passed = Date.now() - since;
  return passed < 0 || passed >= limit;
}

/** The request leaves when there is room for it. */
export function queued(request: StoredRequest): StoredRequest {
  return { ...request, state: 'generating', error: '', heard_at: Date.now(), next: 'order', wait_ms: 0 };
}

/** The host has the request from now on. */
export function sent(request: StoredRequest, line: 'order' | 'query'): StoredRequest {
  const heard_at = Date.now();
  const waits = { heard_at, next: 'query', wait_ms: SILENCE_LIMIT_MS, error: '' } as const;
  return line === 'order'
    ? { ...request, ...waits, state: 'generating', ordered_at: heard_at }
    : { ...request, ...waits, state: 'querying' };
}

/** What follows when the host has no image. `renew` makes another request, which takes the place of a refused one. */
export function afterFailure(
  request: StoredRequest,
  failure: Failure,
  renew: () => StoredRequest,
): StoredRequest {
  const { state, tries } = request;
  const { error } = failure;
  const ended = { ...request, error, next: null };
  const wait_ms = FIRST_WAIT_MS * 4 ** Math.min(tries, MOST_REPEATS - 1);
  const later = { ...ended, heard_at: Date.now(), wait_ms, tries: tries + 1 };
  if (failure.state === 'unknown') {
    const isGone = failure.not_found || Date.now() > request.ordered_at + KEPT_MS;
    return isGone ? { ...ended, state: 'not_found' } : { ...later, state: 'unknown', next: 'query' };
  }
  // From here on, it has cost nothing.
  if (request.given_up) return STOPPED;
  // It had never left, whatever has interrupted it.
  if (failure.state === 'failed_before_submit' && state === 'querying') return queued(request);
  if (failure.state === 'failed' && tries === 0) return { ...renew(), tries: 1 };
  const canPass = failure.state === 'rate_limited_not_accepted' || error.includes(OUT_OF_REACH);
  return canPass && tries < MOST_REPEATS
    ? { ...later, state: 'generating', next: 'order' }
    : { ...ended, state: 'failed' };
}

/** What hasn't left is given up. What is with the host may be paid already, so it comes, but nothing is ordered after it. */
export function stopped(request: StoredRequest): StoredRequest {
  if (isAwaited(request)) return { ...request, given_up: true };
  return request.state === 'waiting' || request.next === 'order' ? STOPPED : request;
}
