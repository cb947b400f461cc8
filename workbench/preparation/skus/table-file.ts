import type { Attachment } from '../../../contract/products/attachments.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { readUnchanged } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';
import { attachmentPath, type JobFiles, jobFolder } from '../files/job-files.ts';

/** An attachment with a source table. */
export type TableAttachment = WithFields<Attachment, 'snapshot'>;
/** One that the program has written with the values of the live table. */
export type RefreshedTable = WithFields<TableAttachment, 'relative' | 'at' | 'status' | 'refreshed_from'>;

export function findTable({ preparation }: JobFiles, id: unknown): TableAttachment {
  const attachment = preparation.attachments.find(entry => entry.id === id);
  if (!attachment?.snapshot) throw refuse('请选择已识别关联快照');
  return { ...attachment, snapshot: attachment.snapshot };
}

/** The source table in an attachment. Fails when it isn't the file any more that the seller has added. */
export async function readTable(root: string, { id }: JobFiles, attachment: Attachment): Promise<unknown> {
  const bytes = await readUnchanged(attachmentPath(jobFolder(root, id), attachment), attachment.sha256);
  if (!bytes) throw refuse('来源附件变化，请刷新并审核');
  return parseTable(bytes);
}

/** The JSON of a file. Some programs begin it with a mark for its encoding. */
export function parseTable(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    throw refuse('文件不是UTF-8编码的JSON，请重新导出');
  }
}

/** Whether the live values of a source table were taken over later: its own costs don't count any more. */
export function isOutdated(attachments: Attachment[], id: string): boolean {
  const latest = versionsOf(attachments, id).at(-1);
  return latest !== undefined && latest.id !== id;
}

/** The source table that the seller has added, and then those that were made of it with live values. */
export function versionsOf(attachments: Attachment[], id: string): Attachment[] {
  const firstOf = (id: string): string => {
    const from = attachments.find(table => table.id === id)?.refreshed_from;
    return from ? firstOf(from) : id;
  };
  const first = firstOf(id);
  return attachments.filter(table => firstOf(table.id) === first);
}
