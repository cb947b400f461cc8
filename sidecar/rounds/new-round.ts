/*
 * Makes rounds with their links: from a product's listing, as a copy of an earlier round, or for
 * another prepared product that takes over images. A round is saved before its links, and a link
 * is kept as two records, its state and its texts. Creating and copying pass through once, which
 * binds the caller's request key to a digest of what was asked. Cloning takes no key, so each call
 * that succeeds makes another round. The reply is built from the round as read back from the
 * records.
 */
import { MOST_ROUND_LINKS } from '../../contract/limits.ts';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import { count, requiredText } from '../../contract/payload.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import type { ForStores, NewRound, RoundContent, Trusted } from '../../contract/rounds/actions.ts';
import type { LinkPreparation } from '../../contract/rounds/sku-texts.ts';
import { values } from '../../contract/skus/sop-sku-limits.ts';
import { writtenDigest } from '../../platform/digest.ts';
import { timestamp } from '../clock.ts';
import type { Kind, Records } from '../database.ts';
import { refuse, requestConflict } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { emptySlots, writtenOn } from './image-subjects.ts';
import {
  factsOfCapture,
  readCapture,
  requireBound,
  requireListed,
  saveCapture,
  withCapture,
} from './prepared-product.ts';
import {
  type FrozenSource,
  findRound,
  HAS_IMAGE,
  linksOf,
  NOTHING_ASKED,
  readOrder,
  readTexts,
  type StoredLink,
  type StoredRound,
  type StoredSlot,
  saveLink,
  saveRound,
  saveTexts,
} from './records.ts';
import { storesOf } from './round-stores.ts';
import { stateOf } from './shown-round.ts';
import { dimensionsOf } from './sku-words.ts';
import { factsOf, freeze, productDraft } from './source-listing.ts';

/** What a round was asked for with a key. The same request again gets the same round. */
const KEYS: Kind<{ plan_id: string; content: string }> = { name: 'round_keys' };

/**
 * Shared by the title and the SKU texts of a new link. A copy keeps it wherever the earlier link
 * had nothing finished.
 */
const NOT_BEGUN = { status: 'waiting', error: '' } as const;
const DONE = { status: 'completed', error: '' } as const;

/**
 * The capture is not part of the digest. A repeated request with the same key therefore gets its
 * round back before the capture is compared with the listing, even if the product has been
 * authorised since.
 */
export function createRound(
  request: RoundContent<'v2_create'> & Partial<Trusted>,
  sidecar: Sidecar,
): NewRound {
  const { parent_record_id, job_id } = request;
  const store_record_ids = storesOf(request);
  const link_count = count(request, 'link_count', 1);
  // Both ends are allowed. The check comes before the key is looked up, so a refused count leaves
  // the key free.
  if (link_count < 1 || link_count > MOST_ROUND_LINKS)
    throw refuse(`一次可以生成 1 到 ${MOST_ROUND_LINKS} 个链接`, 'invalid_payload');
  return once(request, { parent_record_id, store_record_ids, link_count, job_id }, sidecar, () =>
    makeRound(request, link_count, sidecar),
  );
}

/** The round of a product as it is now. With what was confirmed about it, it rests on that. */
function makeRound(request: ForStores & Partial<Trusted>, link_count: number, sidecar: Sidecar): StoredRound {
  const { records } = sidecar;
  const { draft, source } = freeze(request, sidecar);
  const { parent_record_id, store_record_ids, _trusted_electron_capture: capture } = request;
  if (capture) {
    // Both checks run before addRound, so a capture of another product, or a product in the wrong
    // state, leaves no round behind.
    requireListed(capture, draft);
    requireBound(draft);
  }
  const known = capture ? withCapture(source, capture) : source;
  const round = addRound(sidecar, { parent_record_id, store_record_ids, source: known }, link_count);
  if (capture) saveCapture(records, round, capture);
  // Facts come from the capture or from the listing, never from both. Mixing them would let an
  // unconfirmed attribute into the titles.
  const facts = capture ? factsOfCapture(capture) : factsOf(draft.form.attributes);
  for (const [index, link_id] of round.link_ids.entries()) {
    const link = emptyLink(round, link_id, index + 1, draft.form);
    saveLink(records, link);
    const preparation = firstPreparation(draft, facts, sidecar);
    saveTexts(records, link, { form: draft.form, preparation, revision: 1, adopted: null });
  }
  return round;
}

