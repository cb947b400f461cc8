/*
 * Answers an upload by decoding its base64 text, reading the workbook and interpreting its sheets,
 * then adds the name and digest of the file as the source.
 */
import { text } from '../../contract/payload.ts';
import type { ProductTemplate, UploadedFile } from '../../contract/products/template.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { refuse } from '../refusal.ts';
import type { Answers } from '../sidecar.ts';
import { readTemplate } from './read.ts';

export const productTemplateCommands = {
  'builder.product_template': readUpload,
} satisfies Answers;

const LARGEST_FILE = 10 * 1024 * 1024;

async function readUpload(file: UploadedFile): Promise<ProductTemplate> {
  const bytes = Buffer.from(text(file, 'data'), 'base64');
  // Counts the decoded bytes, as the base64 text is about a third longer. Checked first, so that a
  // huge file is never opened.
  if (bytes.length > LARGEST_FILE)
    throw refuse('商品资料模板不能超过 10 MB，请删除表里的图片，再上传', 'too_large');
  // Loaded only now, because it would make every start slower.
  const { readWorkbook } = await import('../../platform/workbook/read.ts');
  const source = { name: text(file, 'name'), sha256: bytesDigest(bytes), format: 'xlsx' } as const;
  return { ...readTemplate(await readWorkbook(bytes)), source };
}
