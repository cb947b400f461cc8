import { asList } from '../../contract/payload.ts';
import type { ImageFlow, ImageWork, OfSlot } from '../../contract/rounds/actions.ts';
import { slotState } from '../../contract/rounds/state.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { isAwaited, isInDoubt, stopped } from './image-retries.ts';
import { newRequest, pathBelow, send, withRequests, withVersion } from './images-from-host.ts';
import { begin, findSlot, HAS_IMAGE, NOTHING_ASKED, type StoredLink, type StoredSlot } from './records.ts';

type Images = StoredLink['images'];
type Change = Images['changes'][number];

/** What the seller does with one of the main images of a link. */
export function workOnImage(link: StoredLink, content: ImageWork, sidecar: Sidecar): StoredLink {
  const { images } = link;
  const changed = (part: Partial<Images>): StoredLink => ({ ...link, images: { ...images, ...part } });
  if (content.operation === 'reorder') return changed({ order: inOrder(content.slot_order, images) });
  const slot = findSlot(link, content);
  switch (content.operation) {
    case 'redraw':
      return redraw(link, slot, content.again === true, sidecar);
    case 'query_origin':
      return changed(withSlot(images, { ...slot, request: ask(slot, sidecar) }));
    case 'query_redraw': {
      const change = findChange(images, slot);
      const asked = { ...change, request: ask(change, sidecar) };
      return changed({ changes: images.changes.map(other => (other === change ? asked : other)) });
    }
    case 'switch':
      if (!slot.versions.some(({ version_id }) => version_id === content.version_id))
        throw refuse('这张图片已不在历史版本里', 'not_found');
      return changed(withVersionInUse(images, slot, content.version_id));
    case 'restore_ai': {
      const made = slot.versions.findLast(({ source }) => source === 'model');
      if (!made) throw refuse('这里还没有AI图', 'not_found');
      return changed(withVersionInUse(images, slot, made.version_id));
    }
    case 'set_first':
      return changed({ order: inOrder([slot.slot_id], images) });
    default:
      throw refuse('不支持的图片操作', 'invalid_payload');
  }
}

/** Begins the missing images of a link, lets them wait, or gives them up as far as they haven't begun. */
export function steerImages(link: StoredLink, { operation }: ImageFlow): StoredLink {
  const { images } = link;
  switch (operation) {
    case 'generate': {
      const slots = images.slots.map(slot => {
        if (slot.current_version_id) return slot;
        const isOver = slot.request.state === 'stopped' || slot.request.state === 'failed';
        return { ...slot, request: isOver ? NOTHING_ASKED : { ...slot.request, given_up: false } };
      });
      return { ...begin(link, ['images']), images: { ...images, slots, paused: false } };
    }
    case 'stop':
      return withRequests({ ...link, images: { ...images, paused: false } }, stopped);
    default:
      return { ...link, images: { ...images, paused: operation === 'pause' } };
  }
}

/** Makes the image of a slot once more, or for the first time. */
function redraw(link: StoredLink, slot: StoredSlot, again: boolean, sidecar: Sidecar): StoredLink {
  const { images, begun, active } = link;
  if (!active) throw refuse('这个链接已停用，请先恢复', 'inactive');
  const change = images.changes.find(({ slot_id }) => slot_id === slot.slot_id);
  const isFirst = !slot.current_version_id;
  const { state } = (change ?? slot).request;
  const comesAnyway = isFirst && state === 'waiting' && begun.includes('images') && !images.paused;
  if (state === 'generating' || comesAnyway) throw refuse('这张图片正在制作，请等它完成', 'busy');
  if (state === 'unknown' || state === 'querying')
    throw refuse('上一张图片的结果未知，请先查询', 'unknown_outcome');
  if (state === 'not_found' && !again)
    throw refuse('上一张图片可能已经收费，再画一张会再收一次', 'unknown_outcome');
  const next = newRequest(link, slot, sidecar);
  const changed = isFirst
    ? withSlot(images, { ...slot, request: next, notice: '' })
    : withChange(images, { slot_id: slot.slot_id, version_id: '', request: next });
  return { ...link, images: { ...images, ...changed } };
}

