/*
 * Turns a snapshot of unknown form into a source table whose SKU codes are unique and whose SPUs
 * link only to their own SKUs, or refuses it with a message that names the faulty record. An
 * export is converted first and then passes the same checks as any other table: outline, size,
 * codes, links. Codes are compared as texts throughout, and a table with numeric codes is copied
 * with text codes at the very end.
 */
import { isRecord } from '../../../contract/payload.ts';
import type { KnownSku, SourceSku, SourceSnapshot } from '../../../contract/skus/source-tables.ts';
import { refuse } from '../../../platform/refusal.ts';

const MOST_SPUS = 200;
const MOST_SKUS = 2000;

/**
 * The stock column 库存 is not among these, so an export may lack it.
 */
const REQUIRED_HEADERS = [
  'SKU编号',
  '业务编号',
  'SPU编号',
  '容量ml',
  '包装数量',
  '带盖状态',
  '整份成本元',
  '快递费成本元',
  '源表建议售价元',
];
const LID_STATES: unknown[] = ['带盖', '无盖'];

/** A single table with Chinese headers. Each row is a list of cells in the order of the headers. */
interface TableExport {
  字段顺序: unknown[];
  SKU: unknown[];
  [key: string]: unknown;
}

/**
 * Checks a source table. It can also be the export of a single table, which gets the form of a source table first.
 * Amounts and stocks are checked when a price is calculated.
 */
export function read(snapshot: unknown): SourceSnapshot {
  const source = isTableExport(snapshot) ? fromExport(snapshot) : snapshot;
  // This also catches an export without its table addresses, because the conversion turns a
  // missing address into ''.
  if (!hasOutline(source)) throw refuse('来源快照缺少SPU、SKU列表或来源表地址，请重新导出', 400);
  const { spus, skus } = source;
  if (spus.length > MOST_SPUS || skus.length > MOST_SKUS)
    throw refuse(`来源快照过大，最多${MOST_SPUS}个SPU、${MOST_SKUS}个SKU`, 400);

  // The SPU code that each SKU names, by the SKU's code. The links are checked against it below.
  const owners = new Map<string, string>();
  for (const [index, sku] of skus.entries()) {
    const code = codeOf(sku);
    // Codes are compared as texts, so 1001 and '1001' are duplicates.
    if (!code || owners.has(code)) throw refuse(`来源SKU业务编号缺失或重复：${recordName(index, code)}`, 400);
    owners.set(code, codeText(sku.spu));
  }
  for (const [index, spu] of spus.entries()) {
    const code = codeOf(spu);
    if (!code || !isDistinctList(spu.linked_sku_codes))
      throw refuse(`来源SPU编号缺失，或关联的SKU有误或重复：${recordName(index, code)}`, 400);
  }
  // Needs both loops above: all owners must be known, and no SPU code may be empty, or it would
  // match SKUs that name no SPU. If SPU 0 links 1-0, the owner is 1 and the link is refused. A SKU
  // that no SPU links is accepted.
  for (const { code, linked_sku_codes } of spus) {
    const strangers = linked_sku_codes.filter(linked => owners.get(codeText(linked)) !== codeText(code));
    if (strangers.length > 0)
      throw refuse(`来源SPU“${code}”关联的SKU不存在，或属于其他SPU：${strangers.join('、')}`, 400);
  }
  const codes: unknown[] = [
    ...spus.flatMap(spu => [spu.code, ...spu.linked_sku_codes]),
    ...skus.flatMap(sku => [sku.code, sku.spu]),
  ];
  return codes.some(code => typeof code === 'number') ? withTextCodes(source) : source;
}

/** Some tables have numbers as codes. Everything else compares codes as texts. */
function withTextCodes(source: SourceSnapshot): SourceSnapshot {
  return {
    ...source,
    spus: source.spus.map((spu): typeof spu => ({
      ...spu,
      code: codeText(spu.code),
      linked_sku_codes: spu.linked_sku_codes.map(codeText),
    })),
    skus: source.skus.map(sku => {
      const codes: Pick<KnownSku, 'code' | 'spu'> = { code: codeText(sku.code), spu: codeText(sku.spu) };
      return { ...sku, ...codes };
    }),
  };
}

function isTableExport(value: unknown): value is TableExport {
  return isRecord(value) && Array.isArray(value.SKU) && Array.isArray(value.字段顺序);
}

