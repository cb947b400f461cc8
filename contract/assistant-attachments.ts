import { LARGEST_ATTACHMENT_MB, LARGEST_ATTACHMENTS_MB, MEGABYTE, MOST_ATTACHMENTS } from './limits.ts';

/** The files that can be sent with an instruction, by their extensions. */
export const assistantAttachmentAccept: readonly string[] = [
  ...['png', 'jpg', 'jpeg', 'webp'],
  ...['txt', 'md', 'csv', 'json', 'log', 'docx', 'xlsx', 'pdf'],
];

interface SizedFile {
  name: string;
  /** In bytes. */
  size: number;
}

/** Refuses files that can't be sent with an instruction, together with those that are already there. */
export function checkAttachmentLimits(current: readonly SizedFile[], added: readonly SizedFile[]): void {
  const all = [...current, ...added];
  if (all.length > MOST_ATTACHMENTS) throw new Error(`最多添加 ${MOST_ATTACHMENTS} 个附件`);
  for (const { name, size } of all) {
    if (!size) throw new Error(`“${name}”是空文件，请换一个`);
    if (size > LARGEST_ATTACHMENT_MB * MEGABYTE)
      throw new Error(`“${name}”超过 ${LARGEST_ATTACHMENT_MB} MB，请换一个小的文件`);
  }
  const total = all.reduce((sum, { size }) => sum + size, 0);
  if (total > LARGEST_ATTACHMENTS_MB * MEGABYTE)
    throw new Error(`附件一共不能超过 ${LARGEST_ATTACHMENTS_MB} MB`);
  const refused = added.find(({ name }) => !assistantAttachmentAccept.includes(extensionOf(name)));
  if (refused)
    throw new Error(
      `“${refused.name}”不能添加。可以添加图片、文本、PDF、Word 文档（docx）和 Excel 表格（xlsx）`,
    );
}

/** In lower case and without the dot. Empty when the name has none. */
export function extensionOf(name: string): string {
  return /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? '';
}
