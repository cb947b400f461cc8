/*
 * Lists the SKUs of the form with their first texts beside the present ones, and their price and
 * stock. It only reads: the rows are built anew from the form and the preparation in each render.
 * The preview uses the same two helpers for a SKU's identity and its pair of texts, so both tables
 * write them alike.
 */
import { Table, type TableProps } from 'antd';
import { memo } from 'react';
import type { DraftForm, DraftSku } from '../../../contract/listings/drafts.ts';
import { isPrice } from '../../../contract/money.ts';
import { USUAL_STOCK } from '../../../contract/skus/new-sku.ts';
import { firstValues } from '../../../contract/skus/original-texts.ts';
import type { SkuValues } from '../../../contract/skus/texts.ts';
import type { SkuCopyJob } from './product.ts';

interface Props extends Pick<SkuCopyJob, 'preparation'> {
  form: DraftForm;
}

interface Row {
  id: string;
  number: number;
  sku: DraftSku;
  original: string;
  current: string;
}

/**
 * Stock falls back to the usual one only when it is null or undefined, so a stock of 0 is shown as
 * 0.
 */
const COLUMNS: TableProps<Row>['columns'] = [
  {
    title: 'SKU',
    width: 110,
    render: (_, { sku, number }) => <SkuIdentity sku={sku} number={number} />,
  },
  { title: '原规格', dataIndex: 'original' },
  {
    title: '现在的规格',
    // Compares the joined texts, so a difference in either value is enough to lose the class.
    render: (_, { original, current }) => (
      <span className={current === original ? 'sku-copy-same' : undefined}>{current}</span>
    ),
  },
  {
    title: '价格（元）',
    width: 100,
    align: 'right',
    // The check comes first because `toFixed` needs a number. Anything else is shown as a dash.
    render: (_, { sku }) => (isPrice(sku.price) ? sku.price.toFixed(2) : '—'),
  },
  { title: '库存', width: 80, align: 'right', render: (_, { sku }) => sku.stock ?? USUAL_STOCK },
];

/** What the SKUs were called at first, and what they are called now. */
export const OriginalTexts = memo(({ preparation, form }: Props) => {
  const originals = firstValues(preparation, form);
  // A SKU without a recorded original stands in for itself and so counts as unchanged. The number
  // is its place in the form, counted from 1.
  const rows = (form.skus ?? []).map((sku, index): Row => {
    return {
      id: sku.id,
      number: index + 1,
      sku,
      original: pairText(originals[sku.id] ?? sku),
      current: pairText(sku),
    };
  });
  return (
    <section aria-label="SKU原始基线">
      <h3>SKU原始基线与当前结果</h3>
      <Table
        size="small"
        rowKey="id"
        pagination={false}
        scroll={rows.length > 5 ? { y: 200 } : undefined}
        columns={COLUMNS}
        dataSource={rows}
      />
    </section>
  );
});

/** The number that the SKU has in the table of all SKUs, and its code. */
export function SkuIdentity({ sku, number }: { sku: DraftSku; number: number }) {
  // An empty source code falls through to the SKU's own code. With neither, only the number is
  // shown.
  const code = sku.source_sku_code || sku.code;
  return (
    <span title={sku.id}>
      {number}
      {code && <small className="sku-copy-code">{code}</small>}
    </span>
  );
}

/** Both texts of a SKU. An empty one is named, unless the SKUs have only one. */
export function pairText({ value1, value2 }: Pick<SkuValues, 'value1' | 'value2'>): string {
  // '红' and '' give '红', '' and 'L' give '空 / L', and two empty texts give '空'.
  return [value1 || '空', value2].filter(Boolean).join(' / ');
}
