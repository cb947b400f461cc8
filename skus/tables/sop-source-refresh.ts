import type { SkuMapping } from '../../contract/skus/skus-from-tables.ts';
import {
  type KnownSku,
  type LiveTable,
  type MatchedSku,
  type RefreshProposal,
  SOURCE_FIELD_PREFIX,
  type SourceSku,
  type SourceSnapshot,
} from '../../contract/skus/source-tables.ts';
import { refuse } from '../../platform/refusal.ts';

type LiveRecord = LiveTable['records'][number];
/** What of a SKU the live table says anew. Nothing of it may stay as it was. */
type LiveValues = Required<
  Pick<
    KnownSku,
    | 'identity_key'
    | 'source_record_id'
    | 'fields'
    | 'cost_display_yuan'
    | 'freight'
    | 'suggested_price'
    | 'stock'
  >
>;

const COST = '整份成本元';
const FREIGHT = '快递费成本元';

/**
 * Brings the present values of the live table into a copy of the source table. Every SKU must be found again without
 * doubt, else the whole refresh is refused.
 */
export function prepare(snapshot: SourceSnapshot, fresh: LiveTable): RefreshProposal {
  const { complete, fields, records, source } = fresh;
  if (complete !== true || !Array.isArray(fields) || !Array.isArray(records))
    throw refuse('未取得完整来源字段与记录；旧快照未更新');
  if (!isAddressOf(snapshot.sku_source_url, source)) throw refuse('来源身份变化，旧快照未更新');

  const found = findRecords(snapshot.skus, records);
  const columns = fields.map(field => field.field_name);
  const refreshed: SourceSnapshot = {
    ...snapshot,
    skus: found.map(([sku, record]) => refreshSku(sku, record)),
    source_schema: fields.map(({ field_id, field_name, type }) => ({
      id: field_id,
      name: field_name,
      type,
    })),
    refresh_source: source,
    refreshed_at: source.read_at,
    refresh_table_id: source.table_id,
  };
  return {
    snapshot: structuredClone(refreshed),
    matched: found.map(
      ([sku, record]): MatchedSku => ({
        sku: sku.code,
        spu: sku.spu,
        record_id: record.record_id,
        value1: sku.source_specification_description,
        value2: sku.source_specification_name,
        cost: record.fields[COST] ?? null,
        freight: record.fields[FREIGHT] ?? null,
      }),
    ),
    source,
    proposed_mapping: {
      ...(columns.includes(COST) &&
        ({ cost_field: SOURCE_FIELD_PREFIX + COST } satisfies Partial<SkuMapping>)),
      ...(columns.includes(FREIGHT) &&
        ({ freight_field: SOURCE_FIELD_PREFIX + FREIGHT } satisfies Partial<SkuMapping>)),
    },
  };
}

function isAddressOf(address: string, { base, table_id }: LiveTable['source']): boolean {
  const url = URL.parse(address);
  return url?.pathname === `/base/${base}` && url.searchParams.get('table') === table_id;
}

/** Each SKU with its record. The seller gets all problems at once. */
function findRecords(skus: SourceSku[], records: LiveRecord[]): [SourceSku, LiveRecord][] {
  const byCode = Map.groupBy(records, record => text(record.fields.SKU编号));
  const found = new Map<string, [SourceSku, LiveRecord]>();
  const problems: string[] = [];
  for (const sku of skus) {
    const [record, another] = byCode.get(sku.code) ?? [];
    if (!record) problems.push(`${sku.code}：来源中已没有这条记录`);
    else if (another) problems.push(`${sku.code}：来源记录重复`);
    else if (found.has(record.record_id) || !isRecordOf(sku, record))
      problems.push(`${sku.code}：来源记录、所属SPU或原规格不一致`);
    else found.set(record.record_id, [sku, record]);
  }
  if (problems.length > 0)
    throw refuse(`来源与快照对不上，旧快照未更新，请先核对来源表：${problems.join('；')}`);
  return [...found.values()];
}

function isRecordOf(sku: SourceSku, { record_id, fields }: LiveRecord): boolean {
  return (
    (!sku.source_record_id || sku.source_record_id === record_id) &&
    linkedTexts(fields.关联商品).includes(sku.spu) &&
    text(fields.规格名称) === text(sku.source_specification_name) &&
    text(fields.规格说明) === text(sku.source_specification_description)
  );
}

/** Nothing that the live table doesn't say any more makes a price: a column may have been renamed. */
function refreshSku(sku: SourceSku, { record_id, fields }: LiveRecord): SourceSku {
  const live: LiveValues = {
    identity_key: sku.identity_key || sku.source_record_id || sku.code,
    source_record_id: record_id,
    fields,
    // The new cost is in `fields`.
    cost_display_yuan: null,
    freight: fields[FREIGHT] ?? null,
    suggested_price: fields.源表建议售价元 ?? null,
    stock: fields.库存 ?? null,
  };
  return { ...sku, ...live };
}

/** What a cell says. Formatted text is a list of pieces. */
function text(cell: unknown): string {
  if (!Array.isArray(cell)) return String(cell ?? '').trim();
  return cell.map(piece => (typeof piece === 'string' ? piece : piece?.text)).join('');
}

function linkedTexts(cell: unknown): unknown[] {
  if (!Array.isArray(cell)) return [];
  return cell.flatMap(link => link?.text_arr ?? link?.text).filter(Boolean);
}
