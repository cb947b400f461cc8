import type { DraftForm } from '../../../contract/drafts.ts';
import type { ReadinessResult } from '../../../contract/plan-readiness.ts';
import type { FrozenCategoryRules } from '../../../contract/preparation.ts';
import type { StoreRecord } from '../../../contract/stores.ts';

/** Whether the draft's store and category are settled, and its attributes fit the marketplace's rules. */
export function p2Readiness(_draft: {
  form: DraftForm;
  stores?: StoreRecord[];
  categoryRules?: FrozenCategoryRules | null;
}): ReadinessResult {
  throw new Error('not built yet');
}
