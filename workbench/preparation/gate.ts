import { refuse } from '../../platform/refusal.ts';
import { assertAttachmentsUnchanged } from './files/index.ts';
import { restoreMaterials } from './production/receipts/materials.ts';
import { readinessIssues } from './readiness.ts';
import type { ProductJob } from './record.ts';
import { readDraft, type Services } from './work.ts';

/** Fails with all reasons why the listing can't be published yet. Every byte of the product's files is read. */
export async function requirePublishable(services: Services, job: ProductJob): Promise<void> {
  const draft = await readDraft(services, job);
  await assertAttachmentsUnchanged(services.root, job);
  const issues = readinessIssues(job, draft, true);
  if (issues.length > 0) throw refuse(issues.map(({ field, message }) => `${field}：${message}`).join('；'));
  await restoreMaterials(services.root, job, draft);
}
