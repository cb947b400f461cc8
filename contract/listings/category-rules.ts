import type { DraftAttribute } from './drafts.ts';

/** Something that the marketplace asks about the products of a category. */
export interface AttributeDefinition {
  name: string;
  type: 'text' | 'select' | 'multi_select';
  required: boolean;
  important: boolean;
  options: string[];
  /** The marketplace takes no value that isn't among the options. */
  options_complete: boolean;
  /** The marketplace searches its values instead of listing them. */
  search: boolean;
  /** Several values, separated by "、". */
  multiple: boolean;
  /** Any value is taken. */
  free: boolean;
}

export interface AttributeSchema {
  fields: AttributeDefinition[];
  /** Where the definitions come from, in words. */
  sources: string[];
  warnings: string[];
  /** The definitions were read from the marketplace. */
  platform?: boolean;
  /** They are the marketplace's rules for this store and category. */
  platform_rules?: boolean;
  /** Don't compare the category with that of the source product. */
  skip_source_check?: boolean;
  /** After a read from the marketplace: the names of the category's levels there. */
  category_path?: string[];
}

/** After a read from the marketplace: whose rules they are, and how long they hold. */
export interface PlatformRules extends AttributeSchema {
  /** `searchable` is the same as `search`. */
  fields: (AttributeDefinition & { searchable: boolean })[];
  store_id: string;
  /** The three levels of the request. `category_path` has the marketplace's names for them. */
  category: string[];
  category_path: string[];
  category_id: string;
  category_identity_source: 'internal_catalog';
  category_name: string;
  source: 'store_browser';
  rule_version: string;
  rules_hash: string;
  cache_schema_version: 1;
  cache_status: 'fresh' | 'cached';
  rule_changes: Record<string, unknown>;
  /** Unix seconds, as the two below. */
  captured_at: number;
  fetched_at: number;
  expires_at: number;
  page_url: string;
  goods_id: string;
}

export interface AttributeRequest {
  /** The three levels, empty texts included. */
  categories: string[];
  store_id?: string;
  /** Read the rules from the marketplace. */
  read_platform?: boolean;
  /** Read them again, even when the last ones are still valid. */
  force_refresh?: boolean;
  /** For a product that has no draft yet. */
  product_plan?: boolean;
  source_goods_id?: string;
  source_attributes?: DraftAttribute[];
}

export interface SpecOptionsRequest {
  store_id: string;
  categories: string[];
  refresh_platform?: boolean;
}

/** What the two values of a SKU may stand for in a category. */
export interface SpecOptions {
  complete: boolean;
  names: string[];
  /** Where the names come from, in words. */
  source: string;
  source_kind: string;
  max_dimensions: number;
  /** Unix seconds. */
  captured_at: number;
  expires_at: number;
}

/** Asks a model to fill in attributes from what is known about a product. */
export interface AttributeFillRequest {
  id: string;
  revision: number;
  model_id?: string;
  context: {
    store_id: string;
    category: string[];
    fields: AttributeDefinition[];
    evidence: { id: string; field: string; value: string; confirmed: true }[];
    /** Fill in again what was filled in before. */
    refill: boolean;
  };
}

export interface AttributeSuggestion {
  name: string;
  value: string;
  /** The id of the fact that says so. */
  evidence_id: string;
  /** For a value of the marketplace's own list: what was searched for, and what was found. */
  search_term?: string;
  platform_candidate?: string;
}
