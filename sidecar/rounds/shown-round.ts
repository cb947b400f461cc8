/*
 * Turns a stored round into the state its pages show, joining the round, its links and the texts
 * of each link. Helpers shape the parts: slots with a reminder about equal images, SKU rows with
 * the texts they began with, and changes that still wait for the seller. Stored fields that pages
 * don't need, such as a staged title, are taken out on the way or shown in another place.
 */
import type {
  ImageSlot,
  ImageSlotRequest,
  ManualChanges,
  MultiLinkPlanState,
  SkuTextRow,
} from '../../contract/rounds/state.ts';
import { firstValues } from '../../contract/skus/original-texts.ts';
import type { Records } from '../database.ts';
import { flowOf } from './link-summary.ts';
import { sourceStanding } from './prepared-product.ts';
import { snapshotOf } from './publishing/shown-published-round.ts';
import { readStarts } from './publishing/start-records.ts';
import {
  linksOf,
  readTexts,
  type StoredLink,
  type StoredRequest,
  type StoredRound,
  type StoredSlot,
  type StoredTexts,
  type TextsOfLink,
} from './records.ts';
import { pricesOf } from './round-stores.ts';

/** A round as its pages show it. */
export function stateOf(round: StoredRound, records: Records): MultiLinkPlanState {
  // Texts are read once for each link and serve the prices, the SKU rows and the waiting changes.
  // The images of all links are gathered before any slot is shown, because an equal one may be in
  // another link.
  const links = linksOf(records, round);
  const texts = new Map(links.map(link => [link.link_id, readTexts(records, link)]));
  const images = links.flatMap(usedImages);
  return {
    plan_id: round.plan_id,
    revision: round.revision,
    parent_record_id: round.parent_record_id,
    product_title: round.source.title,
    created_at: round.created_at,
    ...sourceStanding(round, links, records),
    frozen: round.frozen === true,
    ...(round.frozen && { snapshot: snapshotOf(round, links, records) }),
    planned: isPlanned(round, records),
    links: links.map(({ link_id, display_index, active }) => ({ link_id, display_index, active })),
    prices: pricesOf(round, texts.values().next().value?.form),
    title: { links: byLink(links, ({ title: { staged: _, is_outdated: __, ...title } }) => title) },
    images: {
      links: byLink(links, link => ({
        slots: link.images.slots.map(slot => shownSlot(link, slot, images)),
        order: link.images.order,
        scheduler: { state: flowOf(link) },
      })),
    },
    sku: {
      links: byLink(links, link => {
        // While new texts wait, adopted holds the earlier ones, and these are shown here. The new
        // ones appear under manual_changes.
        const { revision, adopted, ...own } = texts.get(link.link_id) as StoredTexts;
        const { status, failures } = link.sku;
        return { status, revision, preparation_revision: revision, failures, rows: rowsOf(adopted ?? own) };
      }),
    },
    manual_changes: byLink(links, link => changesOf(link, texts.get(link.link_id) as StoredTexts)),
  };
}

function byLink<T>(links: StoredLink[], read: (link: StoredLink) => T): Record<string, T> {
  return Object.fromEntries(links.map(link => [link.link_id, read(link)]));
}

/** Whether it is frozen for a start that hasn't begun. */
export function isPlanned({ plan_id, frozen }: StoredRound, records: Records): boolean {
  // A function, so that the starts are read only for a frozen round. A start in any state but
  // 'started' leaves the round planned.
  const hasBegun = () =>
    readStarts(records).some(start => start.plan_id === plan_id && start.state === 'started');
  return frozen === true && !hasBegun();
}

function shownSlot(link: StoredLink, slot: StoredSlot, images: UsedImage[]): ImageSlot {
  const { versions, request, accepted, ...shown } = slot;
  const own = usedImage(link, slot);
  // The list includes this slot's own image, so the place has to differ. With three equal images,
  // the first names the second, and the other two name the first. A slot without a current image
  // finds no twin.
  const twin = images.find(({ sha256, place }) => sha256 === own?.sha256 && place !== own.place);
  return {
    ...shown,
    versions: versions.map(({ version_id, source, sha256 }) => ({ version_id, source, sha256 })),
    request: shownRequest(request),
    similarity_reminder: twin && !accepted ? `和${twin.place}是同一张图` : '',
  };
}

function shownRequest({ request_id, state, error }: StoredRequest): ImageSlotRequest {
  // The fields are named one by one, so that anything else a stored request holds stays out of the
  // page.
  return { request_id, state, error };
}

interface UsedImage {
  /**
   * Equal hashes are what makes two images the same, whatever their version ids are.
   */
  sha256: string;
  /** As the seller knows it. */
  place: string;
}

function usedImages(link: StoredLink): UsedImage[] {
  return link.images.slots.flatMap(slot => usedImage(link, slot) ?? []);
}

function usedImage({ display_index }: StoredLink, slot: StoredSlot): UsedImage | undefined {
  // Only the current version counts as used: an equal image among the older versions causes no
  // reminder.
  const used = slot.versions.find(({ version_id }) => version_id === slot.current_version_id);
  return used && { sha256: used.sha256, place: `“链接 ${display_index}”的图片${slot.display_index}` };
}

/**
 * A part is present only if something waits in it. A staged title is compared with undefined, so
 * an empty one still counts as a change.
 */
function changesOf({ title, images }: StoredLink, { adopted, ...own }: StoredTexts): ManualChanges {
  return {
    ...(title.staged !== undefined && { title: { title: title.staged } }),
    ...(images.changes.length > 0 && {
      images: images.changes.map(({ slot_id, version_id, request }) => ({
        slot_id,
        version_id,
        request: shownRequest(request),
      })),
    }),
    ...(adopted && { sku: { rows: rowsOf(own) } }),
  };
}

/** The texts of the SKUs beside those of the product. */
function rowsOf({ form, preparation }: TextsOfLink): SkuTextRow[] {
  // Originals are found by SKU id. Where none is recorded, the present text stands in for it, so
  // before and after are equal; an original that is empty stays empty.
  const originals = firstValues(preparation, form);
  return (form.skus ?? []).map(({ id, code, value1, value2 }) => ({
    id,
    code,
    value1,
    value2,
    before1: originals[id]?.value1 ?? value1,
    before2: originals[id]?.value2 ?? value2,
  }));
}
