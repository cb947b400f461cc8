import type { DraftAttribute } from '../listings/drafts.ts';

/** What a round publishes, as it was when it was first started. */
export interface RoundSnapshot {
  links: SnapshotLink[];
  /** The number of all its SKUs. */
  count: number;
}

export interface SnapshotLink {
  link_id: string;
  display_index: number;
  title: string;
  attributes: DraftAttribute[];
  /** Its main images, the first one first. */
  images: { slot_id: string; version_id: string }[];
  sku_rows: SnapshotSkuRow[];
  /** All other texts of the listing, by what the seller calls them. They are shown in this order, also the empty ones. */
  publish_product: Record<string, string>;
  media: SnapshotMedia[];
}

export interface SnapshotSkuRow {
  id: string;
  code: string;
  source_sku_code: string;
  /** The texts of the product. */
  original_value1: string;
  original_value2: string;
  value1: string;
  value2: string;
  /** For what it is sold in the stores of the round. One entry when it is the same in all of them. */
  offers: SnapshotOffer[];
}

export interface SnapshotOffer {
  /** What the seller calls the stores. */
  stores: string[];
  price: number | null;
  stock: number;
}

/** An image other than the main ones. */
export interface SnapshotMedia {
  kind: 'sku' | 'detail' | 'qualification';
  /** The SKUs that show it. */
  sku_ids: string[];
  /** Names it in a request for its preview. */
  source_path: string;
  /** What the seller has called the file. */
  name: string;
  /** The names of the certificates that it shows. */
  certificates: string[];
  /** From 1, within its kind. */
  order: number;
  sha256: string;
}
