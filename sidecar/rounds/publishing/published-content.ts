import { basename } from 'node:path';
import { DRAFT_IMAGES, type Draft, type DraftAsset } from '../../../contract/listings/drafts.ts';
import { firstValues } from '../../../contract/skus/original-texts.ts';
import type { Records } from '../../database.ts';
import { readProductDraft } from '../../drafts/records.ts';
import { type LinkListing, type ListedAsset, readListing } from '../../tasks/link-listings.ts';
import { readTexts, type StoredLink, type StoredRound } from '../records.ts';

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
  const ofSkus = new Set((form.skus ?? []).map(({ image }) => image));
  const certificates = new Set((form.qualifications ?? []).map(({ image }) => image));
  // Main images of the product are only for the SKUs and certificates that show them.
  const others = draft.assets.flatMap((asset): DraftAsset | [] => {
    if (asset.category !== 'main') return asset.category === 'unused' ? [] : asset;
    if (ofSkus.has(asset.id)) return { ...asset, category: 'sku' };
    return certificates.has(asset.id) ? { ...asset, category: 'qualification' } : [];
  });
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

function mainImages({ display_index, images }: StoredLink): ListedAsset[] {
  return images.order.flatMap(id => {
    const slot = images.slots.find(({ slot_id }) => slot_id === id);
    const version = slot?.versions.find(({ version_id }) => version_id === slot.current_version_id);
    if (!slot || !version) return [];
    const { version_id, sha256, path } = version;
    const name = `链接 ${display_index} 的图片${slot.display_index}`;
    return {
      id: version_id,
      name,
      category: 'main',
      file: basename(path),
      sha256,
      path,
      slot_id: slot.slot_id,
    };
  });
}
