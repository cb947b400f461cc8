import type { OfferExtract, OfferGap } from './offers.ts';

/** An offer on its way to a product plan. The seller edits it, and reads what is still missing. */
export interface SourcingPreview extends SourcingContent, SourcingFindings {}

export interface SourcingContent {
  record_id: string;
  /** The offer as it was read. */
  source: OfferExtract;
  title: string | null;
  source_url: string;
  /** One for each SKU of the offer, in its order. */
  skus: SourcingRow[];
  images: SourcingImage[];
  image_summary: ImageSummary;
  /** `per_sku_cost`: the page doesn't tell what each of the SKUs costs. */
  missing: (OfferGap | 'per_sku_cost')[];
  /** Why pictures weren't saved, in words. */
  omitted: string[];
  category_recommendations: CategoryRecommendation[];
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
}

/** What follows from the content. */
export interface SourcingFindings {
  /** All reasons, in words, why there can't be a plan yet. */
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
  /** `limited`: the offer has more pictures than are kept. */
  status: 'saved' | 'failed' | 'limited';
  /** It goes with the plan. */
  selected_for_ai: boolean;
  /** Only in answers: where the file lies, below the project root. Null when there is none. */
  src?: string | null;
}

/** What pictures are called, for sellers. */
export const PICTURE_KINDS = { primary: '主图', sku: 'SKU图', detail: '详情图' } as const satisfies Record<
  SourcingImage['kind'],
  string
>;

/** How many pictures an offer has, and what has become of them. */
export interface ImageSummary {
  total: number;
  saved: number;
  failed: number;
  limited: number;
  /** Those that go with the plan, and of which kinds they are. */
  ai_selected: number;
  selected_counts: Record<SourcingImage['kind'], number>;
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

/** What the seller has changed of a row. */
export interface RowOverride extends SkuChanges {
  price?: number;
  manual_price?: boolean;
  /** What was changed while the SKU was sold in single pieces only. Its packs begin with it. */
  packs?: SkuChanges;
}

export type SkuChanges = Partial<
  Pick<
    SourcingRow,
    'active' | 'value1' | 'value2' | 'note' | 'cost' | 'shipping_fee' | 'multiplier' | 'stock'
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

/** A spec value as the offer has it: rows are suggested and selected by it. */
export function specAt({ source_specs, value1, value2 }: SourcingRow, level: number): string {
  return source_specs[level] ?? [value1, value2][level] ?? '';
}

/** A row as the product template takes it. */
export interface TemplateRow extends ExpandedRow {
  price: number;
}

/** What a page changes of a preview. It may also send the whole preview back. */
export interface PreviewPatch
  extends Partial<
    Pick<
      SourcingContent,
      | 'image_mode'
      | 'image_mode_inherited'
      | 'brand_adopted'
      | 'qualification_adopted'
      | 'category_path'
      | 'bundle'
      | 'bundle_quantities'
    >
  > {
  /** One for each SKU of the offer, in its order. */
  skus?: SkuPatch[];
  row_updates?: RowUpdate[];
  batch?: RowBatch;
}

export interface SkuPatch
  extends Partial<
    Pick<
      SourcingRow,
      | 'cost'
      | 'shipping_fee'
      | 'multiplier'
      | 'stock'
      | 'source_specs'
      | 'specification'
      | 'value1'
      | 'value2'
      | 'note'
      | 'price'
    >
  > {
  /** The seller agrees that a price they have typed is calculated again. */
  replace_manual_price?: boolean;
}

/** New values of a row. An emptied field is null. */
export interface RowEdit extends Partial<Record<keyof SkuChanges | 'price', unknown>> {
  replace_manual_price?: boolean;
}

export interface RowChange extends RowEdit {
  operation?: RowOperation;
  /** For an operation on an amount. */
  value?: unknown;
  find?: string;
  replace?: string;
  /** Of the two spec texts: 0, 1, or both. */
  levels?: SpecLevel | SpecLevel[] | 'both';
}

export type SpecLevel = 0 | 1 | 'value1' | 'value2';

export interface RowUpdate extends RowChange {
  row_key: string;
  /** The change may also stand here. */
  patch?: RowChange;
}

/** One change of many rows, which can be undone as a whole. */
export interface RowBatch extends Omit<RowChange, 'operation'> {
  /** `batch` does all that is given of the amounts, then the replacement. */
  operation: RowOperation | 'batch' | 'undo';
  row_keys: string[];
}

export type RowOperation =
  'exclude' | 'include' | 'multiplier' | 'shipping_fee' | 'price' | 'stock' | 'replace';

/** A category that may be the offer's, with the reason in words. */
export interface CategoryRecommendation {
  path: string;
  note?: string;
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
