import type { DraftSku } from '../../contract/listings/drafts.ts';
import type { SkuMapping } from '../../contract/skus/skus-from-tables.ts';
import type { SourceSku, SourceSnapshot, SourceSpu } from '../../contract/skus/source-tables.ts';

/** A source table for tests. Its SKUs belong to the first SPU unless they name another one. */
export function testTable(skus: Partial<SourceSku>[], spus: Partial<SourceSpu>[] = [{}]): SourceSnapshot {
  const complete = skus.map((sku, index): SourceSku => {
    const number = index + 1;
    return {
      code: `S${number}`,
      spu: 'P1',
      source_record_id: `rec${number}`,
      source_specification_description: '白色',
      source_specification_name: `${number}个装`,
      cost_display_yuan: 12.5,
      freight: 3,
      ...sku,
    };
  });
  return {
    sku_source_url: 'https://example.feishu.cn/base/bas1?table=tbl1',
    spu_source_url: 'https://example.feishu.cn/base/bas1?table=tbl2',
    spus: spus.map((spu, index) => {
      const code = `P${index + 1}`;
      const own = complete.filter(sku => sku.spu === code);
      return { code, name: '保温杯', linked_sku_codes: own.map(sku => sku.code), ...spu };
    }),
    skus: complete,
  };
}

/** How SKUs are made from the table: with its two specifications, and a price for each unit. */
export const TEST_MAPPING: SkuMapping = {
  value1: 'source_specification_description',
  value2: 'source_specification_name',
  freight_field: 'freight',
  unit_mode: 'same',
  confirmed: true,
};

/** The product that gets the SKUs of the table. */
export function testProduct(skus: DraftSku[] = []) {
  return {
    job: { id: 'job1', code: '草稿-A1' },
    current: { form: { skus } },
    attachment: { id: 'file1', sha256: 'f1' },
  };
}