function fromExport(table: TableExport): SourceSnapshot {
  const headers = table.字段顺序.map(asText);
  const missing = REQUIRED_HEADERS.filter(header => !headers.includes(header));
  // Lists each later occurrence: in A, B, A the last column finds its header at 0, which is below
  // 2. Of two equal headers, only the last cell would survive in the fields of a row.
  const repeated = headers.filter((header, column) => headers.indexOf(header) < column);
  if (missing.length + repeated.length > 0)
    throw refuse(`来源表头缺失或重复，需明确字段映射：${[...missing, ...repeated].join('、')}`, 400);
  const name = asText(table.商品);
  const skus = table.SKU.map((row, index) => skuOfRow(headers, row, index));
  // Groups keep the order of their first rows. Rows without an SPU form a group with an empty
  // code, which read then refuses.
  const spus = [...Map.groupBy(skus, sku => sku.spu)].map(([code, own]) => ({
    code,
    name,
    linked_sku_codes: own.map(sku => sku.code),
  }));
  return {
    name,
    captured_date: asText(table.采集日期),
    capture_method: asText(table.采集方式),
    sku_source_url: asText(table.SKU明细表),
    spu_source_url: asText(table.SPU明细表),
    source_url: asText(table.来源表),
    source_note: asText(table.来源记录ID),
    spus,
    skus,
  };
}

function skuOfRow(headers: string[], row: unknown, index: number): SourceSku {
  // With a cell too few or too many, values could land under the wrong header.
  if (!Array.isArray(row) || row.length !== headers.length)
    throw refuse(`来源行与表头列数不一致：${recordName(index)}`, 400);
  const fields: Record<string, unknown> = Object.fromEntries(
    headers.map((header, column) => [header, row[column]]),
  );
  const { 容量ml: capacity, 包装数量: pieces, 带盖状态: lid } = fields;
  // Number.isFinite and Number.isSafeInteger don't convert, so the text '500' is refused. A
  // capacity may be a fraction, a piece count may not.
  const isValid =
    LID_STATES.includes(lid) &&
    Number.isFinite(capacity) &&
    Number(capacity) > 0 &&
    Number.isSafeInteger(pieces) &&
    Number(pieces) >= 1;
  if (!isValid) throw refuse(`来源容量、装数或盖型无效：${recordName(index, asText(fields.SKU编号))}`, 400);
  // Capacity 500, 50 pieces and 带盖 give “500ml” and “50个装 带盖”. Amounts keep the type they have in
  // the cell, and a stock of 0 stays 0.
  const sku: Required<Omit<KnownSku, 'identity_key'>> = {
    code: asText(fields.SKU编号),
    business_code: asText(fields.业务编号),
    spu: asText(fields.SPU编号),
    source_record_id: null,
    source_specification_description: `${capacity}ml`,
    source_specification_name: `${pieces}个装 ${lid}`,
    cost_display_yuan: fields.整份成本元,
    freight: fields.快递费成本元,
    suggested_price: fields.源表建议售价元,
    stock: fields.库存 ?? null,
    fields,
  };
  return sku;
}

/** The entries of both lists are not checked yet. */
function hasOutline(value: unknown): value is SourceSnapshot {
  return (
    isRecord(value) &&
    Array.isArray(value.spus) &&
    Array.isArray(value.skus) &&
    isFilled(value.sku_source_url) &&
    isFilled(value.spu_source_url)
  );
}

/** How the seller finds a row: headers don't count, and the code may be what is wrong. */
function recordName(index: number, code = ''): string {
  // Index 2 with code B-3 gives 第3条记录（B-3）; an empty code drops the brackets too.
  return `第${index + 1}条记录${code && `（${code}）`}`;
}

/** Empty when there is none. */
function codeOf(entry: unknown): string {
  return isRecord(entry) ? codeText(entry.code) : '';
}

function codeText(code: unknown): string {
  // 7 becomes '7', while 0 and other types count as no code.
  return typeof code === 'string' || (typeof code === 'number' && code !== 0) ? String(code) : '';
}

function isDistinctList(list: unknown): boolean {
  // An empty list passes: an SPU may have no SKUs.
  return Array.isArray(list) && new Set(list).size === list.length;
}

function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}

function asText(value: unknown): string {
  // Only null and undefined become empty; unlike in codeText, 0 gives '0'.
  return String(value ?? '');
}
