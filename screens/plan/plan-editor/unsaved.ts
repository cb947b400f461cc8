import { same } from '../../kit/merge-changes.ts';
import { saveDraft } from '../images/edit-planned-images.ts';
import type { OpenProduct, PlannedJob, UnsavedInput } from '../open-product/index.ts';
import { INPUT_NAMES } from '../open-product/leave-question.ts';
import { unsavedTexts } from '../steps-before-adoption.ts';
import type { Editor, EditorPart } from './editor.ts';
import { marketingSlots } from './images/marketing-form.ts';
import type { Steps } from './next-step.ts';
import { shownPlan } from './shown-plan.ts';
import { currentSkus, specsOf } from './sku/sku-plan.ts';

/** Where an input is saved. */
export function saveRowId(input: keyof UnsavedInput): string {
  return `plan-editor-save-${input}`;
}

/**
 * Keeps what the seller has chosen until they save it, and drops it when it is `saved` already. Saving shows its outcome
 * at the place with the same name.
 */
export function keep<Key extends keyof UnsavedInput>(
  product: OpenProduct,
  key: Key,
  chosen: UnsavedInput[Key],
  saved?: UnsavedInput[Key],
): void {
  product.tell(key, null);
  product.keepInput({ [key]: same(chosen, saved) ? undefined : chosen });
}

type ByRow = 'sale_contents' | 'store_styles';

/** The same for one row of several. */
export function keepRow<Key extends ByRow, Row extends NonNullable<UnsavedInput[Key]>[string]>(
  product: OpenProduct,
  key: Key,
  id: string,
  chosen?: Row,
  saved?: Row,
): void {
  const { [id]: _, ...others } = product.state().unsaved[key] ?? {};
  const rows = same(chosen, saved) ? others : { ...others, [id]: chosen };
  keep(product, key, rows as UnsavedInput[Key], {} as UnsavedInput[Key]);
}

/** The plan would be adopted without what the seller has typed or chosen. */
export function unsavedStep({ product, job, state, open, navigate }: Editor): Steps | undefined {
  const texts = unsavedTexts(state.unsaved);
  if (texts) return { hint: texts, main: { label: '去保存文案', take: () => navigate('plan-copy') } };
  if (state.unsaved.image_draft) {
    // The page of the images says why it hasn't worked.
    const save = async () => (await saveDraft(product)) || navigate('plan-images');
    return { hint: '图片规划改过，还没有保存', main: { label: '保存图片规划', take: save } };
  }
  const found = unsavedPlace({ job, unsaved: state.unsaved });
  if (!found) return undefined;
  const { part, input } = found;
  return {
    hint: `${INPUT_NAMES[input]}改过，还没有保存`,
    main: { label: '去保存', take: () => open(part, saveRowId(input)) },
  };
}

type Shown = { job: Pick<PlannedJob, 'form' | 'preparation'>; unsaved: UnsavedInput };

/** Where the seller has chosen something in the plan editor and not saved it. */
export function unsavedPlace({
  job,
  unsaved,
}: Shown): { part: EditorPart; input: keyof UnsavedInput } | undefined {
  const { plan, isUnderReview } = shownPlan(job);
  if (!plan || !isUnderReview) return undefined;
  const { form, preparation } = job;
  const { final_title = plan.title, sale_contents } = unsaved;
  if (final_title !== plan.title) return { part: 'contents', input: 'final_title' };
  const hasNames = specsOf(plan, form, unsaved).some(({ name, savedName }) => name !== savedName);
  const hasTexts =
    sale_contents && currentSkus(plan, form, unsaved).some(({ text, savedText }) => text !== savedText);
  if (hasNames || hasTexts) return { part: 'sku', input: 'sale_contents' };
  // Otherwise these choices aren't on screen any more.
  if (preparation.operation_plan?.image_draft?.image_plan_id) return undefined;
  if (unsaved.detail_images) return { part: 'images', input: 'detail_images' };
  const hasMarketing = unsaved.marketing_image !== undefined && marketingSlots(plan).length > 0;
  return hasMarketing ? { part: 'images', input: 'marketing_image' } : undefined;
}
