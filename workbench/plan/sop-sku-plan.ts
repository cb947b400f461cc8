import type { DraftForm } from '../../contract/drafts.ts';
import type { ImageSlot } from '../../contract/image-suite.ts';
import type { NameSource, SkuPlan, SkuRuleOptions, SkuTextRow } from '../../contract/sku-plan.ts';

/** What the SKUs of a plan are made from. */
export interface SkuPlanParts {
  form: DraftForm;
  /** The texts of the plan. A SKU without a row has those of the draft. */
  rows?: SkuTextRow[];
  images?: ImageSlot[];
  item_code?: string;
}

export function build(_parts: SkuPlanParts, _options?: SkuRuleOptions): SkuPlan {
  throw new Error('not built yet');
}

/** The plan for SKUs or images that have changed. The names that were decided stay, and so do the rules that they rest on. */
export function rebuild(_plan: SkuPlan, _parts: SkuPlanParts): SkuPlan {
  throw new Error('not built yet');
}

export function setNames(_plan: SkuPlan, _names: unknown, _source: NameSource): SkuPlan {
  throw new Error('not built yet');
}

export function verify(_plan: SkuPlan, _parts: SkuPlanParts, _options?: { requireRule?: boolean }): true {
  throw new Error('not built yet');
}
