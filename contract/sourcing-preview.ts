import type { OfferExtract, OfferGap } from './offers.ts';

/** An offer on its way to a product plan. The seller edits it, and reads what is still missing. */
export interface SourcingPreview {
  record_id: string;
  /** The offer as it was read. */
  source: OfferExtract;
  title: string | null;
  source_url: string;
  /** One for each SKU of the offer, in its order. */
  skus: SourcingRow[];
  images: SourcingImage[];
  /** `per_sku_cost`: the offer has one price for SKUs that may cost different amounts. */
  missing: (OfferGap | 'per_sku_cost')[];
  /** Why pictures weren't saved, in words. */
  omitted: string[];
  category_recommendations: { path: string; [field: string]: unknown }[];
  image_mode: ImageMode | null;
  /** The seller has chosen it for all offers. */
  image_mode_inherited: boolean;
  brand_adopted: boolean;
  qualification_adopted: boolean;
  /** Three levels, joined by " → ". */
  category_path: string;
  /** Each SKU is also sold in packs of several pieces. */
  bundle: boolean;
  bundle_quantities: number[];
  /** What the seller has changed of single rows, by `row_key`. */
  row_overrides: Record<string, RowOverride>;
  /** The overrides before the last change of many rows at once. */
  undo?: { row_overrides: Record<string, RowOverride>; count: number };
  can_undo: boolean;

  /** All reasons, in words, why there can't be a plan yet. The rest follows from what stands above. */
  errors: string[];
  expanded_skus: ListedRow[];
  active_sku_count: number;
  sku_limit: number;
  /** Which rows to take out when there are too many. */
  reduction_suggestions: { value: string; count: number; reason: string }[];
  can_generate: boolean;
}

/** The pictures show this very product, or only a style. */
export type ImageMode = 'product' | 'reference';

export interface SourcingImage {
  kind: 'primary' | 'sku' | 'detail';
  url: string;
  order: number;
  /** Of the saved file; else empty. */
  name: string;
  size: number;
  sha256: string;
  status: 'saved' | 'failed' | 'limited';
  selected_for_ai: boolean;
}

/** A SKU of an offer, with what it costs and sells for. Amounts may be texts, as the seller has typed them. */
export interface SourcingRow {
  id: string;
  source_specs: string[];
  value1: string;
  value2: string;
  specification: string;
  /** For one piece. */
  cost: Amount | null;
  /** Where the cost comes from, in words. */
  cost_source: string;
  shipping_fee: Amount | null;
  multiplier: Amount;
  stock: number;
  quantity: number;
  active: boolean;
  image_url: string | null;
  image_name: string;
  price: Amount | null;
  /** The seller has typed the price. */
  manual_price: boolean;
  unit: string;
  note: string;
}

/** Up to six decimals. */
export type Amount = number | string;

export type RowOverride = Partial<
  Pick<
    SourcingRow,
    | 'active'
    | 'value1'
    | 'value2'
    | 'note'
    | 'cost'
    | 'shipping_fee'
    | 'multiplier'
    | 'price'
    | 'manual_price'
    | 'stock'
  >
>;

/** A SKU as it is sold: single, or in a pack of `quantity` pieces. */
export interface ExpandedRow extends SourcingRow {
  row_key: string;
  excluded: boolean;
}

export interface ListedRow extends ExpandedRow {
  /** The position of its SKU in `skus`. */
  base_index: number;
  row_index: number;
}

/** What the seller uses for all offers. */
export interface SourcingSettings {
  multiplier: Amount;
  image_mode: ImageMode | null;
  filters: {
    onlyDropship: boolean;
    minPrice: number | null;
    maxPrice: number | null;
    shippingHours: number | null;
  };
}
