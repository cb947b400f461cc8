import { join, sep } from 'node:path';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type { AcceptedReceipt, ProductionRequest } from '../../../contract/products/orders.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { currentDigest } from '../../../platform/digest.ts';
import { insideFolder } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';

const JOBS = 'runtime/sop-api/jobs';

/** A product's job, as far as its files need it. */
export interface JobFiles {
  id: string;
  preparation: PreparationRecord & { attachments: Attachment[] };
}

/** The folder for everything that a product's job keeps in files: the seller's own, and those that were ordered. */
export function jobFolder(root: string, id: string): string {
  return insideFolder(join(root, JOBS), id);
}

/** Where a producer puts the files for an order. */
export function requestFolder(root: string, jobId: string, requestId: string): string {
  return insideFolder(jobFolder(root, jobId), 'requests', requestId);
}

/** The materials of a listing whose images were delivered with this receipt. */
export function deliveryFolder(root: string, jobId: string, receiptId: string): string {
  return insideFolder(jobFolder(root, jobId), 'delivered', receiptId);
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

/** Where an attachment is in its job's folder. Refuses a place outside, and a link on the way. */
export function attachmentPath(folder: string, attachment: Attachment): string {
  try {
    return insideFolder(folder, attachment.relative ?? '');
  } catch {
    throw attachmentChanged(attachment);
  }
}

/**
 * Fails when one of these attachments isn't the file that the seller has added. Every byte is read. Whoever makes something
 * from files checks those, and no others: a lost one that nobody needs keeps the seller from nothing.
 */
export async function assertAttachmentsUnchanged(
  root: string,
  jobId: string,
  attachments: Attachment[],
): Promise<void> {
  const folder = jobFolder(root, jobId);
  const digests = await Promise.all(
    attachments.map(attachment => currentDigest(attachmentPath(folder, attachment))),
  );
  const changed = attachments.find(({ sha256 }, index) => sha256 !== digests[index]);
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
    if ((await currentDigest(insideFolder(folder, path))) !== sha256)
      throw refuse(`已交付文件发生变化：“${path}”`);
  }
}

export function attachmentChanged({ name }: Attachment) {
  return refuse(`原始附件已变化：“${name}”。请到商品方案的“基础资料”，用“添加照片”重新添加这个文件`);
}
