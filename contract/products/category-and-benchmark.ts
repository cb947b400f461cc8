import type { ProductReference } from './marketplace-product.ts';

/** The categories that a model proposes for a product, and the one that the seller has adopted. */
export interface ProductClassification {
  version: 1;
  kind: 'PRODUCT';
  recommended_category: CategoryCandidate | null;
  alternative_categories: CategoryCandidate[];
  /** The next two are the same. A new proposal leaves them as they are. */
  current_adopted_category: CategoryCandidate | null;
  current_adopted: CategoryCandidate | null;
  adopted_at?: string;
  candidates: CategoryCandidate[];
  evidence_summary: string;
  source_refs: string[];
  updated_at: string;
  /** Of what the model was told about the product. */
  request_digest: string;
}

export interface CategoryCandidate {
  id: string;
  name: string;
  /** The levels, from the top. */
  path: string[];
  reason: string;
  evidence: string[];
  source_refs: string[];
}

/** What a model is told about a product when it proposes a category. */
export interface ClassificationContext {
  name: string;
  source: string;
  title: string;
  description: string;
  facts: { id: string; field: string; value: string; source: string }[];
  sku: { id: string; value1: string; value2: string; code: string }[];
  raw_source_summary: string;
  attachments: { id: string; name: string; sha256: string; dimensions: object | null }[];
  /** What a reason can refer to. */
  evidence_sources: { id: string; kind: string; summary: string }[];
}

/** Asks a model for the category of a product. */
export interface ClassificationOrder {
  /** Of the draft, as the revision. */
  id: string;
  revision: number;
  context: ClassificationContext;
  /** What a product is like that the seller measures the own one by. */
  comparator: BenchmarkReference['categories'] | null;
}

/** The parts of somebody else's product page that the seller can learn from. */
export const TEN = [
  'title_metadata_reference',
  'title_keyword_reference',
  'selling_point_reference',
  'selling_point_evidence_reference',
  'scene_audience_reference',
  'description_structure_reference',
  'hero_visual_reference',
  'detail_visual_reference',
  'sku_visual_reference',
  'video_reference',
] as const;
export type BenchmarkCategory = (typeof TEN)[number];

/** A product page that the seller measures the own listing by. Nothing of it is true of the seller's product. */
export type BenchmarkReference = ReadyBenchmark | FailedBenchmark;

export interface ReadyBenchmark extends Benchmark {
  status: 'ready';
  source: ProductReference['source'];
  /** Which parts are used for what. */
  routing: Record<BenchmarkUse, BenchmarkCategory[]>;
  /** Of the categories. */
  digest: string;
}

/** The page couldn't be read. */
export interface FailedBenchmark extends Benchmark {
  status: 'failed';
  error: string;
  last_successful_profile?: ReadyBenchmark;
}

interface Benchmark {
  version: 1;
  kind: 'benchmark_reference_profile';
  url: string;
  permissions: { read: boolean; store: true; derive_product_category: boolean; copy_hard_facts: false };
  categories: Record<BenchmarkCategory, BenchmarkEntry>;
}

export type BenchmarkUse =
  'classification' | 'title' | 'selling_points' | 'description' | 'hero' | 'detail' | 'sku' | 'video';

export interface BenchmarkEntry {
  /** Of a "metadata_only" part, only a text or a number of images is known. */
  status: 'unavailable' | 'metadata_only' | 'reference';
  items: Record<string, string | number>[];
  source_refs: string[];
  /** A direction may be followed, but no words may be taken over. */
  permission: 'reference_only' | 'reference_direction_only';
  reason?: string;
}
