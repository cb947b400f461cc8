import type { DraftForm } from '../../../contract/drafts.ts';
import { refuse } from '../../../platform/refusal.ts';
import { saveForm } from '../changes.ts';
import { same } from '../digests.ts';
import type { ProductDraft } from '../record.ts';
import { readDraft, type Services, type Work } from '../work.ts';

/** Saves a result in the draft. It counts only when the draft really has it. */
export async function writeResult(
  work: Pick<Work, 'job' | 'draft'>,
  services: Services,
  form: DraftForm,
): Promise<ProductDraft> {
  if (!same(work.draft.form, form)) await saveForm(services, work, form);
  const draft = await readDraft(services, work.job);
  if (!same(draft.form, form)) throw refuse('填写记录与提交的成果不一致，请核对上架页后重试');
  return draft;
}
