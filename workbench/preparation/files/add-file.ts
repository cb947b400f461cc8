import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { MOST_PRODUCT_FILES } from '../../../contract/limits.ts';
import type { Attachment } from '../../../contract/products/attachments.ts';
import type { WithFields } from '../../../contract/with-fields.ts';
import { bytesDigest, currentDigest } from '../../../platform/digest.ts';
import { insideFolder, replaceFile } from '../../../platform/files.ts';
import { readChosenFile, UnusableFile } from '../../../platform/photo.ts';
import type { Preparation } from '../record.ts';
import type { Services, Work } from '../work.ts';
import { type FileContent, type NamedBytes, readContent } from './file-content.ts';
import { jobFolder } from './job-files.ts';

/** A file that the product can use. */
export interface UsableFile extends NamedBytes {
  /** Where the seller has it. */
  source_path?: string;
  content: FileContent;
}

interface KeptFile {
  attachment: Attachment;
  /** Where a new file was copied to. Undefined when the product has the file already. */
  copy?: string;
  /** "restored" when only the product's own copy was lost or damaged. */
  outcome: 'added' | 'restored' | 'known';
}

/** Reads a file for the product. Refuses one that it can't use. */
export async function readFile(
  source_path: string,
  { attachments, facts }: Preparation,
): Promise<UsableFile> {
  const name = basename(source_path);
  const subject = `“${name}”`;
  const bytes = await readChosenFile(source_path, subject);
  const file = { name, sha256: bytesDigest(bytes), bytes };
  const held = attachments.filter(holdsPlace);
  const isKnown = held.some(({ sha256 }) => sha256 === file.sha256);
  // The product has the facts of a known file already.
  const content = await readContent(file, isKnown ? [] : facts);
  if (!isKnown && held.length >= MOST_PRODUCT_FILES)
    throw new UnusableFile(subject, `放不下了，一个商品最多 ${MOST_PRODUCT_FILES} 个文件`);
  return { ...file, source_path, content };
}

/**
 * The seller can't remove files. So those don't count that the program has written itself, and those that earlier versions
 * have kept although nothing can be made from them.
 */
function holdsPlace({ error, refreshed_from }: Attachment): boolean {
  return !error && !refreshed_from;
}

/** Adds a file to the product. One that it has already isn't added again, whatever its name is. */
export async function keepFile(
  { job, body }: Pick<Work, 'job' | 'body'>,
  { root }: Pick<Services, 'root'>,
  { name, sha256, bytes, source_path, content }: UsableFile,
): Promise<KeptFile> {
  const { attachments, facts } = job.preparation;
  const { extension, facts: found = [], ...learned } = content;
  const known = attachments.find(attachment => attachment.sha256 === sha256);
  const isHeld = known !== undefined && holdsPlace(known);
  const attachment: Attachment = known ?? { id: randomUUID(), name, sha256 };
  if (!known && body.role === 'style_reference') {
    attachment.role = body.role;
    attachment.sku_ids = [];
  }
  // Earlier versions have named copies like the seller's files. A page shows no JPEG that is called .heic.
  if (!isHeld) attachment.relative = `inputs/${attachment.id}.${extension}`;
  const copy = insideFolder(jobFolder(root, job.id), attachment.relative ?? '');
  const isIntact = (await currentDigest(copy)) === sha256;
  if (!isIntact) await replaceFile(copy, bytes);
  const at = new Date().toISOString();
  if (isHeld) {
    // By the new time, pages notice that the file is there again.
    if (!isIntact) known.at = at;
    return { attachment, outcome: isIntact ? 'known' : 'restored' };
  }
  const kept: WithFields<Partial<Attachment>, 'name' | 'at' | 'error'> = {
    name,
    source_path,
    at,
    error: '',
    ...learned,
  };
  Object.assign(attachment, kept);
  if (!known) attachments.push(attachment);
  facts.push(...found);
  return { attachment, copy: known ? undefined : copy, outcome: 'added' };
}

/** The same in one step, for a file that has to be there. */
export async function addFile(work: Work, services: Services, path: string): Promise<KeptFile> {
  return keepFile(work, services, await readFile(path, work.job.preparation));
}
