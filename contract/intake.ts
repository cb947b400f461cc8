import type { DraftSku } from './drafts.ts';

/** What the seller says or a model recognises about a product's photos and SKUs before they become facts. */

/** What a photo of the product is used for. */
export type PhotoRole =
  | 'product_primary'
  | 'product_front'
  | 'product_back'
  | 'product_side'
  | 'product_detail'
  | 'style_reference'
  | 'qualification'
  | 'unused';

/** A SKU as its recognition gets it. */
export interface IntakeSku {
  ref_key: string;
  id: DraftSku['id'] | null;
  /** The row of the seller's template. */
  source_template_row: string;
  /** "reference" when its values come from another product. */
  source_origin: string;
  source_specification: string;
  source_quantity: number | null;
  source_unit: string;
  title_context: string;
}

export interface IntakePhoto {
  ref_key: string;
  name: string;
  /** Base64. */
  data: string;
  sha256: string;
  mime: string;
  dimensions: { width: number | null; height: number | null };
}

/** Asks a model what a photo shows. */
export interface PhotoOrder {
  mode: 'image';
  image: IntakePhoto;
  text: string;
  skus: IntakeSku[];
}

/** Asks a model what the seller's text says about the SKUs. */
export interface SkuTextOrder {
  mode: 'text';
  text: string;
  skus: IntakeSku[];
  images: { ref_key: string; sha256: string; role: string; sku_ids: string[] }[];
}

/** What a model's answer has cost. A missing value is unknown. */
export interface ModelCosts {
  usage?: unknown;
  /** In yuan. */
  cost?: number | null;
  known_cost?: number | null;
  usage_complete?: boolean | null;
  /** One that is "pending" may still be charged. */
  request_records?: { id: string; status: string }[];
  model_info?: unknown;
}

export interface RecognizedPhoto extends ModelCosts {
  role_candidate?: string;
  /** From 0 to 1, as the next one. */
  confidence?: number | null;
  primary_score?: number | null;
  reason?: string;
  /** The SKUs that the photo shows, by `ref_key` or `id`. */
  sku_ref_keys?: string[];
  /** False when the model has withdrawn what it said about the photo. */
  accepted?: boolean;
  /** The photo can't be the main one. */
  not_primary?: boolean;
  metadata?: Record<string, unknown>;
  error?: unknown;
  status?: string;
}

export interface RecognizedSkus extends ModelCosts {
  sku_candidates?: {
    ref_key: string;
    source_specification?: string | null;
    source_quantity?: number | null;
    source_unit?: string | null;
  }[];
  common_unit?: string;
  error?: unknown;
  status?: string;
}
