import type { DraftAttribute } from '../drafts.ts';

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
  /** All other data of the listing. Its keys are what the seller reads. */
  publish_product: Record<string, unknown>;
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
  price: number | null;
  stock: number;
  /** Where a store has a price or stock of its own: what the seller reads about it. */
  store_values: string[];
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
  /** From 1, within its kind. */
  order: number;
  sha256: string;
}
