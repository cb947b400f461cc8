import { basename } from 'node:path';
import { DRAFT_IMAGES, type Draft, type DraftForm, storeOffer } from '../../../contract/drafts.ts';
import { firstValues } from '../../../contract/original-sku-texts.ts';
import type { RoundSnapshot, SnapshotLink, SnapshotMedia } from '../../../contract/rounds/snapshot.ts';
import { normalizeStoreCode } from '../../../contract/stores.ts';
import type { Records } from '../../database.ts';
import { readStore } from '../../stores.ts';
import { type LinkListing, type ListedAsset, readListing } from '../../tasks/link-listings.ts';
import { readTexts, type StoredLink, type StoredRound } from '../records.ts';
import { readProductDraft } from '../source.ts';

const MEDIA = ['sku', 'detail', 'qualification'] as const;

/** What is published of links, by their ids. Empty when the product's own listing was deleted before the first start. */
export function listingsOf(
  { frozen, parent_record_id }: StoredRound,
  links: readonly StoredLink[],
  records: Records,
): Map<string, LinkListing> {
  if (frozen) return new Map(links.map(link => [link.link_id, frozenListing(link, records)]));
  const draft = readProductDraft(records, parent_record_id);
  return new Map(draft && links.map(link => [link.link_id, listingOf(link, draft, records)]));
}

/** Every active link of a frozen round has one. */
function frozenListing(link: StoredLink, records: Records): LinkListing {
  return readListing(records, link) as LinkListing;
}

/** A link's own title, main images and SKU texts, and all else as its product has it. */
function listingOf(link: StoredLink, draft: Draft, records: Records): LinkListing {
  const texts = readTexts(records, link);
  const { form, preparation } = texts.adopted ?? texts;
  const shown = new Set((form.skus ?? []).map(({ image }) => image));
  // Main images of the product are only for the SKUs that show them.
  const others = draft.assets.filter(
    ({ id, category }) => category !== 'unused' && (category !== 'main' || shown.has(id)),
  );
  return {
    form: { ...form, title: link.title.current_title },
    assets: [
      ...mainImages(link),
      ...others.map(asset => ({
        ...asset,
        category: asset.category === 'main' ? ('sku' as const) : asset.category,
        path: `${DRAFT_IMAGES}/${draft.id}/${asset.file}`,
      })),
    ],
    originals: Object.values(firstValues(preparation, form)),
  };
}

function mainImages({ display_index, images }: StoredLink): ListedAsset[] {
  return images.order.flatMap(id => {
    const slot = images.slots.find(({ slot_id }) => slot_id === id);
    const version = slot?.versions.find(({ version_id }) => version_id === slot.current_version_id);
    if (!slot || !version) return [];
    const { version_id, sha256, path } = version;
    const name = `链接 ${display_index} 的图片${slot.display_index}`;
    return {
      ...{ id: version_id, name, category: 'main', file: basename(path), sha256, path },
      slot_id: slot.slot_id,
    };
  });
}

/** What a frozen round publishes. */
export function snapshotOf(links: readonly StoredLink[], records: Records): RoundSnapshot {
  const published = links
    .filter(({ active }) => active)
    .map(link => snapshotLink(link, frozenListing(link, records), records));
  return { links: published, count: published.reduce((sum, { sku_rows }) => sum + sku_rows.length, 0) };
}

function snapshotLink(
  { link_id, display_index }: StoredLink,
  { form, assets, originals }: LinkListing,
  records: Records,
): SnapshotLink {
  const { title = '', attributes = [], skus = [], qualifications = [] } = form;
  const texts = new Map(originals.map(row => [row.id, row]));
  return {
    ...{ link_id, display_index, title, attributes },
    images: assets.flatMap(({ id, slot_id }) => (slot_id ? { slot_id, version_id: id } : [])),
    sku_rows: skus.map(sku => {
      const { id, code, value1, value2, source_sku_code = '' } = sku;
      const { value1: original_value1, value2: original_value2 } = texts.get(id) ?? sku;
      return {
        ...{ id, code, source_sku_code, original_value1, original_value2, value1, value2 },
        ...storeOffer(sku, form, ''),
        store_values: storeValues(id, form, records),
      };
    }),
    publish_product: {
      一级类目: form.category1 ?? '',
      二级类目: form.category2 ?? '',
      三级类目: form.category3 ?? '',
      商品描述: form.description ?? '',
      品牌: form.brand ?? '',
      发布日期: form.publish_date ?? '',
      资质: qualifications.map(({ name }) => name).filter(Boolean),
    },
    media: MEDIA.flatMap(kind =>
      assets
        .filter(({ category }) => category === kind)
        .map(
          ({ id, name, sha256 }, index): SnapshotMedia => ({
            ...{ kind, name, sha256 },
            sku_ids: skus.filter(({ image }) => image === id).map(sku => sku.id),
            source_path: id,
            order: index + 1,
          }),
        ),
    ),
  };
}

/** What single stores sell the SKU for, where that differs. */
function storeValues(sku: string, { store_overrides = {} }: DraftForm, records: Records): string[] {
  return Object.entries(store_overrides).flatMap(([store, values]) => {
    const { price, stock } = values?.[sku] ?? {};
    const told = [
      price === undefined ? '' : `${price.toFixed(2)} 元`,
      stock === undefined ? '' : `库存 ${stock}`,
    ];
    const name = normalizeStoreCode(readStore(records, store)?.fields.店铺编号);
    return price === undefined && stock === undefined ? [] : [`${name}：${told.filter(Boolean).join('，')}`];
  });
}
