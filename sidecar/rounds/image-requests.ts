import { randomUUID } from 'node:crypto';
import { relative, sep } from 'node:path';
import { requiredText } from '../../contract/payload.ts';
import type { RoundContent } from '../../contract/rounds/actions.ts';
import type { RoundImageRequest, RoundImageResult } from '../../contract/rounds/images.ts';
import type { ImageVersion } from '../../contract/rounds/state.ts';
import { OUT_OF_REACH } from '../../contract/single-image.ts';
import type { Sidecar } from '../sidecar.ts';
import { imageOrder, photoPaths } from './image-subjects.ts';
import {
  findRound,
  HAS_IMAGE,
  keepOrder,
  NOTHING_ASKED,
  readLink,
  readOrder,
  type SentOrder,
  type StoredLink,
  type StoredRequest,
  type StoredSlot,
  saveLink,
} from './records.ts';

/** An image service may take five minutes. */
const SILENCE_LIMIT_MS = 6 * 60_000;
/** When the service was too busy, or out of reach. */
const MOST_REPEATS = 3;
const REPEAT_MS = 30_000;
/** Then an image that is paid but couldn't be fetched is tried again. */
const FETCH_AGAIN_MS = 5 * 60_000;
const LATE = 'AI图后来也做好了，在“高级”的“图片工具”里可以换回';

/**
 * The requests for the images of a link. An image is paid when its request leaves the host, so nothing that may have left is
 * ever ordered again by itself: after silence or a restart, the host is asked what has become of it.
 */

/** Makes a request for the image of a slot, which has none or gets another one. It leaves when its turn comes. */
export function order(link: StoredLink, slot: StoredSlot, { records, root }: Sidecar): StoredRequest {
  const order = imageOrder(findRound(records, link), link, slot, root);
  keepOrder(records, { tokens: [], order });
  return queued({ ...NOTHING_ASKED, request_id: order.request_id });
}

function queued(request: StoredRequest, leaves_after_ms = 0): StoredRequest {
  const waits = { open: null, heard_at: Date.now(), leaves_after_ms };
  return { ...request, ...waits, state: 'generating', error: '' };
}

/** Whether its turn has come. While the link pauses, nothing follows by itself on what was refused. */
export function isDue({ heard_at, leaves_after_ms, renewed, rate_limits }: StoredRequest, isPaused: boolean) {
  if (leaves_after_ms === null || (isPaused && (renewed || rate_limits > 0))) return false;
  return hasPassed(leaves_after_ms, heard_at);
}

/** Whether it is time to ask once more for an image that may be there by now. This is never charged. */
export function isToFetch(request: StoredRequest): boolean {
  return !request.open && isAwaited({ request }) && hasPassed(FETCH_AGAIN_MS, request.heard_at);
}

/** Sends a request to the host, or asks what has become of it. */
export function send(
  request: StoredRequest,
  as: 'order' | 'query',
  { records, emit, root }: Sidecar,
): StoredRequest {
  const { request_id } = request;
  const sent = readOrder(records, request_id);
  if (!sent) {
    const error = '没有这张图片的请求记录，请重画';
    return { ...request, state: 'failed', error, open: null, leaves_after_ms: null };
  }
  const token = randomUUID();
  keepOrder(records, { ...sent, tokens: [...sent.tokens, token] });
  // Only when it is safely stored: otherwise it would leave twice, or nobody would take the paid image.
  setImmediate(() => {
    if (readOrder(records, request_id)?.tokens.at(-1) !== token) return;
    // The project folder may have been moved since the request was made.
    const reference_paths = photoPaths(findRound(records, sent.order).source, root);
    const payload = { ...sent.order, reference_paths, ...(as === 'query' && { query_only: true as const }) };
    emit({ type: 'multi_link.image_request', token, payload });
  });
  const state = as === 'order' ? 'generating' : 'querying';
  const waits = { open: as, heard_at: Date.now(), leaves_after_ms: null };
  return { ...request, ...waits, state, error: '' };
}

