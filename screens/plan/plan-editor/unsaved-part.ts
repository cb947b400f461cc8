import type { PlannedJob, ProductState } from '../open-product/index.ts';
import type { EditorPart } from './editor.ts';
import { marketingSlots } from './image-recipes/t1-form.ts';
import { shownPlan } from './shown-plan.ts';
import { currentSkus, specsOf } from './sku-plan/sku-plan.ts';

type Shown = Pick<ProductState, 'unsaved'> & { job: Pick<PlannedJob, 'form' | 'preparation'> };

/** The ids of the places where the seller saves what they have chosen. */
export const SAVE_FIELDS = {
  sku: 'plan-editor-save-sku',
  details: 'plan-editor-save-details',
  marketing: 'plan-editor-save-marketing',
} as const;

/** Where the seller has chosen something and not saved it. Adopted now, the plan would lack it. */
export function unsavedPart({ job, unsaved }: Shown): { part: EditorPart; field: string } | undefined {
  const { plan, isUnderReview } = shownPlan(job);
  if (!plan || !isUnderReview) return undefined;
  const { form, preparation } = job;
  const hasNames = specsOf(plan, form, unsaved).some(({ name, savedName }) => name !== savedName);
  const hasTexts =
    unsaved.sale_contents !== undefined &&
    currentSkus(plan, form, unsaved).some(({ text, savedText }) => text !== savedText);
  if (hasNames || hasTexts) return { part: 'sku', field: SAVE_FIELDS.sku };
  // Otherwise these choices aren't on screen any more.
  if (preparation.operation_plan?.image_draft?.image_plan_id) return undefined;
  if (unsaved.detail_images) return { part: 'images', field: SAVE_FIELDS.details };
  const hasMarketing = unsaved.marketing_image !== undefined && marketingSlots(plan).length > 0;
  return hasMarketing ? { part: 'images', field: SAVE_FIELDS.marketing } : undefined;
}
