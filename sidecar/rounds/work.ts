import { slotState } from '../../contract/rounds/slots.ts';
import type { RoundComponent } from '../../contract/rounds/state.ts';
import { messageOf } from '../../platform/failure.ts';
import { changeInBackground } from '../database.ts';
import { modelAnswer } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { afterRestart, afterSilence, order } from './image-requests.ts';
import { steerImages } from './images.ts';
import { dimensionsOf } from './new-round.ts';
import {
  findRound,
  linksOf,
  readLink,
  readRounds,
  readTexts,
  type StoredLink,
  type StoredRequest,
  type StoredRound,
  saveLink,
  saveRound,
} from './records.ts';
import { askForWords, sendWords } from './sku-texts.ts';
import { beginTitle, withTitle, writeTitle } from './titles.ts';

/** The image service makes so many at once. */
const MOST_AT_ONCE = 3;
const CHECK_INTERVAL_MS = 1000;
/** The host needs a moment for texts. After this, it may have lost the request. */
const TEXTS_LIMIT_MS = 2 * 60_000;

/** The link whose title is being written. A model takes one request at a time. */
let writing: { plan_id: string; link_id: string } | null = null;

/** Begins what was asked for and still waits. What has begun isn't begun again. */
export function begin(link: StoredLink, components: readonly RoundComponent[]): StoredLink {
  return { ...link, begun: [...new Set([...link.begun, ...components])] };
}

/** Begins a component once more: all of it that isn't there. */
export function retry(link: StoredLink, component: RoundComponent, { records }: Sidecar): StoredLink {
  if (component === 'title') return beginTitle(link);
  if (component === 'images') return steerImages(link, { operation: 'generate' });
  if (link.sku.asked) return link;
  const failed = link.sku.failures.map(({ dimension }) => dimension);
  const left = failed.length > 0 ? failed : dimensionsOf(readTexts(records, link).form);
  const sku = { ...link.sku, left, failures: [], status: { status: 'waiting', error: '' } as const };
  return begin({ ...link, sku }, [component]);
}

/** Goes on with the rounds of the last start, and from now on with all that is due. */
export function prepareRounds(sidecar: Sidecar): void {
  const { records } = sidecar;
  for (const round of workingRounds(sidecar)) {
    changeInBackground(records, () => {
      for (const link of linksOf(records, round)) {
        const title = link.title.status.status === 'generating';
        const sku = sendWords(link, sidecar);
        const asked = withRequests(sku, request => afterRestart(request, sidecar));
        saveLink(
          records,
          title ? { ...asked, title: { ...link.title, status: { status: 'waiting', error: '' } } } : asked,
        );
      }
    });
  }
  setInterval(() => goOn(sidecar), CHECK_INTERVAL_MS).unref();
}

/** Begins all that can begin now. Called after each change, and every second. */
export function goOn(sidecar: Sidecar): void {
  const { records } = sidecar;
  for (const round of workingRounds(sidecar)) changeInBackground(records, () => advance(round, sidecar));
}

function workingRounds({ records }: Sidecar): StoredRound[] {
  return readRounds(records).filter(({ working }) => working);
}

function advance(round: StoredRound, sidecar: Sidecar): void {
  const { records } = sidecar;
  let isWorking = false;
  for (const link of linksOf(records, round)) {
    const next = advanceLink(link, sidecar);
    if (next !== link) saveLink(records, next);
    isWorking ||= hasWork(next);
  }
  const now = findRound(records, round);
  if (!isWorking) saveRound(records, { ...now, working: false });
}

function hasWork({ title, images, sku, begun }: StoredLink): boolean {
  const isOpen = ({ request }: { request: StoredRequest }) =>
    request.open !== null || request.resend_at !== null;
  return (
    images.slots.some(isOpen) ||
    images.changes.some(isOpen) ||
    (begun.includes('title') && ['waiting', 'generating'].includes(title.status.status)) ||
    (begun.includes('sku') && ['waiting', 'generating'].includes(sku.status.status)) ||
    (begun.includes('images') && images.slots.some(slot => slotState(slot) === 'waiting'))
  );
}

/** Returns the same object when nothing has changed. */
function advanceLink(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { active, begun, images } = link;
  let next = withRequests(link, request => afterSilence(request, sidecar, images.paused || !active));
  if (!active) return next;
  if (begun.includes('title') && link.title.status.status === 'waiting' && !writing) {
    next = { ...next, title: { ...next.title, status: { status: 'generating', error: '' } } };
    void write(next, sidecar);
  }
  // The others follow the title.
  if (['waiting', 'generating'].includes(next.title.status.status) && begun.includes('title')) return next;
  if (begun.includes('sku')) next = advanceTexts(next, sidecar);
  return begun.includes('images') && !images.paused ? orderImages(next, sidecar) : next;
}

function advanceTexts(link: StoredLink, sidecar: Sidecar): StoredLink {
  const { status, asked } = link.sku;
  if (asked) return Date.now() - asked.heard_at > TEXTS_LIMIT_MS ? sendWords(link, sidecar) : link;
  return status.status === 'waiting' || status.status === 'generating' ? askForWords(link, sidecar) : link;
}

function orderImages(link: StoredLink, sidecar: Sidecar): StoredLink {
  let free = MOST_AT_ONCE - openOrders(sidecar);
  const { images } = link;
  const slots = images.slots.map(slot => {
    if (free <= 0 || slotState(slot) !== 'waiting') return slot;
    free -= 1;
    return { ...slot, request: order(link, slot, sidecar) };
  });
  return slots.some((slot, index) => slot !== images.slots[index])
    ? { ...link, images: { ...images, slots } }
    : link;
}

/** In all rounds together. */
function openOrders(sidecar: Sidecar): number {
  const links = workingRounds(sidecar).flatMap(round => linksOf(sidecar.records, round));
  const requests = links.flatMap(({ images }) => [...images.slots, ...images.changes]);
  return requests.filter(({ request }) => request.open !== null).length;
}

/** The title takes as long as a model. Nothing else waits for it. */
async function write(link: StoredLink, sidecar: Sidecar): Promise<void> {
  const { records } = sidecar;
  const { plan_id, link_id } = link;
  writing = { plan_id, link_id };
  await modelAnswer(null, sidecar);
  writing = null;
  changeInBackground(records, () => {
    const now = readLink(records, plan_id, link_id);
    if (!now) return;
    saveLink(records, { ...now, title: titleFor(now, sidecar) });
  });
  goOn(sidecar);
}

function titleFor(link: StoredLink, sidecar: Sidecar): StoredLink['title'] {
  try {
    const version_id = sidecar.records.nextId('title-');
    return withTitle(link.title, { version_id, ...writeTitle(link, sidecar) });
  } catch (error) {
    return { ...link.title, status: { status: 'failed', error: messageOf(error) } };
  }
}

/** Changes all requests for images of a link. Returns the same object when none has changed. */
function withRequests(link: StoredLink, change: (request: StoredRequest) => StoredRequest): StoredLink {
  const { images } = link;
  let isChanged = false;
  const changed = <Holder extends { request: StoredRequest }>(holder: Holder): Holder => {
    const request = change(holder.request);
    isChanged ||= request !== holder.request;
    return request === holder.request ? holder : { ...holder, request };
  };
  const slots = images.slots.map(changed);
  const changes = images.changes.map(changed);
  return isChanged ? { ...link, images: { ...images, slots, changes } } : link;
}