/** A round of another prepared product, with the images of this one that are true of it, too. */
export function cloneRound(request: RoundContent<'v2_clone_frozen'>, sidecar: Sidecar): NewRound {
  const { records } = sidecar;
  const original = findRound(records, { plan_id: requiredText(request, 'source_plan_id') });
  const { target_parent_record_id: parent_record_id, _trusted_electron_capture } = request;
  if (!_trusted_electron_capture) throw refuse('没有读到新商品的资料，请再试一次', 'invalid_payload');
  const links = linksOf(records, original);
  // Only the stores and the number of links come from the original. Listing, facts and texts are
  // those of the target product.
  const product = {
    parent_record_id,
    _trusted_electron_capture,
    store_record_ids: original.store_record_ids,
  };
  const round = makeRound(product, links.length, sidecar);
  // Only products with the same photos look alike.
  const photos = productDraft(records, round).assets.map(({ sha256 }) => sha256);
  // Each reference photo of the original must be among the new product's photos, which may include
  // more. With references A and B, a product with A, B and C takes the images over, and one with A
  // alone keeps its empty slots.
  if (original.source.references.every(({ sha256 }) => photos.includes(sha256)))
    for (const [index, link] of linksOf(records, round).entries()) {
      // Links are paired by position. The cast holds because makeRound was given the length of
      // this same list.
      const { active, images } = links[index] as StoredLink;
      const slots = images.slots.map(slot => withTrueVersions(slot, round.source, records));
      saveLink(records, { ...link, active, images: { ...link.images, slots, order: images.order } });
    }
  return { plan_id: round.plan_id, state: stateOf(findRound(records, round), records) };
}

/** An image may say in writing what isn't true of the other product. */
function withTrueVersions(slot: StoredSlot, { selling_points }: FrozenSource, records: Records): StoredSlot {
  // The words must equal a selling point exactly. An image that says 加厚杯壁 stays only if the new
  // source lists that very text, while one without words stays in any case.
  const versions = slot.versions.filter(({ version_id }) => {
    const written = writtenOn(readOrder(records, version_id)?.order.prompt ?? '');
    return written === undefined || selling_points.includes(written);
  });
  // When the current version is dropped, no other takes its place: the id becomes empty, and
  // copiedSlot then marks the slot as not asked for.
  const isThere = versions.some(({ version_id }) => version_id === slot.current_version_id);
  return copiedSlot({ ...slot, versions, current_version_id: isThere ? slot.current_version_id : '' });
}

/** A new round with the titles, images and SKU texts of an earlier one. */
export function copyRound(request: object, sidecar: Sidecar): NewRound {
  const { records } = sidecar;
  const original = findRound(records, { plan_id: requiredText(request, 'source_plan_id') });
  return once(request, { source_plan_id: original.plan_id }, sidecar, () => {
    const links = linksOf(records, original);
    // addRound picks product, stores, source and the copied flag from this, so id, time and
    // revision are new. The source is the original's, not the listing as it is today.
    const round = addRound(sidecar, { ...original, copied: true }, links.length);
    // Captures are stored by plan_id. With one of its own, the copy is unaffected when the
    // original is later bound to newer facts.
    const capture = readCapture(records, original);
    if (capture) saveCapture(records, round, capture);
    for (const [index, link_id] of round.link_ids.entries()) {
      const link = links[index] as StoredLink;
      const { adopted, ...texts } = readTexts(records, link);
      const copy = withContent(emptyLink(round, link_id, index + 1, texts.form), link);
      saveLink(records, copy);
      // Adopted texts are spread last and so replace the earlier ones. They become the copy's own
      // texts, with nothing left as adopted.
      saveTexts(records, copy, { ...texts, ...adopted, adopted: null });
    }
    return round;
  });
}

