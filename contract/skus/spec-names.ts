import type { SkuDimension } from './texts.ts';

/** How the SKUs of a listing are told apart on the marketplace. */
export interface SkuPlan {
  schema_version: 1;
  dimensions: PlannedDimension[];
  /** One for each SKU of the draft, in the draft's order. */
  combinations: SkuCombination[];
  rule_evidence: SkuRuleEvidence;
}

export interface PlannedDimension {
  /** The field of the draft: "spec1", "spec2" and so on. */
  dimension: string;
  spec_type: string;
  /** What the marketplace shows. */
  spec_name: string;
  spec_values: string[];
  decision: {
    original_name: string;
    ai_suggested_name: string;
    /** The same value as `spec_name`. */
    final_name: string;
    source: NameSource | 'original';
  };
}

export const NAME_SOURCES = ['ai', 'manual', 'restore_original'] as const;
export type NameSource = (typeof NAME_SOURCES)[number];

export interface SkuCombination {
  sku_id: string;
  sku_code: string | null;
  price: number | null;
  inventory_policy: { source: 'store_default' } | { source: 'sku_stock'; stock: number };
  spec_values: string[];
  /** What the buyer reads. */
  sale_content: string;
  image_plan_ids: string[];
  /** From 0. */
  position: number;
}

/** The marketplace's rules that the names were checked against. */
export interface SkuRuleEvidence {
  store_id: string;
  category: unknown[];
  category_id: unknown;
  category_path: unknown[];
  rule_hash: string;
  /** The kinds of values that the seller has chosen among the marketplace's own. */
  spec_types: string[];
  /** "current_builder" when the draft's own texts count, not those of the plan. */
  sku_source: string;
  source_kind: string;
  captured_at: number | null;
  /** Unix seconds. */
  expires_at: number | null;
  max_dimensions: number | null;
  /** Whether the marketplace's names are known. Otherwise nobody can change one. */
  complete: boolean;
  allowed_names: string[];
}

/** What is known of the marketplace's rules when a plan is made. */
export interface SkuRuleOptions
  extends Partial<Omit<SkuRuleEvidence, 'store_id' | 'category' | 'allowed_names'>> {
  names?: string[];
}

/** A SKU's texts as they were planned. */
export type SkuTextRow = { id: string } & Partial<Record<SkuDimension, string>>;

/** What a plan calls its specs until it has a store, which offers names of its own. Nobody can adopt it without any. */
export const NAMES_WITHOUT_STORE: readonly string[] = ['规格', '数量'];
