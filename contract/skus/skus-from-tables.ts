import type { DraftSku } from '../listings/drafts.ts';
import type { WithFields } from '../with-fields.ts';

/** The SKUs of a listing, each with the source that its texts and its price come from. */
export interface SkuMatrix {
  version: 2;
  spu_codes: string[];
  /** The only code; null when several SPUs were merged. */
  spu_code: string | null;
  name: string;
  /** The address of the source. */
  source: string;
  rows: SkuMatrixRow[];
  mapping: SkuMapping;
  /** The SHA-256 of the source table's file. */
  source_hash: string;
  source_attachment_id: string;
  /** Why the rows can't become one product. */
  conflicts: string[];
  /** Why some rows have no price. */
  pricing_errors: string[];
  /** There are neither conflicts nor pricing errors. */
  ready: boolean;
  scope_digest: string;
  /** The columns that a mapping can name. */
  columns: string[];
  /** Texts that the seller has accepted for these rows. They are added before a draft is compared with the matrix. */
  accepted_values?: AcceptedValues[];
}

export interface AcceptedValues {
  id: string;
  source_sku_code?: string;
  value1: string;
  value2: string;
  /** The texts of the source that they were accepted for. */
  source_values?: { value1: string; value2: string };
}

/** A SKU as it is made from a source table. Without a price, the errors say why. */
export type SkuMatrixRow = DraftSku & FromTable & Calculation;

/** What the price of a SKU was calculated from. */
export interface Calculation {
  source_business_code: string | null;
  freight: unknown;
  cost_numerator: unknown;
  cost_denominator: unknown;
  cost_field: string;
  freight_field: string;
  source_image: unknown;
  source_pricing: SourcePricing;
  pricing_errors: string[];
}

/** The matrix of one SPU, whose texts are the two specifications of the source. */
export interface SingleSpuMatrix {
  spu_code: string;
  name: string;
  source: string;
  rows: (DraftSku & FromTable & { price: number })[];
  mapping: SingleSpuMapping;
  source_hash: string;
  source_attachment_id: string;
}

/** Where a SKU comes from that was made from a source table. */
export interface FromTable {
  source_sku_code: string;
  source_spu_code: string;
  source_record_id: string | null;
  source_url: string;
  source_attachment_id: string;
  source_sha256: string;
  /** As the source wrote it. */
  cost: unknown;
  /** How many of the supplier's units one sale uses. A fraction is a text such as "3/2". */
  quantity: number | string;
  cost_source: string;
  stock_source: string;
}

/** How a SKU's price was calculated. The draft keeps it beside the price. */
export interface SourcePricing {
  /** Only when the price was taken from a column of the source. */
  mode?: 'direct';
  approved_price?: number | null;
  price_source?: string;
  cost: unknown;
  freight: unknown;
  numerator: unknown;
  denominator: unknown;
  /** A price from a column has none. */
  multiplier?: unknown;
  source_sha256: string;
  /** The SKU's two texts for which the price holds. */
  values: [string, string];
}

/** Which columns of the source make a SKU. */
export interface SkuMapping {
  value1?: string | string[];
  value2?: string | string[];
  cost_field?: string;
  freight_field?: string;
  /** With "same", one sale is one unit of the supplier. Otherwise the next two columns tell how many. */
  unit_mode?: 'same' | 'ratio';
  sale_quantity_field?: string;
  cost_quantity_field?: string;
  /** The column with the price itself. */
  price_field?: string;
  /** The seller has checked that several SPUs are one product. */
  scope_review?: boolean;
  confirmed?: boolean;
}

export interface SingleSpuMapping {
  value1: SourceSpecification;
  value2: SourceSpecification;
  /** How many of the supplier's units one sale uses. */
  cost_quantity: number;
  confirmed: boolean;
}

export type SourceSpecification = 'source_specification_description' | 'source_specification_name';

/** How the prices of a product are made. */
export interface PricingRule {
  mode?: 'source_plus' | 'cost_plus' | 'direct';
  confirmed?: boolean;
  multiplier?: string;
  /** Where the prices come from, in the seller's words. */
  source?: string;
  /** Added once for each sale, in yuan. */
  fee?: string | number;
}

/** The same once somebody has decided on it. */
export type DecidedPricing = WithFields<PricingRule, 'mode' | 'confirmed' | 'source'>;

/** Whether the seller's own prices count. Without a source table, no others can be made. */
export function hasOwnPrices({ matrix, pricing }: { matrix?: object; pricing?: PricingRule }): boolean {
  return matrix === undefined || pricing?.mode === 'direct';
}
