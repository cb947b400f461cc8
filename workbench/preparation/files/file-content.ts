import { extname } from 'node:path';
import type { Attachment, SnapshotSummary } from '../../../contract/attachments.ts';
import { LARGEST_IMAGE } from '../../../contract/drafts.ts';
import { IMAGE_EXTENSIONS } from '../../../contract/image-formats.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { ProductFact } from '../../../contract/preparation.ts';
import { messageOf } from '../../../platform/failure.ts';
import { readLimited } from '../../../platform/files.ts';
import { nativeImage } from '../../../platform/images.ts';
import { refuse } from '../../../platform/refusal.ts';
import { read } from '../../sources/sop-snapshot/index.ts';
import { columns } from '../../sources/sop-source-skus/index.ts';
import { candidateFacts, requireFewFacts } from '../facts.ts';
import { parseTable } from '../skus/table-file.ts';

/** In UTF-16 units. A longer one isn't a fact but a file that was chosen by mistake. */
const LONGEST_FACT = 5000;

/** What a file says about the product. Its facts have to be confirmed by the seller. */
type Content = Pick<Attachment, 'status' | 'error' | 'dimensions' | 'snapshot'> & { facts?: ProductFact[] };

/** Reads a photo, a source table, or a list of facts. A file that can't be read stays, with the reason. */
export async function readContent(
  attachment: Attachment,
  path: string,
  known: readonly ProductFact[],
): Promise<Content> {
  const extension = extname(attachment.name).slice(1).toLowerCase();
  if (extension === 'json') {
    try {
      return readRecord(parseTable(await readLimited(path, LARGEST_IMAGE)), attachment, known);
    } catch (error) {
      return { error: `JSON解析失败：${messageOf(error)}` };
    }
  }
  if (!IMAGE_EXTENSIONS.includes(extension)) return { error: '只能读取图片和JSON文件，这个文件仅作留存' };
  try {
    return { dimensions: await nativeImage.size(path), status: '原图已核验，内容待人工确认' };
  } catch (error) {
    return { error: `图片无法使用：${messageOf(error)}` };
  }
}

function readRecord(content: unknown, { name, sha256 }: Attachment, known: readonly ProductFact[]): Content {
  if (!isRecord(content)) throw refuse('内容不是来源表，也不是商品事实');
  if (isTable(content)) return { snapshot: summary(content), status: '来源表已识别，请选择SPU并核对字段' };
  const facts = candidateFacts(content, `${name} #${sha256}`);
  const long = facts.find(({ value }) => value.length > LONGEST_FACT);
  if (long) throw refuse(`“${long.field}”的内容过长，不能作为商品事实`);
  requireFewFacts([...known, ...facts]);
  return { facts, status: '已解析为候选事实' };
}

function isTable({ spus, skus, SKU, 字段顺序: headers }: Record<string, unknown>): boolean {
  return [
    [spus, skus],
    [SKU, headers],
  ].some(lists => lists.every(Array.isArray));
}

function summary(content: unknown): SnapshotSummary {
  const table = read(content);
  const { spus, spu_source_url, sku_source_url, captured_date } = table;
  return {
    columns: columns(table),
    spus: spus.map(({ code, name, linked_sku_codes }) => ({
      code,
      name,
      sku_count: linked_sku_codes.length,
    })),
    spu_source_url,
    sku_source_url,
    captured_date,
  };
}
