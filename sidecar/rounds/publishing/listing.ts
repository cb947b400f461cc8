/*
 * Puts together what the links of a round bring into stores, and describes stored listings for
 * display. While a round isn't frozen, `listingsOf` builds each listing from the link's texts and
 * current images and from the product's draft. Once it is frozen, the stored listings are read
 * back, so later edits of the draft have no effect. `snapshotOf` goes by stored listings alone.
 * Snapshots and price ranges both ask `storeOffer`, so a store's own price counts the same way in
 * each.
 */
import { basename } from 'node:path';
import {
  DRAFT_IMAGES,
  type Draft,
  type DraftAsset,
  type DraftForm,
  type DraftSku,
  storeOffer,
} from '../../../contract/drafts.ts';
import { firstValues } from '../../../contract/original-sku-texts.ts';
import type {
  RoundSnapshot,
  SnapshotLink,
  SnapshotMedia,
  SnapshotOffer,
} from '../../../contract/rounds/snapshot.ts';
import { shortStoreName } from '../../../contract/stores.ts';
import type { Records } from '../../database.ts';
import { readProductDraft } from '../../drafts/records.ts';
import { readStore } from '../../stores.ts';
import { type LinkListing, type ListedAsset, readListing } from '../../tasks/link-listings.ts';
import { readTexts, type StoredLink, type StoredRound } from '../records.ts';

/**
 * Fixes the order of `media` in a snapshot. Main images aren't among these kinds, because the
 * snapshot lists them by slot under `images`.
 */
const MEDIA = ['sku', 'detail', 'qualification'] as const;

/** What is published of links, by their ids. Empty when the product's own listing was deleted before the first start. */
export function listingsOf(
  { frozen, parent_record_id }: StoredRound,
  links: readonly StoredLink[],
  records: Records,
): Map<string, LinkListing> {
  // This returns before the draft is read, so a frozen round can still be published after its
  // product's listing was deleted.
  if (frozen) return new Map(links.map(link => [link.link_id, frozenListing(link, records)]));
  const draft = readProductDraft(records, parent_record_id);
  // Without a draft, `new Map` gets no entries and is empty. Callers can tell a deleted listing by
  // that.
  return new Map(draft && links.map(link => [link.link_id, listingOf(link, draft, records)]));
}

/** Every active link of a frozen round has one. */
function frozenListing(link: StoredLink, records: Records): LinkListing {
  // The cast holds for active links only. `readListing` can come back without a listing, so
  // callers must leave out links that were switched off.
  return readListing(records, link) as LinkListing;
}

/** A link's own title, main images and SKU texts, and all else as its product has it. */
function listingOf(link: StoredLink, draft: Draft, records: Records): LinkListing {
  const texts = readTexts(records, link);
  // Adopted texts win over ones that still wait for the seller. Both parts come from the same
  // source, so the original SKU texts fit the form they are compared with.
  const { form, preparation } = texts.adopted ?? texts;
  const ofSkus = new Set((form.skus ?? []).map(({ image }) => image));
  const certificates = new Set((form.qualifications ?? []).map(({ image }) => image));
  // Main images of the product are only for the SKUs and certificates that show them.
  const others = draft.assets.flatMap((asset): DraftAsset | [] => {
    if (asset.category !== 'main') return asset.category === 'unused' ? [] : asset;
    // SKUs are asked first, so an image that both a SKU and a certificate show is listed once, as
    // 'sku'. The snapshot still names the certificate with it, because that goes by the image's
    // id.
    if (ofSkus.has(asset.id)) return { ...asset, category: 'sku' };
    return certificates.has(asset.id) ? { ...asset, category: 'qualification' } : [];
  });
  // The link's title replaces the one in the form. Main images come first and in the link's own
  // order, so `assets[0]` is the link's first image when it has one.
  return {
    form: { ...form, title: link.title.current_title },
    assets: [
      ...mainImages(link),
      ...others.map(asset => ({
        ...asset,
        path: `${DRAFT_IMAGES}/${draft.id}/${asset.file}`,
      })),
    ],
    originals: Object.values(firstValues(preparation, form)),
  };
}

/**
 * Follows `order`, not the order of `slots`. An id without a slot, or a slot without its current
 * version, is left out without an error.
 */
function mainImages({ display_index, images }: StoredLink): ListedAsset[] {
  return images.order.flatMap(id => {
    const slot = images.slots.find(({ slot_id }) => slot_id === id);
    const version = slot?.versions.find(({ version_id }) => version_id === slot.current_version_id);
    if (!slot || !version) return [];
    const { version_id, sha256, path } = version;
    const name = `链接 ${display_index} 的图片${slot.display_index}`;
    // The id is that of the version, so another version in the same slot is another asset.
    // `slot_id` is what `snapshotLink` knows main images by.
    return {
      ...{ id: version_id, name, category: 'main', file: basename(path), sha256, path },
      slot_id: slot.slot_id,
    };
  });
}

