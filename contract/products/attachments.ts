import type { ImageDimensions, StyleDomain } from '../images/source-images.ts';
import type { LiveTable, SourceSnapshot } from '../skus/source-tables.ts';

/** A file that the seller has added to a product. */
export interface Attachment {
  id: string;
  asset_id?: string;
  name: string;
  /** Below the job's folder. */
  relative?: string;
  sha256: string;
  /** Where the seller's own file was. It is never read again. */
  source_path?: string;
  at?: string;
  /** What was learned from the file, in words. */
  status?: string;
  /** Why it can't be used. Only earlier versions have kept such files. */
  error?: string;
  /** Only in a source table. */
  snapshot?: SnapshotSummary;
  /** Only in a source table that the program has written: the id of the seller's own, whose values it has read again. */
  refreshed_from?: string;
  /** Absolute. Only in the input of an order. */
  path?: string;
  /** Only in a picture that could be measured. */
  dimensions?: ImageDimensions;
  /** What a photo shows. Older records have the words of templates, too. */
  role?: string;
  kind?: string;
  sku_ids?: string[];
  style_domain?: StyleDomain;
  depicted_quantity?: number;
  depicted_unit?: string;
}

/** What a source table offers. */
export interface SnapshotSummary {
  /** The columns that a mapping can name. */
  columns: string[];
  spus: { code: string; name?: string; sku_count: number }[];
  spu_source_url: string;
  sku_source_url: string;
  captured_date?: string;
  source_schema?: SourceSnapshot['source_schema'];
  source_info?: LiveTable['source'];
}

/** What a row of the seller's template says about a photo. Several rows can name the same one. */
export interface ReferenceBinding {
  /** The `id` of the attachment; empty when the photo wasn't found. */
  attachment_id: string;
  file_name?: string;
  /** The SKU's row, and its `id`; null and empty for a photo of the product in general. */
  sku_row?: number | null;
  sku_id?: string;
  /** The photo's type and the seller's note on it, in the template's words. */
  kind?: string;
  note?: string;
  /** Only rows of another version name the role, or several SKUs. */
  role?: string;
  sku_ids?: string[];
}
