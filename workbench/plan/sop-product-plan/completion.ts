import type { DraftForm } from '../../../contract/drafts.ts';
import type { ImageLayers, PreparationRecord } from '../../../contract/preparation.ts';
import type { PlanCompletion } from '../../../contract/product-plan.ts';

/** `preparation` has its `copy_info`. */
export function productPlanCompletion(
  _preparation: PreparationRecord,
  _form: DraftForm,
  _layers?: Partial<ImageLayers>,
): PlanCompletion {
  throw new Error('not built yet');
}