export function takeProgress(content: RoundContent<'v2_provider_progress'>, sidecar: Sidecar): null {
  const answered = content.progress.type === 'response_cached';
  const sent = findSent(content, sidecar);
  if (sent)
    changeRequest(sent.order, sidecar, request =>
      request.open ? { ...request, heard_at: Date.now(), answered: request.answered || answered } : request,
    );
  return null;
}

export function takeResult(content: RoundContent<'v2_image_result'>, sidecar: Sidecar): void {
  const { token, result } = content;
  const sent = findSent(content, sidecar);
  if (sent && result.state === 'completed') addImage(sent.order, result.asset, sidecar);
  // An earlier line may have failed before anything left, while the newest one makes it leave.
  if (result.state === 'completed' || token !== sent?.tokens.at(-1)) return;
  changeRequest(sent.order, sidecar, (request, link, slot) => {
    // The same answer can come twice.
    if (!request.open && !isInDoubt(request)) return request;
    if (result.state === 'failed' && !request.renewed)
      return { ...order(link, slot, sidecar), renewed: true };
    return afterFailure(request, result, sidecar);
  });
}

type Failure = Exclude<RoundImageResult, { state: 'completed' }>;

/** What follows by itself. Each step costs nothing, or takes the place of a request that has cost nothing. */
function afterFailure(request: StoredRequest, failure: Failure, sidecar: Sidecar): StoredRequest {
  const ended = { ...request, open: null, error: failure.error };
  const failed = { ...ended, state: 'failed' } as const;
  const repeated = (after_ms: number) =>
    request.rate_limits >= MOST_REPEATS
      ? failed
      : { ...queued(request, after_ms), rate_limits: request.rate_limits + 1, error: failure.error };
  switch (failure.state) {
    case 'failed':
      return failed;
    case 'failed_before_submit':
      // When it was asked for, it had never left, whatever has interrupted it.
      if (request.open !== 'order') return isGivenUp(request) ? stopped(queued(request)) : queued(request);
      // A network that is gone for some minutes must not end a whole round.
      return failure.error.includes(OUT_OF_REACH) ? repeated(REPEAT_MS * 4 ** request.rate_limits) : failed;
    case 'rate_limited_not_accepted':
      return repeated(REPEAT_MS);
    default: {
      if (request.open === 'order') return send(request, 'query', sidecar);
      if (failure.not_found) return { ...ended, state: 'not_found', answered: false };
      return { ...ended, state: 'unknown' };
    }
  }
}

/** Asks once for what the host hasn't been heard of for long. */
export function afterSilence(request: StoredRequest, sidecar: Sidecar): StoredRequest {
  if (!request.open || !hasPassed(SILENCE_LIMIT_MS, request.heard_at)) return request;
  return request.open === 'order'
    ? send(request, 'query', sidecar)
    : { ...request, open: null, state: 'unknown' };
}

/** After a restart, nobody waits for the answers any more. */
export function afterRestart(request: StoredRequest, sidecar: Sidecar): StoredRequest {
  return request.open ? send(request, 'query', sidecar) : request;
}

/** Whether it may be paid although there is no image. */
export function isInDoubt({ state }: StoredRequest): boolean {
  return state === 'unknown' || state === 'not_found';
}

/** What hasn't left is given up. What is under way may be paid already, so it comes, but no other one follows it. */
export function stopped(request: StoredRequest): StoredRequest {
  if (isAwaited({ request })) return { ...request, renewed: true, rate_limits: MOST_REPEATS };
  const isWaiting = request.state === 'waiting' || request.state === 'generating';
  return isWaiting ? { ...NOTHING_ASKED, state: 'stopped' } : request;
}

function isGivenUp({ renewed, rate_limits }: StoredRequest): boolean {
  return renewed && rate_limits >= MOST_REPEATS;
}

/** Also when the clock was set back. Otherwise the work could wait for hours. */
export function hasPassed(limit: number, since: number): boolean {
  const passed = Date.now() - since;
  return passed < 0 || passed >= limit;
}