/** Asks the host once more for an image whose outcome nobody knows. */
function ask({ request }: StoredSlot | Change, sidecar: Sidecar) {
  if (request.state === 'querying') return request;
  if (!isInDoubt(request)) throw refuse('这张图片的结果是清楚的，不用查询', 'invalid_payload');
  return send(request, 'query', sidecar);
}

/** An image of the seller's own. Where there is none yet, it is used at once. */
export function replaceByHand(
  link: StoredLink,
  content: OfSlot & { asset: { path: string; sha256: string } },
  { root, records }: Sidecar,
): StoredLink {
  const slot = findSlot(link, content);
  const { path, sha256 } = content.asset;
  const version_id = records.nextId('own-');
  const image = { version_id, source: 'seller', sha256, path: pathBelow(root, path) } as const;
  const changed = withVersion(link, slot, image);
  if (!slot.current_version_id) return changed;
  const change = { slot_id: slot.slot_id, version_id, request: HAS_IMAGE };
  return { ...changed, images: { ...changed.images, ...withChange(changed.images, change) } };
}

/** Takes a new image into the link, or drops it. It stays among the slot's versions. */
export function decideOnImage(
  link: StoredLink,
  content: { operation: 'save_and_adopt' | 'discard'; slot_id: string },
): StoredLink {
  const { images } = link;
  const slot = findSlot(link, content);
  const change = findChange(images, slot);
  switch (content.operation) {
    case 'save_and_adopt':
      if (!change.version_id) throw refuse('新图片还没有做好', 'not_found');
      return { ...link, images: { ...images, ...withVersionInUse(images, slot, change.version_id) } };
    case 'discard': {
      const { state } = change.request;
      if (state === 'generating') throw refuse('新图片正在制作，请等它完成', 'busy');
      if (state === 'unknown' || state === 'querying')
        throw refuse('新图片的结果未知，请先查询', 'unknown_outcome');
      return { ...link, images: { ...images, changes: images.changes.filter(other => other !== change) } };
    }
    default:
      throw refuse('不支持的图片操作', 'invalid_payload');
  }
}

function findChange({ changes }: Images, { slot_id }: StoredSlot): Change {
  const change = changes.find(change => change.slot_id === slot_id);
  if (!change) throw refuse('这张图片没有待采用的修改', 'not_found');
  return change;
}

function withSlot({ slots }: Images, slot: StoredSlot): Pick<Images, 'slots'> {
  return { slots: slots.map(other => (other.slot_id === slot.slot_id ? slot : other)) };
}

/** Uses a version of an image. If it was new, it doesn't wait for the seller any more. */
function withVersionInUse(
  images: Images,
  slot: StoredSlot,
  current_version_id: string,
): Pick<Images, 'slots' | 'changes'> {
  const changes = images.changes.filter(({ version_id }) => version_id !== current_version_id);
  return { ...withSlot(images, { ...slot, current_version_id, notice: '', accepted: false }), changes };
}

/** A slot has one new image at a time. An earlier one that is paid, or may be, is fetched all the same. */
function withChange(images: Images, change: Change): Pick<Images, 'changes' | 'superseded'> {
  const { slot_id } = change;
  const earlier = images.changes.find(other => other.slot_id === slot_id);
  return {
    changes: [...images.changes.filter(other => other !== earlier), change],
    superseded:
      earlier && isAwaited(earlier.request)
        ? [...images.superseded, { slot_id, request: stopped(earlier.request) }]
        : images.superseded,
  };
}

/** Slots that weren't named stay behind the others. */
function inOrder(sent: unknown, { slots, order }: Images): string[] {
  const known = new Set(slots.map(({ slot_id }) => slot_id));
  const named = asList(sent).filter((id): id is string => typeof id === 'string' && known.has(id));
  return [...new Set([...named, ...order])];
}

/** A person has seen which images of the link resemble others. */
export function acceptImages(link: StoredLink): StoredLink {
  const slots = link.images.slots.map(slot => ({ ...slot, accepted: slotState(slot) === 'completed' }));
  return { ...link, images: { ...link.images, slots } };
}
