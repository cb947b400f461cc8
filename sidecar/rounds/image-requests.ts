import { randomUUID } from 'node:crypto';
import { relative, sep } from 'node:path';
import { requiredText } from '../../contract/payload.ts';
import type { RoundImageProgress, RoundImageResult } from '../../contract/rounds/images.ts';
import type { ImageVersion } from '../../contract/rounds/state.ts';
import type { Sidecar } from '../sidecar.ts';
import { imageOrder } from './image-subjects.ts';
import {
  findRound,
  keepOrder,
  NOTHING_ASKED,
  readLink,
  readOrder,
  type StoredLink,
  type StoredRequest,
  type StoredSlot,
  saveLink,
} from './records.ts';

/** An image service may take five minutes. */
const SILENCE_LIMIT_MS = 6 * 60_000;
/** When the service was too busy. */
const MOST_REPEATS = 3;
const REPEAT_MS = 30_000;
const LATE = 'AI图后来也做好了，在“历史版本”里';

/**
 * The requests for the images of a link. An image is paid when its request leaves the host, so nothing that may have left is
 * ever ordered again by itself: after silence or a restart, the host is asked what has become of it.
 */

/** Orders an image for a slot, which has none or gets another one. */
export function order(link: StoredLink, slot: StoredSlot, sidecar: Sidecar): StoredRequest {
  const { records, root } = sidecar;
  const order = imageOrder(findRound(records, link), link, slot, root);
  keepOrder(records, { token: randomUUID(), order });
  return send({ ...NOTHING_ASKED, request_id: order.request_id }, 'order', sidecar);
}

/** Sends a request to the host, or asks what has become of it. */
export function send(request: StoredRequest, as: 'order' | 'query', sidecar: Sidecar): StoredRequest {
  const sent = readOrder(sidecar.records, request.request_id);
  if (!sent) return { ...request, state: 'failed', error: '没有这张图片的请求记录，请重画' };
  // Only when it is safely stored: otherwise nobody would take the paid image.
  setImmediate(() => {
    const stored = readOrder(sidecar.records, request.request_id);
    if (!stored) return;
    const payload = as === 'query' ? { ...stored.order, query_only: true } : stored.order;
    sidecar.emit({ type: 'multi_link.image_request', token: stored.token, payload });
  });
  const state = as === 'order' ? 'generating' : 'unknown';
  return { ...request, state, error: '', open: as, not_found: false, heard_at: Date.now(), resend_at: null };
}

export function takeProgress(
  { token, request_id, progress }: { token: string; request_id: string; progress: RoundImageProgress },
  sidecar: Sidecar,
): null {
  const answered = progress.type === 'response_cached';
  changeRequest(request_id, token, sidecar, request => ({
    ...request,
    heard_at: Date.now(),
    answered: request.answered || answered,
  }));
  return null;
}

export function takeResult(
  { token, request_id, result }: { token: string; request_id: string; result: RoundImageResult },
  sidecar: Sidecar,
): null {
  if (result.state === 'completed') addImage(request_id, token, result.asset, sidecar);
  else
    changeRequest(request_id, token, sidecar, (request, link, slot) => {
      const isRefused = result.state === 'failed' && request.open && !request.renewed;
      if (isRefused) return { ...order(link, slot, sidecar), renewed: true };
      return afterFailure(request, result, sidecar);
    });
  return null;
}

type Failure = Exclude<RoundImageResult, { state: 'completed' }>;

/** What follows by itself. Each step costs nothing, or takes the place of a request that has cost nothing. */
function afterFailure(request: StoredRequest, { state, error }: Failure, sidecar: Sidecar): StoredRequest {
  // An order that has ended otherwise since is settled.
  if (!request.open) return request;
  const ended: StoredRequest = { ...request, open: null, error };
  switch (state) {
    case 'failed_before_submit':
      // It had never left, whatever has interrupted it.
      return request.open === 'query' ? send(request, 'order', sidecar) : { ...ended, state: 'failed' };
    case 'rate_limited_not_accepted':
      if (request.rate_limits >= MOST_REPEATS) return { ...ended, state: 'failed' };
      return {
        ...ended,
        state: 'generating',
        rate_limits: request.rate_limits + 1,
        resend_at: Date.now() + REPEAT_MS,
      };
    case 'failed':
      return { ...ended, state: 'failed' };
    default:
      if (request.open === 'order') return send(request, 'query', sidecar);
      return { ...ended, state: 'unknown', not_found: !request.answered };
  }
}