/**
 * Creating and copying share these keys. A key used for one is refused for the other, because the
 * digested contents differ.
 */
function once(
  request: object,
  content: object,
  sidecar: Sidecar,
  create: () => Pick<StoredRound, 'plan_id'>,
): NewRound {
  const { records } = sidecar;
  const key = requiredText(request, 'request_key');
  const digest = writtenDigest(content);
  const known = records.read(KEYS, key);
  if (known && known.content !== digest) throw requestConflict();
  const { plan_id } = known ?? create();
  // Written only after create has returned. If create throws, the key stays unused and the same
  // request can be tried again.
  if (!known) records.write(KEYS, key, { plan_id, content: digest });
  return { plan_id, state: stateOf(findRound(records, { plan_id }), records) };
}

/**
 * Link ids count from link-1 in each round, so they are unique only together with plan_id.
 */
function addRound(
  sidecar: Sidecar,
  product: Pick<StoredRound, 'parent_record_id' | 'store_record_ids' | 'source' | 'copied'>,
  link_count: number,
): StoredRound {
  const { records } = sidecar;
  const { parent_record_id, store_record_ids, source, copied } = product;
  const round: StoredRound = {
    plan_id: records.nextId('round-'),
    parent_record_id,
    store_record_ids,
    source,
    copied,
    created_at: timestamp(sidecar),
    revision: 0,
    link_ids: Array.from({ length: link_count }, (_, index) => `link-${index + 1}`),
    working: false,
  };
  saveRound(records, round);
  return round;
}

function emptyLink(
  { plan_id }: StoredRound,
  link_id: string,
  display_index: number,
  form: DraftForm,
): StoredLink {
  const slots = emptySlots();
  return {
    plan_id,
    link_id,
    display_index,
    active: true,
    begun: [],
    title: { current_title: '', versions: [], current_version_id: '', request: null, status: NOT_BEGUN },
    images: { slots, order: slots.map(({ slot_id }) => slot_id), paused: false, changes: [], superseded: [] },
    sku: { status: NOT_BEGUN, failures: [], left: dimensionsOf(form), asked: null, staged: false },
  };
}

/** Fills a link with what an earlier one has. What that one still waits for comes only there. */
function withContent(empty: StoredLink, { active, title, images, sku }: StoredLink): StoredLink {
  const { staged: _, ...written } = title;
  // A title counts as done once it has text, even if another was being written. SKU texts are
  // taken only when completed; otherwise the copy starts them anew.
  return {
    ...empty,
    active,
    title: title.current_title ? { ...written, status: DONE } : empty.title,
    images: { ...empty.images, slots: images.slots.map(copiedSlot), order: images.order },
    sku: sku.status.status === 'completed' ? { ...sku, staged: false } : empty.sku,
  };
}

function copiedSlot(slot: StoredSlot): StoredSlot {
  return { ...slot, notice: '', request: slot.current_version_id ? HAS_IMAGE : NOTHING_ASKED };
}

/** The texts of the product are the originals, and the first that were applied. */
function firstPreparation({ form, code }: Draft, facts: ProductFact[], sidecar: Sidecar): LinkPreparation {
  const rows = values(form);
  const originals = Object.fromEntries(rows.map(row => [row.id, row]));
  return {
    revision: 1,
    name: form.title || code,
    source: '上架任务',
    direction: '',
    facts,
    attachments: [],
    sku_copy: { rules: [], originals, suggested: rows, applied: rows, at: timestamp(sidecar) },
  };
}
