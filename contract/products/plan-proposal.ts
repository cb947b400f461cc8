import type { SpecOptions } from '../listings/category-rules.ts';
import type { DraftAttribute, DraftSku } from '../listings/drafts.ts';
import type { ImageAnalysis, PlanScope, ProductPlan, ReferenceStrategy } from './plan.ts';
import type { FrozenCategoryRules, ProductFact } from './preparation.ts';

/** Asks a model for the plan of a product, or for a part of it. */
export interface PlanOrder {
  /** Of the draft, as the revision. */
  id: string;
  revision: number;
  model_id?: string;
  /** What the seller wants, in words. */
  content: string;
  /** For a single text. Otherwise it is in the context. */
  scope?: PlanScope;
  context: PlanContext;
}

/** What a model is told about a product. */
export interface PlanContext extends Partial<PlanFacts>, Partial<TextFacts> {
  scope: PlanScope;
  name: string;
  source: unknown;
  /** Only confirmed ones. */
  facts: ProductFact[];
  attachments: { id: string; name: string; dimensions?: object; role?: string }[];
  skus: Pick<DraftSku, 'id' | 'code' | 'value1' | 'value2' | 'price' | 'stock'>[];
  /** What there is already. */
  previous: unknown;
}

/** What it is told only for a plan. */
export interface PlanFacts {
  reference_strategy: ReferenceStrategy;
  competitor_reference: object | null;
  reference_bindings: object[];
  /** The photos, as data URLs. */
  image_references: { id: string; data_url: string }[];
  originals: object | null;
  platform: unknown;
  category_rules: FrozenCategoryRules | null;
  spec_type_options: Partial<SpecOptions>;
  attributes: DraftAttribute[];
  allowed_selling_points: Pick<ProductFact, 'id' | 'field' | 'value'>[];
  prohibited_claims: object;
}

/** What it is told only for a single text. */
export interface TextFacts {
  original_title: string;
  original_description: string | undefined;
  direction: string;
  image_analysis: ImageAnalysis | null;
  benchmark_reference: object | null;
}

/** Nothing in it is trusted: it comes from a model. */
export interface PlanProposal {
  plan: ProductPlan & { spec_names?: { dimension: string; name: string }[] };
  model?: string;
  review_issues?: string[];
  rule_words?: unknown;
  visual_reference_ids?: string[];
  image_analysis?: ImageAnalysis | null;
  reference_review?: object | null;
}
