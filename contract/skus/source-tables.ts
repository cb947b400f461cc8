/** Begins the name of a column that a SKU has under `fields`, where names are chosen by the seller. */
export const SOURCE_FIELD_PREFIX = 'fields.';

/**
 * The source table of a product, as it was read on one day. Its file is never changed. An SPU is a product of the table,
 * with the SKUs that belong to it.
 */
export interface SourceSnapshot {
  name?: string;
  captured_date?: string;
  capture_method?: string;
  /** The address of the SKU table. It is a part of every row's identity. */
  sku_source_url: string;
  spu_source_url: string;
  source_url?: string;
  source_note?: string;
  spus: SourceSpu[];
  skus: SourceSku[];
  /** The next four describe the live table that the costs were last taken from. */
  source_schema?: { id: string; name: string; type: number | string }[];
  refresh_source?: LiveTable['source'];
  refreshed_at?: string;
  refresh_table_id?: string;
}

export interface SourceSpu {
  code: string;
  name?: string;
  linked_sku_codes: string[];
  /** The other columns of the table. */
  [key: string]: unknown;
}

export interface SourceSku extends KnownSku {
  /** The other columns of the table. */
  [key: string]: unknown;
}

/**
 * What the program knows of a SKU. Amounts and stocks are as the source wrote them. They are checked when a price is
 * calculated.
 */
export type KnownSku = {
  code: string;
  business_code?: string;
  /** The code of its SPU. */
  spu: string;
  source_record_id?: string | null;
  /** Keeps the SKU's identity when its record gets another id. */
  identity_key?: string;
  source_specification_description?: string;
  source_specification_name?: string;
  /** The cost of one unit that the supplier sells, in yuan. */
  cost_display_yuan?: unknown;
  /** For each unit that the seller sells, in yuan. */
  freight?: unknown;
  suggested_price?: unknown;
  stock?: unknown;
  /** The source record with its own column names. */
  fields?: Record<string, unknown>;
};

/** A source table as the sidecar reads it from Feishu. */
export interface LiveTable {
  /** Every column and every record was read. */
  complete: boolean;
  fields: { field_id: string; field_name: string; type: number | string }[];
  records: { record_id: string; fields: Record<string, unknown> }[];
  source: { base: string; table_id: string; schema_revision?: unknown; read_at: string };
}

/** A source table with the present values of its live table. The seller reviews it before it is stored. */
export interface RefreshProposal {
  snapshot: SourceSnapshot;
  matched: MatchedSku[];
  source: LiveTable['source'];
  /** The columns with the live costs, as far as the live table has them. */
  proposed_mapping: { cost_field?: string; freight_field?: string };
}

/** The same for the seller to look at. With its token, the product takes over the live values. */
export interface RefreshPreview extends Omit<RefreshProposal, 'snapshot'> {
  kind: 'source_refresh_preview';
  token: string;
  /** `matched` has only the SKUs that the draft has, too. */
  matched_total: number;
  previous_mapping: object;
  notice: string;
}

/** A SKU of a source table and the live record that it was found in. */
export interface MatchedSku {
  sku: string;
  spu: string;
  record_id: string;
  /** The two specifications of the source. */
  value1?: string;
  value2?: string;
  cost: unknown;
  freight: unknown;
}

/** Records of a Feishu table. The seller chooses one of them as the source of facts. */
export interface SourceRecords {
  records: LiveTable['records'];
}

/** A product that was found in the seller's source tables. */
export interface ProductSource {
  /** Its source table, as a JSON file. Missing when the search has not led to one product. */
  source_path?: string;
  name?: string;
  sku_count?: number;
  source_url?: string;
  product_keys?: string[];
  warnings?: string[];
  image_paths?: string[];
}

/** Reads a live table, lists the records of a table, or looks for a product. */
export type SourceOrder =
  { source_url: string; table_id: string } | { table_id: string; limit: number } | { product_entry: true };
