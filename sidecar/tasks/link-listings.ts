import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Draft, DraftAsset } from '../../contract/drafts.ts';
import type { SkuValues } from '../../contract/sku-copy.ts';
import type { Kind, Records } from '../database.ts';

/** All that is published of a link. It doesn't change after its first start. */
export interface LinkListing extends Pick<Draft, 'form'> {
  assets: ListedAsset[];
  /** The texts that the product's SKUs have. */
  originals: SkuValues[];
}

export interface ListedAsset extends DraftAsset {
  /** Below the project root, with slashes. */
  path: string;
  /** The place of a main image in its link. */
  slot_id?: string;
}

type LinkId = { plan_id: string; link_id: string };

const LISTINGS: Kind<LinkListing> = { name: 'link_listings' };

export function saveListing(records: Records, { plan_id, link_id }: LinkId, listing: LinkListing): void {
  records.write(LISTINGS, `${plan_id}:${link_id}`, listing);
}

export function readListing(records: Records, { plan_id, link_id }: LinkId): LinkListing | undefined {
  return records.read(LISTINGS, `${plan_id}:${link_id}`);
}

/** The images whose files somebody has removed. */
export function missingImages(root: string, { assets }: Pick<LinkListing, 'assets'>): ListedAsset[] {
  return assets.filter(({ path }) => !existsSync(join(root, path)));
}
