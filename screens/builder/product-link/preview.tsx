/*
 * Shows what a read product would bring, with a table of its SKUs and the button that takes it
 * over. The component changes nothing in the draft itself: the button runs fill, which the parent
 * supplies. The facts are worked out anew from the preview with each render, and the one effect
 * scrolls them into view after mounting.
 */
import { Alert, Table, type TableProps } from 'antd';
import { useEffect, useRef } from 'react';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { BuilderLinkPreview } from '../../../contract/listings/link-preview.ts';
import { amountText } from '../../../contract/money.ts';
import { builderImageCategories } from '../../../contract/readiness/index.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { RunButton } from '../../kit/actions/index.ts';

interface Props {
  preview: BuilderLinkPreview;
  editable: boolean;
  /** Asks first when something would be lost. */
  fill(): Promise<void>;
}

/** Main images, detail images and those of SKUs. A product page has no others. */
const CATEGORIES = builderImageCategories.slice(0, 3);

/** What the listing would get from the product, before anything of it changes. */
export function LinkPreview({ preview, editable, fill }: Props) {
  const { form, source_id, source_goods_id, assets, warnings } = preview;
  const { title, category1, category2, category3, skus = [] } = form;
  // A category without images is still listed, with 0 张.
  const images = CATEGORIES.map(({ value, label }) => {
    const count = assets.filter(({ category }) => category === value).length;
    return `${label} ${count} 张`;
  });
  // The keys are the labels on the page, in this order. Missing category levels are skipped, so a
  // first and third level are joined by a single arrow, and the fallback text needs all three to
  // be empty.
  const facts = {
    类目: [category1, category2, category3].filter(Boolean).join(' → ') || '待在店铺平台确认',
    SKU: `${skus.length} 个`,
    图片: images.join(' · '),
  };
  const place = useRef<HTMLDivElement>(null);
  // The button may be below the window. A seller who has gone on to another card stays there.
  useEffect(() => {
    const card = place.current?.closest('.link-card');
    // When the focus has left the card or fallen back to the body, contains gives false and the
    // page does not move.
    if (card?.contains(document.activeElement)) place.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  // The table shows five SKUs a page, and the pager stays hidden while they fit on one.
  return (
    <div className="link-preview">
      <div ref={place} className="link-facts">
        <h3>{title || source_id}</h3>
        <p className="hint">来源商品 {source_goods_id}</p>
        <dl>
          {Object.entries(facts).map(([name, fact]) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{fact}</dd>
            </div>
          ))}
        </dl>
        {warnings.length > 0 && (
          <Alert type="warning" showIcon title="请核对售价与资料" description={warnings.join(' ')} />
        )}
        <RunButton uiRole="primary" disabled={!editable} run={fill}>
          确认使用这些资料
        </RunButton>
      </div>
      <Table<DraftSku>
        size="small"
        rowKey="id"
        columns={columnsOf(form)}
        dataSource={skus}
        pagination={{ pageSize: 5, size: 'small', hideOnSinglePage: true, showSizeChanger: false }}
      />
    </div>
  );
}

/**
 * Builds the columns from the whole list of SKUs, because the second column and the text for a
 * blank value depend on more than one row.
 */
function columnsOf({ spec1, spec2, skus = [] }: BuilderLinkPreview['form']): TableProps<DraftSku>['columns'] {
  // One SKU with a second value is enough for the column, even when spec2 has no name.
  const hasSecond = Boolean(spec2) || skus.some(({ value2 }) => value2);
  return [
    {
      title: spec1 || '规格一',
      dataIndex: 'value1',
      // A blank value in a lone SKU gets the label of a SKU without values. Among several SKUs it
      // is shown as a dash.
      render: (value: string) => value || (skus.length === 1 ? skuLabel({}) : '—'),
    },
    ...(hasSecond ? [{ title: spec2 || '规格二', dataIndex: 'value2' }] : []),
    {
      title: '价格（元）',
      dataIndex: 'price',
      align: 'right',
      // Null alone becomes a dash; a price of 0 would be shown as an amount.
      render: (price: DraftSku['price']) => (price === null ? '—' : amountText(price)),
    },
  ];
}
