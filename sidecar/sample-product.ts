/*
 * Builds one sample product, a glass box in two shapes, in the forms that readers of source tables
 * expect. SPUS joins each shape with its SKU rows, and the records of both tables are derived from
 * it. SAMPLE_RECORDS, the live table and the snapshot all draw on these records or on SPUS, so
 * codes and links agree between them.
 */
import type { LiveTable, SourceRecords, SourceSnapshot } from '../contract/skus/source-tables.ts';

const BASE = 'NyJbbS3kzaQ1xWsVtUqcLe8fnRd';
const SKU_TABLE = 'tblSampleSkus';
const SPU_TABLE = 'tblSampleSpus';
/**
 * addressOf is hoisted, but it reads BASE, so this line must stay below that constant.
 */
export const SKU_TABLE_URL = addressOf(SKU_TABLE);

/**
 * The codes in SPUS start with the same letters but are written out there, so a change here
 * doesn't reach them.
 */
export const PRODUCT_KEY = 'BXH';
const NAME = '高硼硅玻璃保鲜盒';

/**
 * Read by position when the records are built. Cost, freight and price are in yuan, and the cost
 * is for the whole pack.
 */
type Sku = [size: string, pack: string, cost: number, freight: number, price: number, stock: number];

/**
 * The position of a row makes its SKU code and record id. A row inserted in the middle renumbers
 * those after it, so add new ones at the end.
 */
const SQUARE: Sku[] = [
  ['方形370ml', '1个装', 5.6, 3.2, 15.9, 1200],
  ['方形370ml', '3个装', 16.2, 4.5, 39.9, 800],
  ['方形640ml', '1个装', 7.4, 3.2, 19.9, 1500],
  ['方形640ml', '3个装', 21.5, 4.8, 49.9, 620],
  ['方形1040ml', '1个装', 9.85, 3.6, 25.9, 460],
];
/**
 * The last row has a stock of 0, so BXH-Y-5 is a SKU that is sold out.
 */
const ROUND: Sku[] = [
  ['圆形400ml', '1个装', 5.9, 3.2, 16.9, 980],
  ['圆形400ml', '3个装', 17.1, 4.5, 42.9, 540],
  ['圆形650ml', '1个装', 7.8, 3.2, 20.9, 760],
  ['圆形650ml', '3个装', 22.65, 4.8, 52.9, 300],
  ['圆形950ml', '1个装', 9.3, 3.6, 24.9, 0],
];
const SPUS = [
  { code: 'BXH-F', record_id: 'recSampleF', shape: '方形', skus: SQUARE },
  { code: 'BXH-Y', record_id: 'recSampleY', shape: '圆形', skus: ROUND },
];

/**
 * For example, the second square row becomes record recSampleF2 with the code BXH-F-2, linked to
 * recSampleF. The order of the fields matters too: sampleLiveTable numbers its columns by it.
 */
const SKU_RECORDS = SPUS.flatMap(({ code, record_id, skus }) =>
  skus.map(([size, pack, cost, freight, price, stock], index) => ({
    record_id: `${record_id}${index + 1}`,
    fields: {
      SKU编号: `${code}-${index + 1}`,
      规格说明: size,
      规格名称: pack,
      关联商品: [{ table_id: SPU_TABLE, record_ids: [record_id], text: code, text_arr: [code] }],
      整份成本元: cost,
      快递费成本元: freight,
      源表建议售价元: price,
      库存: stock,
    },
  })),
);

/** What is known about the product, as the facts of a listing. */
const SPU_RECORDS = SPUS.map(({ code, record_id, shape }) => ({
  record_id,
  fields: {
    商品编号: code,
    商品名称: NAME,
    形状: shape,
    材质: '玻璃',
    产地: '江苏',
    适用场景: '家用',
    使用步骤: '清洗擦干后装入食物，扣紧四面锁扣',
    包装清单: '玻璃盒体、带密封圈的盒盖',
  },
}));

/** By the table's id. */
export const SAMPLE_RECORDS = new Map<string, SourceRecords['records']>([
  [SKU_TABLE, SKU_RECORDS],
  [SPU_TABLE, SPU_RECORDS],
]);

export function sampleLiveTable(read_at: string): LiveTable {
  // The columns are read from the first record alone, so all SKU records need the same fields.
  const [record] = SKU_RECORDS;
  return {
    complete: true,
    fields: Object.entries(record?.fields ?? {}).map(([field_name, value], index) => {
      // SKU编号 becomes fld1 with type 1, 关联商品 fld4 with type 18, and 整份成本元 fld5 with type 2.
      return { field_id: `fld${index + 1}`, field_name, type: columnType(value) };
    }),
    records: SKU_RECORDS,
    source: { base: BASE, table_id: SKU_TABLE, schema_revision: 1, read_at },
  };
}

/**
 * Repeats the same records as a snapshot. The linked codes are put together again from code and
 * position, so their pattern must stay equal to the one in SKU_RECORDS.
 */
export function sampleSourceTable(captured_date: string) {
  return {
    name: NAME,
    captured_date,
    capture_method: '飞书多维表格',
    sku_source_url: SKU_TABLE_URL,
    spu_source_url: addressOf(SPU_TABLE),
    source_url: addressOf(SPU_TABLE),
    spus: SPUS.map(({ code, skus }) => ({
      code,
      name: NAME,
      linked_sku_codes: skus.map((_, index) => `${code}-${index + 1}`),
    })),
    skus: SKU_RECORDS.map(({ record_id, fields }) => ({
      code: fields.SKU编号,
      spu: fields.关联商品[0]?.text ?? '',
      source_record_id: record_id,
      source_specification_description: fields.规格说明,
      source_specification_name: fields.规格名称,
      cost_display_yuan: fields.整份成本元,
      freight: fields.快递费成本元,
      suggested_price: fields.源表建议售价元,
      stock: fields.库存,
      fields,
    })),
  } satisfies SourceSnapshot;
}

function addressOf(table: string): string {
  return `https://nuanyu.feishu.cn/base/${BASE}?table=${table}`;
}

/** Feishu has numbers for the types of columns. */
function columnType(value: unknown): number {
  // Whatever is neither a number nor a text counts as 18. Among the sample fields, that is only
  // the array in 关联商品.
  if (typeof value === 'number') return 2;
  return typeof value === 'string' ? 1 : 18;
}
