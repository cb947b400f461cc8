import { extname } from 'node:path';
import { imageFormat } from '../../../contract/images/formats.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { Attachment, SnapshotSummary } from '../../../contract/products/attachments.ts';
import type { ProductFact } from '../../../contract/products/preparation.ts';
import { readPhoto, UnusableFile } from '../../../platform/photo.ts';
import { Refusal, refuse } from '../../../platform/refusal.ts';
import { read } from '../../../skus/tables/sop-snapshot/index.ts';
import { columns } from '../../../skus/tables/sop-source-skus/index.ts';
import { candidateFacts, requireFewFacts } from '../facts.ts';
import { parseTable } from '../skus/table-file.ts';

/** In UTF-16 units. A longer one isn't a fact but a file that was chosen by mistake. */
const LONGEST_FACT = 5000;

/** What a file says about the product. Its facts have to be confirmed by the seller. */
export interface FileContent
  extends Required<Pick<Attachment, 'status'>>,
    Pick<Attachment, 'dimensions' | 'snapshot'> {
  /** For the product's own copy, without the dot: a photo's name may be that of another format. */
  extension: string;
  facts?: ProductFact[];
}

/** A file's bytes with the name that the seller knows. */
export interface NamedBytes extends Pick<Attachment, 'name' | 'sha256'> {
  bytes: Buffer;
}

/** Reads a photo, a source table, or a list of facts. Refuses any other file. */
export async function readContent(file: NamedBytes, known: readonly ProductFact[]): Promise<FileContent> {
  const { name, bytes } = file;
  if (extname(name).toLowerCase() === '.json' && !imageFormat(bytes)) return readRecord(file, known);
  const { format, dimensions } = await readPhoto(bytes, `“${name}”`);
  const [extension = ''] = format.extensions;
  return { extension, dimensions, status: '原图已核验，内容待人工确认' };
}

function readRecord({ name, sha256, bytes }: NamedBytes, known: readonly ProductFact[]): FileContent {
  const extension = 'json';
  try {
    const content = parseTable(bytes);
    if (isRecord(content) && isTable(content))
      return { extension, snapshot: summary(content), status: '来源表已读取，请选择商品' };
    const facts = isRecord(content) ? candidateFacts(content, `${name} #${sha256}`) : [];
    if (facts.length === 0) throw refuse('这个文件里没有商品资料，请换一个文件');
    const long = facts.find(({ value }) => value.length > LONGEST_FACT);
    if (long) throw refuse(`“${long.field}”的内容过长，不能作为商品事实，请缩短后再添加`);
    requireFewFacts([...known, ...facts]);
    return { extension, facts, status: '已解析为候选事实' };
  } catch (error) {
    throw error instanceof Refusal ? new UnusableFile(`“${name}”`, `无法使用：${error.message}`) : error;
  }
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
    spus: spus.map(({ code, name, linked_sku_codes }): SnapshotSummary['spus'][number] => ({
      code,
      name,
      sku_count: linked_sku_codes.length,
    })),
    spu_source_url,
    sku_source_url,
    captured_date,
  };
}