/** What is due without an answer: a repeat after a busy service, and a question after a long silence. */
export function afterSilence(request: StoredRequest, sidecar: Sidecar, isPaused: boolean): StoredRequest {
  const { open, heard_at, resend_at } = request;
  if (resend_at && resend_at <= Date.now() && !isPaused) return send(request, 'order', sidecar);
  if (!open || Date.now() - heard_at < SILENCE_LIMIT_MS) return request;
  return open === 'order' ? send(request, 'query', sidecar) : { ...request, open: null };
}

/** After a restart, nobody waits for the answers any more. */
export function afterRestart(request: StoredRequest, sidecar: Sidecar): StoredRequest {
  return request.open ? send(request, 'query', sidecar) : request;
}

/** Changes the request wherever it belongs now: to a slot, or to a new image that waits for the seller. */
function changeRequest(
  requestId: string,
  token: string,
  sidecar: Sidecar,
  change: (request: StoredRequest, link: StoredLink, slot: StoredSlot) => StoredRequest,
): void {
  const link = linkOf(requestId, token, sidecar);
  if (!link) return;
  const { images } = link;
  const changed = <Holder extends { slot_id: string; request: StoredRequest }>(holder: Holder): Holder => {
    const slot = images.slots.find(({ slot_id }) => slot_id === holder.slot_id);
    const isIts = slot && holder.request.request_id === requestId;
    return isIts ? { ...holder, request: change(holder.request, link, slot) } : holder;
  };
  saveLink(sidecar.records, {
    ...link,
    images: { ...images, slots: images.slots.map(changed), changes: images.changes.map(changed) },
  });
}

/** Every image that was paid becomes a version of its slot, also when nobody waits for it any more. */
function addImage(
  requestId: string,
  token: string,
  { path, sha256 }: Extract<RoundImageResult, { state: 'completed' }>['asset'],
  sidecar: Sidecar,
): void {
  const { root, records } = sidecar;
  const link = linkOf(requestId, token, sidecar);
  const slot_id = readOrder(records, requestId)?.order.slot_id;
  const slot = link?.images.slots.find(slot => slot.slot_id === slot_id);
  // The same image comes twice when an answer and a question have crossed.
  if (!link || !slot || slot.versions.some(({ version_id }) => version_id === requestId)) return;
  const image = { version_id: requestId, source: 'model', sha256, path: pathBelow(root, path) } as const;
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
  const completed = <Holder extends { request: StoredRequest }>(holder: Holder): Holder =>
    holder.request.request_id === version_id
      ? { ...holder, request: { ...holder.request, state: 'completed', open: null, error: '' } }
      : holder;
  const isAwaited = images.changes.some(({ request }) => request.request_id === version_id);
  const changed: StoredSlot = completed({
    ...slot,
    versions: [...slot.versions, image],
    current_version_id: slot.current_version_id || version_id,
    notice: isFirst || isAwaited || image.source === 'seller' ? slot.notice : LATE,
  });
  const changes = images.changes.map(change =>
    change.request.request_id === version_id ? completed({ ...change, version_id }) : change,
  );
  const slots = images.slots.map(other => (other.slot_id === slot.slot_id ? changed : other));
  return { ...link, images: { ...images, slots, changes } };
}

export function pathBelow(root: string, path: string): string {
  return relative(root, path).split(sep).join('/');
}

/** Undefined when the answer isn't one to a request of ours. */
function linkOf(requestId: string, token: string, { records }: Sidecar): StoredLink | undefined {
  const sent = readOrder(records, requiredText({ requestId }, 'requestId'));
  return sent?.token === token ? readLink(records, sent.order.plan_id, sent.order.link_id) : undefined;
}
