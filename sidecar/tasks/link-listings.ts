import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Draft, DraftAsset } from '../../contract/listings/drafts.ts';
import type { SkuValues } from '../../contract/skus/texts.ts';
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

/** Names the images whose files somebody has removed, for the seller. In a frozen round they can't be replaced. */
export function missingImages(
  root: string,
  { assets }: LinkListing,
  { frozen }: { frozen?: boolean },
): string[] {
  const wayOut = frozen ? '，请在“详情”里点“复制后修改”，再重画或换图' : '，请在“详情”里重画或换图';
  return assets
    .filter(({ path }) => !existsSync(join(root, path)))
    .map(({ name, slot_id }) => `${name}的文件已不在电脑上${slot_id ? wayOut : ''}`);
}
