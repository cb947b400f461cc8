import type { RoundComponent } from '../../contract/rounds/state.ts';
import { slotState } from '../../contract/rounds/state.ts';
import { messageOf } from '../../platform/failure.ts';
import { changeInBackground, type Records } from '../database.ts';
import { modelAnswer } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { steerImages } from './change-images.ts';
import { hasPassed, isWithHost } from './image-retries.ts';
import { newRequest, send, withRequests } from './images-from-host.ts';
import { flowOf, isOpen, isTitleOpen } from './link-summary.ts';
import {
  findRound,
  linksOf,
  readLink,
  readRounds,
  type StoredLink,
  type StoredRequest,
  type StoredRound,
  saveLink,
  saveRound,
} from './records.ts';
import { advanceTexts, retryTexts, sendWords } from './sku-words.ts';
import { beginTitle, withTitle } from './title-versions.ts';
import { writeTitle } from './unlike-titles.ts';

/** How many images the service makes at once, for all rounds together. */
const MOST_AT_ONCE = 3;
const CHECK_INTERVAL_MS = 1000;

/** Whether a title is being written. A model takes one request at a time. */
let isWriting = false;

/** Begins a component once more: all of it that isn't there. */
export function retry(link: StoredLink, component: RoundComponent, records: Records): StoredLink {
  if (component === 'title') return beginTitle(link);
  return component === 'images' ? steerImages(link, { operation: 'generate' }) : retryTexts(link, records);
}

/** Goes on with the rounds of the last start, and from now on with all that is due. */
export function prepareRounds(sidecar: Sidecar): void {
  const { records } = sidecar;
  for (const round of workingRounds(sidecar)) {
    changeInBackground(records, () => {
      for (const link of linksOf(records, round)) {
        // Their answers may have been lost with the last process.
        const next = withRequests(sendWords(link, sidecar), request =>
          isWithHost(request) ? send(request, 'query', sidecar) : request,
        );
        if (next !== link) saveLink(records, next);
      }
    });
  }
  setInterval(() => goOn(sidecar), CHECK_INTERVAL_MS).unref();
}

/** Begins all that can begin now. Called after each change, and every second. */
export function goOn(sidecar: Sidecar): void {
  const { records } = sidecar;
  const rounds = workingRounds(sidecar).map(round => ({ round, links: linksOf(records, round) }));
  const taken = rounds.flatMap(({ links }) =>
    links.flatMap(link => requestsOf(link).filter(request => hasPlace(request, link))),
  );
  const room = { free: MOST_AT_ONCE - taken.length };
  for (const { round, links } of rounds)
    changeInBackground(records, () => {
      const advanced = links.map(link => {
        const next = advance(link, room, sidecar);
        if (next !== link) saveLink(records, next);
        return next;
      });
      if (!advanced.some(hasWork)) saveRound(records, { ...findRound(records, round), working: false });
    });
}

function workingRounds({ records }: Sidecar): StoredRound[] {
  return readRounds(records).filter(({ working }) => working);
}

/** Whether something happens by itself before anybody changes the link. */
function hasWork(link: StoredLink): boolean {
  const { active, begun, images, sku } = link;
  if (sku.asked || requestsOf(link).some(request => goesOn(request, link))) return true;
  if (!active) return false;
  return (
    isTitleOpen(link) ||
    (begun.includes('sku') && isOpen(sku.status)) ||
    (begun.includes('images') && !images.paused && images.slots.some(isMissing))
  );
}

/** Returns the same object when nothing has changed. */
function advance(link: StoredLink, room: { free: number }, sidecar: Sidecar): StoredLink {
  const ordered = withRequests(link, request => {
    const { next, wait_ms, heard_at } = request;
    if (!next || !goesOn(request, link) || !hasPassed(wait_ms, heard_at)) return request;
    if (!hasPlace(request, link)) {
      if (room.free <= 0) return request;
      room.free -= 1;
    }
    return send(request, next, sidecar);
  });
  if (!link.active) return ordered;
  // The others follow the title.
  if (isTitleOpen(ordered)) return isWriting ? ordered : beginWriting(ordered, sidecar);
  return orderImages(advanceTexts(ordered, sidecar), room, sidecar);
}

function orderImages(link: StoredLink, room: { free: number }, sidecar: Sidecar): StoredLink {
  const { images, begun } = link;
  if (!begun.includes('images') || images.paused || room.free <= 0 || !images.slots.some(isMissing))
    return link;
  const slots = images.slots.map(slot => {
    if (room.free <= 0 || !isMissing(slot)) return slot;
    room.free -= 1;
    return { ...slot, request: send(newRequest(link, slot, sidecar), 'order', sidecar) };
  });
  return { ...link, images: { ...images, slots } };
}

function isMissing(slot: StoredLink['images']['slots'][number]): boolean {
  return slotState(slot) === 'waiting';
}

function beginWriting(link: StoredLink, sidecar: Sidecar): StoredLink {
  isWriting = true;
  void write(link, sidecar);
  return { ...link, title: { ...link.title, status: { status: 'generating', error: '' } } };
}

/** The title takes as long as a model. Nothing else waits for it. */
async function write({ plan_id, link_id }: StoredLink, sidecar: Sidecar): Promise<void> {
  const { records } = sidecar;
  await modelAnswer(null, sidecar);
  isWriting = false;
  changeInBackground(records, () => {
    const link = readLink(records, plan_id, link_id);
    if (link) saveLink(records, { ...link, title: titleFor(link, sidecar) });
  });
  const link = readLink(records, plan_id, link_id);
  // When it couldn't be stored, it is written again, but not at once: a full disk stays full for a while.
  if (link && !isTitleOpen(link)) goOn(sidecar);
}

function titleFor(link: StoredLink, sidecar: Sidecar): StoredLink['title'] {
  const { title } = link;
  // A title that the seller has adopted meanwhile stays.
  const isAwaited = isTitleOpen(link);
  try {
    const version = { version_id: sidecar.records.nextId('title-'), ...writeTitle(link, sidecar) };
    return isAwaited ? withTitle(title, version) : { ...title, versions: [...title.versions, version] };
  } catch (error) {
    return isAwaited ? { ...title, status: { status: 'failed', error: messageOf(error) } } : title;
  }
}

/** Whether anything follows by itself. While a link pauses, nothing is ordered again. */
function goesOn({ next, tries }: StoredRequest, link: StoredLink): boolean {
  if (next !== 'order') return next !== null;
  return link.active && !(tries > 0 && flowOf(link) === 'paused');
}

/** What was refused for a while keeps its place: else all others would be refused meanwhile, too. */
function hasPlace(request: StoredRequest, link: StoredLink): boolean {
  return isWithHost(request) || (request.next === 'order' && request.tries > 0 && goesOn(request, link));
}

function requestsOf({ images }: StoredLink): StoredRequest[] {
  return [...images.slots, ...images.changes, ...images.superseded].map(({ request }) => request);
}
