import type { DraftForm } from '../../contract/listings/drafts.ts';
import { same } from '../../platform/digest.ts';
import { refresh } from '../plan/p6-product-plan-dependencies.ts';
import { remainingInput } from './orders/order-contents.ts';
import { effectiveDigest, inputDigests } from './outdated-results.ts';
import { plannedProduct } from './planned-images.ts';
import { normalizedDraft, type ProductDraft, type ProductJob } from './record.ts';
import { noteListed } from './texts-typed-in-listing.ts';
import { readDraft, type Services, type Work } from './work.ts';

/** Stores a change of the product or of its draft. The draft is the one after the change. */
export async function changed({ job, persist }: Work, draft: ProductDraft): Promise<void> {
  markChanged(job, draft);
  await persist();
}

/** What was confirmed, checked or ordered for the earlier product doesn't hold any more. */
export function markChanged(job: ProductJob, draft: ProductDraft): void {
  const { preparation } = job;
  refresh(plannedProduct(job, draft));
  preparation.revision += 1;
  forgetCheck(job);
  preparation.confirmed = null;
  preparation.status = '待确认';
  preparation.execution_readiness = null;

  const digestOf = inputDigests(job, draft);
  for (const request of Object.values(preparation.requests)) {
    if (request.state === 'stale' || effectiveDigest(request) === digestOf(request.module)) continue;
    request.state = 'stale';
    request.input = remainingInput(request);
  }
}

/** What was found when the listing was last checked doesn't hold any more. */
export function forgetCheck(job: ProductJob): void {
  const { preparation } = job;
  const { operation_plan: plan, status } = preparation;
  // The check has told the same in both places.
  if (plan?.execution_status && plan.execution_status === status) {
    plan.execution_status = undefined;
    plan.error = undefined;
    preparation.status = '待确认';
  }
  job.checked_digest = undefined;
  job.state = 'editing';
  job.error = null;
}

/** Saves a form in the product's draft. When only the answer was lost, the draft shows that it was saved. */
export async function saveForm(
  services: Services,
  { job, draft }: Pick<Work, 'job' | 'draft'>,
  form: DraftForm,
): Promise<ProductDraft> {
  const { id, revision } = draft;
  try {
    const saved = normalizedDraft(await services.invoke('builder.save', { id, revision, form }));
    noteListed(job.preparation, saved.form);
    return saved;
  } catch (error) {
    const current = await readDraft(services, job).catch(() => undefined);
    if (
      current &&
      current.revision > revision &&
      same(current.form, normalizedDraft({ ...draft, form }).form)
    )
      return current;
    throw error;
  }
}
