/*
 * Compares pricing a few SPUs from a large source table with parsing the JSON of that table. The
 * table is built once and turned into text. From then on, `snapshot` links the two measured steps:
 * each parse replaces it, and pricing reads whatever the latest parse left there. The ratio
 * therefore relates to the size of the same text.
 */
import type { SourceSku, SourceSnapshot } from '../contract/skus/source-tables.ts';
import { matrix } from '../skus/tables/sop-source-skus/index.ts';
import { medianRatio } from './median-ratio.ts';

const ROUNDS = 101;
const SPUS = Array.from({ length: 200 }, (_, index) => `SPU-${1000 + index}`);
/**
 * With 200 SPUs this makes a table of 2000 SKUs, of which the ten chosen SPUs have 100.
 */
const SKUS_OF_SPU = 10;
/** Together they have as many SKUs as a product can have. */
const CHOSEN = SPUS.slice(0, 10);

/** The time to check the largest source table and to price a hundred of its SKUs ÷ the time to parse its text. */
export function skuMatrixFigure(): Promise<number> {
  const text = JSON.stringify(largestTable());
  // Parsed once up front, so pricing has a table even if it is measured first.
  let snapshot: unknown = JSON.parse(text);
  const parse = () =>
    timed(() => {
      // Keeping the result gives the next pricing new objects, so anything remembered by object
      // identity can't shorten it.
      snapshot = JSON.parse(text);
    });
  const price = () => timed(() => pricedRows(snapshot));
  // Pricing is the numerator: 2 means that it takes twice as long as parsing.
  return medianRatio(ROUNDS, price, parse);
}

/**
 * `work` has to be synchronous. A promise from it isn't awaited, so its time would end as soon as
 * it was returned.
 */
async function timed(work: () => unknown): Promise<number> {
  const began = performance.now();
  work();
  return performance.now() - began;
}

function pricedRows(snapshot: unknown): void {
  const { ready, conflicts, pricing_errors } = matrix({
    snapshot,
    spu_codes: CHOSEN,
    job: { id: 'job', code: 'SP-0001' },
    current: { form: {} },
    attachment: { id: 'table', sha256: '' },
    mapping: {
      value1: ['spu_code', 'fields.颜色'],
      value2: 'source_specification_name',
      cost_field: 'fields.整份成本元',
      freight_field: 'fields.快递费成本元',
      unit_mode: 'same',
      scope_review: true,
      confirmed: true,
    },
    pricing: { mode: 'source_plus', confirmed: true, multiplier: '1.35' },
  });
  // A refused table may take less time than a priced one, so it stops the measurement and shows
  // its reasons.
  if (!ready) throw new Error([...conflicts, ...pricing_errors].join('\n'));
}

function largestTable(): SourceSnapshot {
  const skus = SPUS.flatMap(spu => Array.from({ length: SKUS_OF_SPU }, (_, index) => tableSku(spu, index)));
  return {
    name: '保温杯',
    captured_date: '2026-03-02',
    capture_method: '飞书多维表格',
    sku_source_url: 'https://example.feishu.cn/base/bascnA1b2C3d4E5f6?table=tblSku0001&view=vewAll',
    spu_source_url: 'https://example.feishu.cn/base/bascnA1b2C3d4E5f6?table=tblSpu0001&view=vewAll',
    spus: SPUS.map(code => ({
      code,
      name: '316不锈钢保温杯',
      category: '餐饮具/杯子/保温杯',
      material: '316不锈钢',
      linked_sku_codes: skus.filter(sku => sku.spu === code).map(sku => sku.code),
    })),
    skus,
  };
}

/** A SKU as it is after its costs were read from the live table. */
function tableSku(spu: string, index: number): SourceSku {
  // Unique in the table, as in "SPU-1000-7". The record id and the identity key are built from it,
  // so they are unique too.
  const code = `${spu}-${index}`;
  // The ten indexes give ten different pairs of colour and pack size. Index 7 has 7 % 5 = 2, so it
  // is 墨绿 in a pack of 2, and its cost is 18.65 × 2 = 37.3.
  const [color, pieces] = [['米白', '雾蓝', '墨绿', '浅粉', '炭黑'][index % 5], index < 5 ? 1 : 2];
  const description = '500ml';
  const name = `${pieces}个装 带盖 ${color}`;
  return {
    code,
    business_code: `BW500-${code}`,
    spu,
    source_record_id: `rec${code}`,
    identity_key: `rec${code}`,
    source_specification_description: description,
    source_specification_name: name,
    cost_display_yuan: null,
    freight: 3.2,
    suggested_price: 39.9,
    stock: 1200,
    image: `https://example.feishu.cn/file/boxcn${code}`,
    fields: {
      SKU编号: [{ text: code, type: 'text' }],
      规格说明: [{ text: description, type: 'text' }],
      规格名称: [{ text: name, type: 'text' }],
      关联商品: [{ record_ids: [`rec${spu}`], table_id: 'tblSpu0001', text: spu, text_arr: [spu] }],
      颜色: color,
      容量ml: 500,
      包装数量: pieces,
      整份成本元: 18.65 * pieces,
      快递费成本元: 3.2,
      供应商: '永康市杯具厂',
      更新时间: 1772409600000,
    },
  };
}
