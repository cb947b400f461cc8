import { join } from 'node:path';
import type { Attachment } from '../../contract/preparation.ts';
import { digestImages, type KnownDigests } from '../../platform/digest.ts';
import { insideFolder } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';

/** The files that belong to a product's job. */
export interface JobFiles {
  id: string;
  preparation: { attachments: Attachment[] };
}

/** The folder for everything that a product's job keeps in files: the seller's own, and those that were ordered. */
export function jobFolder(root: string, id: string): string {
  return insideFolder(join(root, 'runtime/sop-api/jobs'), id);
}

/** Where a producer puts the files for an order. */
export function requestFolder(root: string, jobId: string, requestId: string): string {
  return insideFolder(jobFolder(root, jobId), 'requests', requestId);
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

function attachmentChanged({ name }: Attachment) {
  return refuse(`原始附件已变化：${name}`);
}
