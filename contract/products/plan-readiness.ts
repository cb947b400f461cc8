import type { ExecutionPolicy, OrderedImageType } from './plan.ts';

/** Whether everything that a plan relies on is settled. */
export interface ReadinessResult {
  execution_ready: boolean;
  /** What stands in the way. Without one, the plan can be carried out. */
  blocking_items: BlockingItem[];
  warnings: string[];
  /** What the result rests on. */
  rule_evidence: RuleEvidence;
}

export interface RuleEvidence extends Partial<PlatformEvidence>, ImageEvidence {
  images?: ImageEvidence;
  policy?: Pick<
    ExecutionPolicy,
    'publish_mode' | 'retry_policy' | 'inventory_policy' | 'exception_policy'
  > | null;
}

/** The marketplace's rules as they were read. They were digested then. */
export interface PlatformEvidence {
  source: string[];
  source_kind: string;
  platform: boolean;
  store_id: string;
  category: string[];
  category_name: string;
  /** The same value as `category`. */
  category_path: string[];
  category_id: string | null;
  rule_version: string | null;
  captured_at: number | '';
  fetched_at: number | null;
  page_url: string;
  goods_id: string;
  fields_hash: string | undefined;
  rule_hash: string | undefined;
}

export interface ImageEvidence {
  image_generation?: boolean;
  image_types?: OrderedImageType[];
  source_image_count?: number;
  planned_image_count?: number;
}

export interface BlockingItem {
  code: string;
  section: ReadinessSection;
  field: string;
  reason: string;
  /** What the seller has to do. */
  user_action: string;
}

export type ReadinessSection =
  'store' | 'category' | 'attributes' | 'sku' | 'images' | 'title' | 'execution_policy' | 'facts' | 'copy';

/** The result of a check that the seller has asked for, with what it was made for. */
export interface ReadinessPreview extends ReadinessResult {
  builder_revision: number;
  preparation_revision: number;
  plan_revision: number;
  checked_at: string;
}

/** How far a version of a plan has come on its way to its adoption. Each change of the plan begins a new one. */
export interface ExecutionReadyPlan {
  schema_version: 1;
  plan_version_id: string;
  state: ExecutionState;
  readiness: ReadinessResult;
  /** Where the version comes from. */
  provenance: PlanProvenance;
  product_plan_only?: true;
}

export const EXECUTION_STATES = [
  'draft',
  'ready_checking',
  'execution_ready',
  'adopted',
  'legacy_adopted',
] as const;
export type ExecutionState = (typeof EXECUTION_STATES)[number];

export interface PlanProvenance {
  source: string;
  facts?: string;
  generated_by?: string;
  legacy_adopted?: boolean;
  product_plan_only?: true;
}
