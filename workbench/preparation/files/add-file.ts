import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import type { Attachment } from '../../../contract/attachments.ts';
import { LARGEST_IMAGE } from '../../../contract/drafts.ts';
import { currentDigest, fileDigests } from '../../../platform/digest.ts';
import { insideFolder, removeIfPresent, replaceFile } from '../../../platform/files.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { Preparation } from '../record.ts';
import type { Services, Work } from '../work.ts';
import { readContent } from './file-content.ts';
import { attachmentPath, jobFolder } from './index.ts';

export const MOST_ATTACHMENTS = 30;

interface AddedFile {
  attachment: Attachment;
  /** Where a new file was copied to. Undefined when the product has the file already. */
  copy?: string;
  /** Whether anything about the product has changed. */
  hasNews: boolean;
}

/** Adds a file to the product. One that it has already isn't added again, whatever its name is. */
export async function addFile(
  { job, body }: Work,
  { root, known }: Services,
  file: string,
): Promise<AddedFile> {
  const { preparation } = job;
  const { attachments } = preparation;
  const name = basename(file);
  const found = await stat(file).catch(() => undefined);
  if (!found?.isFile() || found.size > LARGEST_IMAGE) throw refuse('原始附件超过20MB或不是文件', 400);
  const [sha256 = ''] = await fileDigests([file]);
  const present = attachments.find(attachment => attachment.sha256 === sha256);
  if (present) {
    const copy = attachmentPath(jobFolder(root, job.id), present);
    await repairCopy(copy, file, sha256);
    if (!present.error) return { attachment: present, hasNews: false };
    // Its facts may have been too many then, or its name said that it is something else.
    present.name = name;
    return { attachment: present, hasNews: await takeContent(preparation, present, copy) };
  }
  if (attachments.length >= MOST_ATTACHMENTS)
    throw refuse(`每个商品最多${MOST_ATTACHMENTS}个附件，没有添加：“${name}”`, 400);

  const id = randomUUID();
  const relative = `inputs/${id}${extname(name).toLowerCase()}`;
  const attachment: Attachment = {
    id,
    name,
    relative,
    sha256,
    source_path: file,
    at: new Date().toISOString(),
    status: '待人工核对',
    error: '',
    ...(body.role === 'style_reference' && { role: body.role, sku_ids: [] }),
  };
  const copy = insideFolder(jobFolder(root, job.id), relative);
  // The id is new, so this replaces nothing.
  await replaceFile(copy, createReadStream(file));
  if ((await currentDigest(copy, known)) !== sha256) {
    await removeIfPresent(copy);
    throw refuse(`文件在读取时发生变化，请重新添加：“${name}”`);
  }
  await takeContent(preparation, attachment, copy);
  attachments.push(attachment);
  return { attachment, copy, hasNews: true };
}

/** Takes over what a file says about the product. Returns whether the file could be read. */
async function takeContent(
  { facts }: Pick<Preparation, 'facts'>,
  attachment: Attachment,
  path: string,
): Promise<boolean> {
  const { facts: found = [], ...content } = await readContent(attachment, path, facts);
  Object.assign(attachment, { error: '' }, content);
  facts.push(...found);
  return !attachment.error;
}

/** The product's own copy may be lost or damaged. Then nothing can be done with the product until the file is added again. */
async function repairCopy(copy: string, file: string, sha256: string): Promise<void> {
  if ((await currentDigest(copy)) !== sha256) await replaceFile(copy, createReadStream(file));
}