export function snapshotOf(
  { store_record_ids }: Pick<StoredRound, 'store_record_ids'>,
  links: readonly StoredLink[],
  records: Records,
): RoundSnapshot {
  const stores = storeNames(store_record_ids, records);
  const published = links.flatMap(link => {
    // A link that was switched off since an earlier start, which never began, still has its listing.
    const listing = link.active && readListing(records, link);
    return listing ? [snapshotLink(link, listing, stores)] : [];
  });
  // Counts SKU rows over all links: two links with 3 SKUs each give 6.
  return { links: published, count: published.reduce((sum, { sku_rows }) => sum + sku_rows.length, 0) };
}

/** What the seller calls these stores, by their ids. */
export function storeNames(ids: readonly string[], records: Records): Map<string, string> {
  // A store that is gone keeps its entry under a fixed label, so its offers still show up in a
  // snapshot.
  const nameOf = (id: string) => {
    const store = readStore(records, id);
    return (store && shortStoreName(store)) || '已移除的店铺';
  };
  return new Map(ids.map(id => [id, nameOf(id)]));
}

function snapshotLink(
  { link_id, display_index }: StoredLink,
  { form, assets, originals }: LinkListing,
  stores: ReadonlyMap<string, string>,
): SnapshotLink {
  const { title = '', attributes = [], skus = [], qualifications = [] } = form;
  const texts = new Map(originals.map(row => [row.id, row]));
  // `order` starts at 1 again for each kind: two SKU images and one detail image get 1, 2 and 1.
  // An image can name several certificates and SKUs, or none.
  return {
    ...{ link_id, display_index, title, attributes },
    images: assets.flatMap(({ id, slot_id }) => (slot_id ? { slot_id, version_id: id } : [])),
    sku_rows: skus.map(sku => {
      const { id, code, value1, value2, source_sku_code = '' } = sku;
      // A SKU without a row among the originals shows its present values as the original ones.
      const { value1: original_value1, value2: original_value2 } = texts.get(id) ?? sku;
      return {
        ...{ id, code, source_sku_code, original_value1, original_value2, value1, value2 },
        offers: offersOf(sku, form, stores),
      };
    }),
    publish_product: {
      类目: [form.category1, form.category2, form.category3].filter(Boolean).join(' / '),
      商品描述: form.description ?? '',
      品牌: form.brand ?? '',
      规格名称: [form.spec1, form.spec2].filter(Boolean).join(' / '),
      发布日期: form.publish_date ?? '',
    },
    media: MEDIA.flatMap(kind =>
      assets
        .filter(({ category }) => category === kind)
        .map(
          ({ id, name, sha256 }, index): SnapshotMedia => ({
            ...{ kind, name, sha256 },
            certificates: qualifications.flatMap(row => (row.image === id ? row.name || '资质' : [])),
            sku_ids: skus.filter(({ image }) => image === id).map(sku => sku.id),
            source_path: id,
            order: index + 1,
          }),
        ),
    ),
  };
}

/** A store can have a price or a stock of its own. */
export function offersOf(
  sku: Pick<DraftSku, 'id' | 'price' | 'stock'>,
  form: DraftForm,
  stores: ReadonlyMap<string, string>,
): SnapshotOffer[] {
  // Stores with the same price and stock share one offer. With 12 and 5 in two stores and 10 and 5
  // in a third, the keys are "12 5" and "10 5", which makes two offers.
  const offers = Map.groupBy(stores.keys(), store => {
    const { price, stock } = storeOffer(sku, form, store);
    return `${price} ${stock}`;
  });
  // A group has at least one store, so the default only satisfies the type. The first store's
  // offer can stand for the whole group.
  return [...offers.values()].map(([store = '', ...others]) => ({
    stores: [store, ...others].map(id => stores.get(id) ?? ''),
    ...storeOffer(sku, form, store),
  }));
}

/** The lowest and the highest price in each store. All links of a round have the same ones. */
export function pricesOf(
  { store_record_ids }: Pick<StoredRound, 'store_record_ids'>,
  form: DraftForm = {},
): Record<string, number[]> {
  const { skus = [] } = form;
  const pricesIn = (store: string) => {
    // SKUs without a price drop out, while a price of 0 stays.
    const prices = skus.flatMap(sku => storeOffer(sku, form, store).price ?? []);
    // Without any price, `Math.min` would give Infinity, so the list stays empty. A single price
    // of 12 gives [12, 12].
    return prices.length > 0 ? [Math.min(...prices), Math.max(...prices)] : [];
  };
  return Object.fromEntries(store_record_ids.map(store => [store, pricesIn(store)]));
}
