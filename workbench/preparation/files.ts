import { join, sep } from 'node:path';
import type { AcceptedReceipt, Attachment, ProductionRequest } from '../../contract/preparation.ts';
import { digestImages, type KnownDigests } from '../../platform/digest.ts';
import { insideFolder } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';

const JOBS = 'runtime/sop-api/jobs';

/** The files that belong to a product's job. */
export interface JobFiles {
  id: string;
  preparation: { attachments: Attachment[] };
}

/** The folder for everything that a product's job keeps in files: the seller's own, and those that were ordered. */
export function jobFolder(root: string, id: string): string {
  return insideFolder(join(root, JOBS), id);
}

/** Where a producer puts the files for an order. */
export function requestFolder(root: string, jobId: string, requestId: string): string {
  return insideFolder(jobFolder(root, jobId), 'requests', requestId);
}

/** An order with the paths that its files have now. The seller may have moved the project folder since it was opened. */
export function presentRequest(root: string, request: ProductionRequest): ProductionRequest {
  const { id, job_id, output_directory } = request;
  const before = output_directory.slice(0, -join(JOBS, job_id, 'requests', id).length);
  const now = root + sep;
  if (before === now) return request;
  return JSON.parse(JSON.stringify(request), (_key, value) =>
    typeof value === 'string' && value.startsWith(before) ? now + value.slice(before.length) : value,
  );
}

/** Where an attachment is. Refuses a place outside the job's folder, and a link on the way. */
export function attachmentPath(root: string, jobId: string, { relative = '' }: Attachment): string {
  return insideFolder(jobFolder(root, jobId), relative);
}

/**
 * Fails when an attachment isn't the file that the seller has added. With the digests that are known, only files that
 * look changed are read. Without them, every byte is.
 */
export async function assertAttachmentsUnchanged(
  root: string,
  { id, preparation: { attachments } }: JobFiles,
  known?: KnownDigests,
): Promise<void> {
  const digests = await Promise.all(
    attachments.map(async attachment => {
      try {
        return await digestImages([attachmentPath(root, id, attachment)], known);
      } catch {
        return [];
      }
    }),
  );
  const changed = attachments.find(({ sha256 }, index) => sha256 !== digests[index]?.[0]);
  if (changed) throw attachmentChanged(changed);
}

/** Fails when a delivered image isn't the one that was accepted. Every byte is read. */
export async function assertDeliveryUnchanged(
  root: string,
  jobId: string,
  { request_id, assets }: Pick<AcceptedReceipt, 'request_id' | 'assets'>,
): Promise<void> {
  const folder = requestFolder(root, jobId, request_id);
  for (const { path, sha256 } of assets) {
    const [digest] = await digestImages([insideFolder(folder, path)]).catch(() => []);
    if (digest !== sha256) throw refuse(`已交付文件发生变化：${path}`);
  }
}

function attachmentChanged({ name }: Attachment) {
  return refuse(`原始附件已变化：${name}`);
}
