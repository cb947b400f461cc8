import { randomUUID } from 'node:crypto';
import { relative, sep } from 'node:path';
import { requiredText } from '../../contract/payload.ts';
import type { RoundContent } from '../../contract/rounds/actions.ts';
import type { RoundImageRequest, RoundImageResult } from '../../contract/rounds/images.ts';
import type { ImageVersion } from '../../contract/rounds/state.ts';
import type { Sidecar } from '../sidecar.ts';
import { afterFailure, isAwaited, isWithHost, queued, sent, stopped } from './image-retries.ts';
import { imageOrder, photoPaths } from './image-subjects.ts';
import {
  findRound,
  findSlot,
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

const LATE = 'AI图后来也做好了，在“高级”的“图片工具”里可以换回';

/** Asks for the image of a slot, which has none or gets another one. The request leaves when its turn comes. */
export function newRequest(link: StoredLink, slot: StoredSlot, { records, root }: Sidecar): StoredRequest {
  const order = imageOrder(findRound(records, link), link, slot, root);
  keepOrder(records, { tokens: [], order });
  return queued({ ...NOTHING_ASKED, request_id: order.request_id });
}

/** Sends a request to the host, or asks what has become of it. */
export function send(
  request: StoredRequest,
  line: 'order' | 'query',
  { records, emit, root }: Sidecar,
): StoredRequest {
  const { request_id } = request;
  const { order, tokens } = readOrder(records, request_id) as SentOrder;
  const token = randomUUID();
  keepOrder(records, { order, tokens: [...tokens, token] });
  // Only when it is safely stored: otherwise it would leave twice, or nobody would take the paid image.
  setImmediate(() => {
    if (readOrder(records, request_id)?.tokens.at(-1) !== token) return;
    // The project folder may have been moved since the request was made.
    const reference_paths = photoPaths(findRound(records, order).source, root);
    const payload = { ...order, reference_paths, ...(line === 'query' && { query_only: true as const }) };
    emit({ type: 'multi_link.image_request', token, payload });
  });
  return sent(request, line);
}

export function takeProgress(content: RoundContent<'v2_provider_progress'>, sidecar: Sidecar): null {
  const known = findSent(content, sidecar);
  if (known)
    changeRequest(known.order, sidecar, request =>
      isWithHost(request) ? { ...request, heard_at: Date.now() } : request,
    );
  return null;
}

export function takeResult(content: RoundContent<'v2_image_result'>, sidecar: Sidecar): void {
  const { token, result } = content;
  const known = findSent(content, sidecar);
  if (known && result.state === 'completed') addImage(known.order, result.asset, sidecar);
  // An earlier line may have failed before anything left, while the newest one makes it leave.
  if (result.state === 'completed' || token !== known?.tokens.at(-1)) return;
  changeRequest(known.order, sidecar, (request, link, slot) =>
    // The same answer can come twice.
    isWithHost(request) ? afterFailure(request, result, () => newRequest(link, slot, sidecar)) : request,
  );
}

/** Changes the request wherever it belongs now: to a slot, or to a new image that waits for the seller. */
function changeRequest(
  { request_id, plan_id, link_id }: RoundImageRequest,
  { records }: Sidecar,
  change: (request: StoredRequest, link: StoredLink, slot: StoredSlot) => StoredRequest,
): void {
  const link = readLink(records, plan_id, link_id);
  if (!link) return;
  const changed = withRequests(link, (request, holder) =>
    request.request_id === request_id ? change(request, link, findSlot(link, holder)) : request,
  );
  if (changed !== link) saveLink(records, changed);
}

/** Changes all requests for images of a link. Returns the same object when none has changed. */
export function withRequests(
  link: StoredLink,
  change: (request: StoredRequest, holder: { slot_id: string }) => StoredRequest,
): StoredLink {
  const { images } = link;
  let isChanged = false;
  const changed = <Holder extends { slot_id: string; request: StoredRequest }>(holder: Holder): Holder => {
    const request = change(holder.request, holder);
    if (request === holder.request) return holder;
    isChanged = true;
    return { ...holder, request };
  };
  const slots = images.slots.map(changed);
  // Where there is an image, one that was never ordered leaves nothing to decide.
  const changes = images.changes.map(changed).filter(({ request }) => request.state !== 'stopped');
  const superseded = images.superseded.map(changed).filter(({ request }) => isAwaited(request));
  return isChanged ? { ...link, images: { ...images, slots, changes, superseded } } : link;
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
  const isExpected = images.changes.some(({ request }) => request.request_id === version_id);
  const filled: StoredSlot = {
    ...slot,
    versions: [...slot.versions, image],
    current_version_id: slot.current_version_id || version_id,
    notice: isFirst || isExpected || image.source === 'seller' ? slot.notice : LATE,
    request: isFirst ? stopped(slot.request) : slot.request,
    // The seller has paid for another one, and isn't warned of the lost one any more.
    ...(isExpected && slot.request.state === 'not_found' && { request: HAS_IMAGE }),
  };
  const slots = images.slots.map(other => (other.slot_id === slot.slot_id ? filled : other));
  const changes = images.changes.map(change =>
    change.request.request_id === version_id ? { ...change, version_id } : change,
  );
  return withRequests({ ...link, images: { ...images, slots, changes } }, request =>
    request.request_id === version_id ? { ...request, state: 'completed', next: null, error: '' } : request,
  );
}

export function pathBelow(root: string, path: string): string {
  return relative(root, path).split(sep).join('/');
}

/** Undefined when the answer isn't one to a line of ours. */
function findSent(content: { token: string }, { records }: Sidecar): SentOrder | undefined {
  const sent = readOrder(records, requiredText(content, 'request_id'));
  return sent?.tokens.includes(content.token) ? sent : undefined;
}