/** Changes the request wherever it belongs now: to a slot, or to a new image that waits for the seller. */
function changeRequest(
  { request_id, plan_id, link_id }: RoundImageRequest,
  { records }: Sidecar,
  change: (request: StoredRequest, link: StoredLink, slot: StoredSlot) => StoredRequest,
): void {
  const link = readLink(records, plan_id, link_id);
  if (!link) return;
  const { images } = link;
  const changed = <Holder extends { slot_id: string; request: StoredRequest }>(holder: Holder): Holder => {
    const slot = images.slots.find(({ slot_id }) => slot_id === holder.slot_id);
    const isIts = slot && holder.request.request_id === request_id;
    return isIts ? { ...holder, request: change(holder.request, link, slot) } : holder;
  };
  const slots = images.slots.map(slot => withoutNeedless(changed(slot)));
  const changes = images.changes.map(changed);
  const superseded = images.superseded.map(changed).filter(isAwaited);
  saveLink(records, { ...link, images: { ...images, slots, changes, superseded } });
}

/** Whether an image may still come of a request, which may be paid. Nothing else follows on one that was superseded. */
export function isAwaited({ request }: { request: StoredRequest }): boolean {
  return request.open !== null || request.state === 'unknown';
}

/** Where there is an image meanwhile, such as one of the seller's own, the first one isn't ordered any more. */
function withoutNeedless(slot: StoredSlot): StoredSlot {
  const { current_version_id, request } = slot;
  if (!current_version_id || request.leaves_after_ms === null) return slot;
  return { ...slot, request: { ...request, state: 'stopped', leaves_after_ms: null } };
}

/** Every image that was paid becomes a version of its slot, also when nobody waits for it any more. */
function addImage(
  { request_id, plan_id, link_id, slot_id }: RoundImageRequest,
  { path, sha256 }: Extract<RoundImageResult, { state: 'completed' }>['asset'],
  { root, records }: Sidecar,
): void {
  const link = readLink(records, plan_id, link_id);
  const slot = link?.images.slots.find(slot => slot.slot_id === slot_id);
  // The same image comes twice when an answer and a question have crossed.
  if (!link || !slot || slot.versions.some(({ version_id }) => version_id === request_id)) return;
  const image = { version_id: request_id, source: 'model', sha256, path: pathBelow(root, path) } as const;
  saveLink(records, withVersion(link, slot, image));
}

/** Puts a new image into a link. One that takes the place of another waits until the seller adopts it. */
export function withVersion(
  link: StoredLink,
  slot: StoredSlot,
  image: ImageVersion & { path: string },
): StoredLink {
  const { version_id } = image;
  const { images } = link;
  const isFirst = !slot.current_version_id;
  const completed = <Holder extends { request: StoredRequest }>(holder: Holder): Holder => {
    const { request } = holder;
    if (request.request_id !== version_id) return holder;
    const ended = { state: 'completed', open: null, leaves_after_ms: null, error: '' } as const;
    return { ...holder, request: { ...request, ...ended } };
  };
  const isAwaited = images.changes.some(({ request }) => request.request_id === version_id);
  const changed = completed<StoredSlot>({
    ...slot,
    versions: [...slot.versions, image],
    current_version_id: slot.current_version_id || version_id,
    notice: isFirst || isAwaited || image.source === 'seller' ? slot.notice : LATE,
    // The seller has paid for another one, and isn't warned of the lost one any more.
    ...(isAwaited && slot.request.state === 'not_found' && { request: HAS_IMAGE }),
  });
  const changes = images.changes.map(change =>
    change.request.request_id === version_id ? completed({ ...change, version_id }) : change,
  );
  const slots = images.slots.map(other =>
    other.slot_id === slot.slot_id ? withoutNeedless(changed) : other,
  );
  const superseded = images.superseded.filter(({ request }) => request.request_id !== version_id);
  return { ...link, images: { ...images, slots, changes, superseded } };
}

export function pathBelow(root: string, path: string): string {
  return relative(root, path).split(sep).join('/');
}

/** Undefined when the answer isn't one to a line of ours. */
function findSent(content: { token: string }, { records }: Sidecar): SentOrder | undefined {
  const sent = readOrder(records, requiredText(content, 'request_id'));
  return sent?.tokens.includes(content.token) ? sent : undefined;
}
