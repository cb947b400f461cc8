import { refuse } from '../../platform/refusal.ts';
import { holds, inputDigests } from './digests.ts';
import { assertAttachmentsUnchanged, assertDeliveryUnchanged } from './files.ts';
import { readinessIssues } from './readiness.ts';
import type { ProductJob } from './record.ts';
import { readDraft, type Services } from './work.ts';

/** Fails with all reasons why the listing can't be published yet. Every byte of the product's files is read. */
export async function requirePublishable(services: Services, job: ProductJob): Promise<void> {
  const draft = await readDraft(services, job);
  await assertAttachmentsUnchanged(services.root, job);
  const digestOf = inputDigests(job, draft);
  const issues = readinessIssues(job, draft, true, digestOf);
  if (issues.length > 0) throw refuse(issues.map(({ field, message }) => `${field}：${message}`).join('；'));

  const { receipts, requests } = job.preparation;
  for (const receipt of Object.values(receipts)) {
    const request = requests[receipt.request_id];
    if (request && holds(request, draft, digestOf))
      await assertDeliveryUnchanged(services.root, job.id, receipt);
  }
}
