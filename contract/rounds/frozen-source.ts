import type { SellingPoint } from '../images/planned-image.ts';
import type { DraftSku } from '../listings/drafts.ts';
import type { PlannedSkuText } from '../products/plan.ts';
import type { ProductFact } from '../products/preparation.ts';
import type { LengthCheck, SkuTextRules } from '../skus/sop-sku-limits.ts';
import type {
  CopyClaim,
  SkuCopyRow,
  SkuCopyRule,
  SkuTextRepair,
  SkuValues,
  WordsPosition,
} from '../skus/texts.ts';

/**
 * What a prepared product lends its rounds: the facts, texts and prices that the seller has confirmed. Only the host makes it.
 * Each digest is the canonical one, so a record that was changed on its way is refused.
 */
export interface SourceCapture {
  contract: 'multi-link-freeze-source-v1';
  feishu_parent_record_id: string;
  source_job_id: string;
  builder_id: string;
  producer_digests: { title_input_v3: string; sku_input_v2: string };
  title: TitleInput;
  sku: SkuInput;
}

/** By these, a receiver sees that nothing was changed on the way (`platform/source-digests.ts`). */
export interface SourceDigests {
  facts_digest: string;
  sku_digest: string;
  /** Of everything but the three digests. */
  snapshot_digest: string;
}

export interface FrozenFact
  extends Pick<ProductFact, 'id' | 'field' | 'value' | 'source'>,
    Partial<Pick<ProductFact, 'requires' | 'sku_ids'>> {
  source_id?: string;
  source_revision?: unknown;
}

export interface FactSource {
  fact_id: string;
  source_id: string;
  source_revision: unknown;
}

/** The product as its seller has confirmed it. */
export interface SourceOrigin {
  source_job_id: string;
  source_builder_id: string;
  adopted_state: 'adopted';
  plan_revision: number;
  adopted_at: string;
  preparation_revision: number;
  builder_revision: number;
  category: string[];
}

/** What the titles of a round may rest on. */
export interface TitleInput extends SourceOrigin, SourceDigests {
  contract: 'title-input-v3';
  /** The ids of its origin once more. */
  job_id: string;
  builder_id: string;
  title: string;
  confirmed_facts: { fact_id: string; concept: string; confirmed: true }[];
  fact_sources: (FactSource & { source: string })[];
  sku: TitleSku[];
  facts: FrozenFact[];
  selling_points: SellingPoint[];
  /** The same rows as `sku`. */
  skus: TitleSku[];
  sku_copy: PlannedSkuText[];
  /** The facts that say what the product is. Each title names one of them. */
  critical_concepts: string[];
  critical_concept_details: { id: string; text: string; source: 'confirmed_fact'; fact_id: string }[];
}

export interface TitleSku extends SkuValues {
  code: string;
  source_sku_code?: string;
}

/** The SKUs of a round, with the prices, stocks and images that no text can change. */
export interface SkuInput extends SourceOrigin, SourceDigests {
  contract: 'sku-input-v2';
  specs: string[];
  sku_text_rules: SkuTextRules | null;
  facts: FrozenFact[];
  fact_sources: FactSource[];
  adopted_sku_copy: PlannedSkuText[];
  skus: FrozenSku[];
}

export type HardFields = Pick<DraftSku, 'code' | 'price' | 'stock' | 'image'> & { source_sku_code: string };
export interface FrozenSku extends SkuValues, HardFields {}

export function frozenSku(sku: DraftSku): FrozenSku {
  const { id, code, source_sku_code = '', value1, value2 = '', price, stock, image } = sku;
  return { id, code, source_sku_code, value1, value2, price, stock, image };
}

/** SKU texts as they would be with some words around them, and that nothing else has changed. */
export interface SkuRulesPreview {
  rows: SkuCopyRow[];
  claims: CopyClaim[];
  length_check: LengthCheck;
  warnings: string[];
  repairs: SkuTextRepair[];
  provenance: SkuPreviewProvenance;
}

export interface SkuPreviewProvenance {
  contract: 'sku-rules-preview-v1';
  source_digest: string;
  /** Of the preparation. */
  source_revision: number;
  facts_digest: string;
  sku_digest: string;
  rules_digest: string;
  first_failure_point: null;
  rules: SkuCopyRule[];
  rows: {
    id: string;
    hard_fields: HardFields;
    original: Pick<SkuValues, 'value1' | 'value2'>;
    result: Pick<SkuValues, 'value1' | 'value2'>;
    operations: (Pick<SkuCopyRule, 'dimension' | 'prefix' | 'suffix'> & { mode: WordsPosition })[];
  }[];
}

/** Asks the host for such a preview of a frozen source. */
export interface SkuPreviewRequest {
  mode?: undefined;
  request_id: string;
  source: SkuInput;
  operations: SkuCopyRule[];
  /** How long the texts may be in each of the stores. */
  store_rules?: SkuTextRules | Record<string, SkuTextRules> | null;
}
