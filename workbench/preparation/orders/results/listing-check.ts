import { PRODUCTION_MODULES } from '../../../../contract/products/orders.ts';
import type { PreparationStatus } from '../../../../contract/products/preparation.ts';
import { isAdopted } from '../../../../images/plans/planned-product.ts';
import { messageOf } from '../../../../platform/failure.ts';
import { readinessIssues } from '../../readiness.ts';
import type { Preparation, ProductDraft } from '../../record.ts';
import type { Services, Work } from '../../work.ts';

/**
 * With the last of its results, the listing of an adopted plan is complete. So it is checked, and the seller learns what is
 * left to do. Whatever comes of that, the results are accepted.
 */
export async function checkComplete(work: Work, services: Services, draft: ProductDraft): Promise<void> {
  const { job, persist } = work;
  const { preparation } = job;
  const { operation_plan: plan } = preparation;
  if (!plan || !isAdopted(plan) || !hasAllResults(preparation)) return;
  const note = (status: PreparationStatus, reasons: string[]) => {
    preparation.status = status;
    plan.execution_status = status;
    plan.error = [...new Set(reasons)].join('；') || undefined;
  };
  try {
    const issues = readinessIssues(job, draft, true);
    if (issues.length > 0)
      note(
        '预检需处理',
        issues.map(({ message }) => message),
      );
    else {
      const { revision: _, ...checked } = await services.checkListing(job, draft.revision);
      Object.assign(job, checked);
      const { ok, errors, warnings } = checked.check;
      note(ok ? '预检通过' : '预检需处理', [...errors, ...warnings]);
    }
  } catch (error) {
    note('预检未完成', [messageOf(error)]);
  }
  // When this can't be stored, the seller still sees the results, and checks the listing by going on with it.
  await persist().catch(() => {});
}

function hasAllResults({ requests }: Preparation): boolean {
  const completed = Object.values(requests).filter(({ state }) => state === 'completed');
  return PRODUCTION_MODULES.every(module => completed.some(order => order.module === module));
}
