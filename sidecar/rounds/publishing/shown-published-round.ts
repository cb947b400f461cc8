/*
 * Turns saved listings into what the seller reads about a round. The store names are looked up
 * once and passed on, then each active link with a listing gives one entry that joins its form,
 * its images and the original texts of its SKUs. Because the source is the stored listing, an
 * entry shows what was saved for the link, not the current draft.
 */
import type { RoundSnapshot, SnapshotLink, SnapshotMedia } from '../../../contract/rounds/published-round.ts';
import type { Records } from '../../database.ts';
import { type LinkListing, readListing } from '../../tasks/link-listings.ts';
import type { StoredLink, StoredRound } from '../records.ts';
import { offersOf, storeNames } from '../round-stores.ts';

/**
 * Sets the order of the media groups. An asset of another category isn't listed in media.
 */
const MEDIA = ['sku', 'detail', 'qualification'] as const;

/** What a frozen round publishes, for the seller to read. */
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
  // Counts SKU rows over the published links: two links with 2 and 3 SKUs give 5, however many
  // stores they go to.
  return { links: published, count: published.reduce((sum, { sku_rows }) => sum + sku_rows.length, 0) };
}

/**
 * Images are tied to SKUs and certificates by asset id. The order in media starts again for each
 * kind, so two sku images and one detail image get 1, 2 and 1.
 */
function snapshotLink(
  { link_id, display_index }: StoredLink,
  { form, assets, originals }: LinkListing,
  stores: ReadonlyMap<string, string>,
): SnapshotLink {
  const { title = '', attributes = [], skus = [], qualifications = [] } = form;
  // Keyed by SKU id. A SKU without a row here shows its current values as the original ones too.
  const texts = new Map(originals.map(row => [row.id, row]));
  return {
    link_id,
    display_index,
    title,
    attributes,
    images: assets.flatMap(({ id, slot_id }) => (slot_id ? { slot_id, version_id: id } : [])),
    sku_rows: skus.map(sku => {
      const { id, code, value1, value2, source_sku_code = '' } = sku;
      const { value1: original_value1, value2: original_value2 } = texts.get(id) ?? sku;
      return {
        id,
        code,
        source_sku_code,
        original_value1,
        original_value2,
        value1,
        value2,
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
            kind,
            name,
            sha256,
            certificates: qualifications.flatMap(row => (row.image === id ? row.name || '资质' : [])),
            sku_ids: skus.filter(({ image }) => image === id).map(sku => sku.id),
            source_path: id,
            order: index + 1,
          }),
        ),
    ),
  };
}
