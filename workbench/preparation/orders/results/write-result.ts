import type { DraftForm } from '../../../../contract/listings/drafts.ts';
import type { ProductionRequest } from '../../../../contract/products/orders.ts';
import { same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { saveForm } from '../../changes.ts';
import { effectiveDigest, moduleInputDigest } from '../../outdated-results.ts';
import type { ProductDraft, ProductJob } from '../../record.ts';
import { readDraft, type Services, type Work } from '../../work.ts';

/** Fails when the product isn't the one any more that a result was ordered for. */
export function requireCurrent(job: ProductJob, draft: ProductDraft, request: ProductionRequest): void {
  if (request.state === 'stale' || effectiveDigest(request) !== moduleInputDigest(job, draft, request.module))
    throw refuse('回执已过期，不能覆盖当前资料');
}

/** Saves a result in the draft. It counts only when the draft really has it. */
export async function writeResult(
  work: Pick<Work, 'job' | 'draft'>,
  services: Services,
  form: DraftForm,
): Promise<ProductDraft> {
  if (!same(work.draft.form, form)) await saveForm(services, work, form);
  const draft = await readDraft(services, work.job);
  if (!same(draft.form, form)) throw refuse('填写记录与提交的成果不一致，请核对商品填写页后重试');
  return draft;
}
