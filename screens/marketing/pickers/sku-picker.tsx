/*
 * Lets the seller tick the SKUs of one product, and hands back the ticked ones with their
 * discounts. The catalog of the item's store tells which SKUs there are now; until it has come, or
 * when it doesn't tell, those in the plan are listed. The ticks are kept as ids and applied to the
 * listed SKUs on confirming, so an id that is no longer listed has no effect.
 */
import { Alert, Table, type TableColumnType } from 'antd';
import { useState } from 'react';
import type { DiscountedSku, MarketingCatalog, MarketingItem } from '../../../contract/marketing.ts';
import { amountText } from '../../../contract/money.ts';
import { ActionModal, useFocusAfter } from '../../kit/actions/index.ts';
import { useCatalog } from './use-catalog.ts';
import './pickers.css';

interface Props {
  item: MarketingItem;
  onCancel(): void;
  onOk(skus: DiscountedSku[]): void;
}

const COLUMNS: TableColumnType<DiscountedSku>[] = [
  { title: '规格', dataIndex: 'name' },
  { title: '任务SKU编码', width: 180, render: (_, { task_sku_code }) => task_sku_code || '—' },
  {
    title: '价格（元）',
    width: 110,
    align: 'end',
    // Compared with null, so that a price of 0 is shown as an amount and not as unknown.
    render: (_, { price }) => (price === null ? '未知' : amountText(price)),
  },
];

/** The seller chooses which SKUs of a product take part. */
export function MarketingSkuPicker({ item, onCancel, onOk }: Props) {
  useFocusAfter();
  const { content, failure } = useCatalog(item.store_id);
  // Set once, on mounting: what is in the plan starts ticked, and SKUs that the catalog adds later
  // start without a tick.
  const [chosen, setChosen] = useState<readonly unknown[]>(() => item.skus.map(({ id }) => id));
  const stored = content && storedSkus(item, content);
  const skus = stored ?? item.skus;
  // Empty while the catalog is still being read, although the plan's SKUs are already listed then.
  const notice = failure ?? (content && !stored ? '任务规格记录未取得，仅显示方案中已有规格。' : '');
  return (
    <ActionModal
      open
      centered
      className="sku-picker"
      width={800}
      title={`选择规格：${item.name}`}
      okText="确认选择"
      // A click beside the dialog would drop the choice.
      mask={{ closable: false }}
      onCancel={onCancel}
      onOk={() => onOk(skus.filter(({ id }) => chosen.includes(id)))}
    >
      <p className="hint" data-warning>
        部分规格参加限时限量活动时，未报名规格可能不展示给消费者，请核对平台提示。
      </p>
      {notice && <Alert className="alert-line" type="error" showIcon title={notice} />}
      <Table<DiscountedSku>
        size="small"
        rowKey="id"
        columns={COLUMNS}
        dataSource={skus}
        pagination={false}
        rowSelection={{
          columnWidth: 36,
          selectedRowKeys: chosen as string[],
          onChange: setChosen,
          getCheckboxProps: ({ name }) => ({ 'aria-label': `选择${name}` }),
        }}
      />
    </ActionModal>
  );
}

/**
 * The SKUs that the product has now. Those in the plan keep their discounts. Undefined when nothing is known about the product.
 */
function storedSkus(
  { product_id, skus, mode, values }: MarketingItem,
  { items, records_read }: MarketingCatalog,
): DiscountedSku[] | undefined {
  const product = records_read ? items.find(product => product.product_id === product_id) : undefined;
  // With white and blue in the plan and blue and red in the catalog, this gives blue with its own
  // discount and red without one. An item with `values` of `[5, 8]` gives a new SKU `[null,
  // null]`, so the number of tiers stays the same.
  return product?.skus.map(
    sku => skus.find(({ id }) => id === sku.id) ?? { ...sku, mode, values: values.map(() => null) },
  );
}
