/*
 * Shows the products of the plan as a table with a row for each, or an invitation to choose some
 * while there are none. The kind of activity decides which columns appear, and their widths are
 * added up from the same conditions for the table's scroll width. The cells and the remove button
 * change the open plan themselves, while the choice of products and of SKUs is left to the
 * callbacks of the page.
 */
import { PlusOutlined } from '@ant-design/icons';
import { Table, type TableColumnType } from 'antd';
import { useMemo } from 'react';
import {
  endsWithStock,
  hasStocks,
  isCoupon,
  isPerSku,
  isPromotion,
  type MarketingItem,
  type MarketingPlanForm,
  tierCount,
} from '../../../contract/marketing.ts';
import { type StoreRecord, storeLabel } from '../../../contract/stores.ts';
import { ActionButton, type ActionButtonProps, changeAround } from '../../kit/actions/index.ts';
import { Card, EmptyState, RowActions, RowButton } from '../../kit/page/index.ts';
import { marketingItemKey } from '../items.ts';
import { useOpenPlan } from '../open-plan-context.ts';
import { BulkDiscount } from './bulk-discount.tsx';
import { removeItem } from './change-items.ts';
import { Discounts } from './discounts.tsx';
import { IssueCount, Stocks } from './stocks.tsx';

interface Props {
  form: MarketingPlanForm;
  /** Undefined until they were read. */
  stores?: readonly StoreRecord[];
  /** Opens the choice of products. */
  chooseProducts(): void;
  /** Opens the choice of a product's SKUs. The key is that of its item. */
  chooseSkus(itemKey: string): void;
}

/** The least width of the column with the products. */
const PRODUCT = 230;
/**
 * The product column gets no width of its own and takes what the others leave. `PRODUCT` therefore
 * only counts in the scroll width.
 */
const STOCK = 136;
const ISSUE_COUNT = 110;
const ACTIONS = 90;

/** The products of the activity, with their discounts. */
export function Products({ form, stores, chooseProducts, chooseSkus }: Props) {
  const plan = useOpenPlan();
  const { kind, items } = form;
  // A product itself only has the name that its store had when it was chosen.
  const storeNames = useMemo(
    () => new Map(stores?.map(store => [store.record_id, storeLabel(store)])),
    [stores],
  );
  // Shared by the button of the empty state and the one above the table, so both are disabled
  // until the stores were read.
  const choice: ActionButtonProps = {
    uiRole: 'add',
    disabled: !stores,
    disabledReason: '还没有读到店铺，请看上方的提示',
    onClick: chooseProducts,
  };
  const tiers = tierCount(form);
  if (items.length === 0)
    return (
      <Card title="参加商品">
        <EmptyState
          title="还没有商品"
          text="同一个活动可以加入几家店铺的商品。"
          actions={
            <ActionButton {...choice} uiRole="primary" icon={<PlusOutlined />}>
              选择商品
            </ActionButton>
          }
        />
      </Card>
    );

  // Counts each store once: three products from two stores give “2 家店铺 · 3 个商品”.
  const storeCount = new Set(items.map(({ store_id }) => store_id)).size;
  const discountWidth = widthOfDiscounts(form);
  // A `full` activity has the column even if no item has a stock of its own, because the mode is
  // chosen there.
  const hasStockColumn = kind === 'full' || endsWithStock(form);
  const columns: TableColumnType<MarketingItem>[] = [
    {
      title: '商品',
      // Falls back to the name kept in the item while the stores are unread, or when the store is
      // no longer among them.
      render: (_, item) => <Product item={item} store={storeNames.get(item.store_id) || item.store_name} />,
    },
    {
      title: '库存',
      width: STOCK,
      hidden: !hasStockColumn,
      // `hasStocks` is asked for each item, so one row can have stock fields while another has
      // only the mode.
      render: (_, item) => (
        <Stocks item={item} tiers={tiers} hasMode={kind === 'full'} isOwn={hasStocks(form, item)} />
      ),
    },
    {
      title: isPromotion(form) ? '优惠' : kind === 'full' ? '每件减（元）' : '优惠（元）',
      width: discountWidth,
      render: (_, item) => (
        <Discounts
          item={item}
          kind={kind}
          tiers={tiers}
          chooseSkus={chooseSkus}
          isPerSku={isPerSku(form, item)}
        />
      ),
    },
    {
      title: '发行张数',
      width: ISSUE_COUNT,
      hidden: !isCoupon(form),
      render: (_, item) => <IssueCount item={item} />,
    },
    {
      title: '操作',
      width: ACTIONS,
      // The row disappears together with the button that was pressed, so the removal runs inside
      // `changeAround`, which is given that button.
      render: (_, item) => (
        <RowActions>
          <RowButton
            aria-label={`移除 ${item.name}`}
            onClick={({ currentTarget }) =>
              changeAround(currentTarget, () => removeItem(plan, marketingItemKey(item)))
            }
          >
            移除
          </RowButton>
        </RowActions>
      ),
    },
  ];
  // Must follow the `hidden` conditions of the columns, or the scroll width no longer fits them. A
  // `full` activity without coupons has 90 + 136 = 226.
  const others = ACTIONS + (hasStockColumn ? STOCK : 0) + (isCoupon(form) ? ISSUE_COUNT : 0);
  return (
    <Card
      className="discounted"
      title="参加商品"
      note={`${storeCount} 家店铺 · ${items.length} 个商品`}
      actions={
        <ActionButton size="small" {...choice}>
          选择商品
        </ActionButton>
      }
    >
      <BulkDiscount form={form} />
      <Table
        size="small"
        rowKey={marketingItemKey}
        columns={columns}
        dataSource={items}
        tableLayout="fixed"
        scroll={{ x: PRODUCT + discountWidth + others }}
        pagination={{ pageSize: 10, hideOnSinglePage: true, showSizeChanger: false }}
      />
    </Card>
  );
}

/** The fields stand in the same places in each row, so the widest row decides. `form.css` has the width of each field. */
function widthOfDiscounts(form: MarketingPlanForm): number {
  const tiers = tierCount(form);
  // One item with discounts per SKU is enough to widen the column for the whole table.
  const perSku = form.items.some(item => isPerSku(form, item));
  const name = perSku ? 158 : isPromotion(form) ? 100 : 0;
  const mode = isPromotion(form) ? 88 : 0;
  // A promotion with three tiers and no discounts per SKU needs 16 + 100 + 88 + 3 × 96 = 492. With
  // a single tier, 276 stands in place of the 96 per tier, which makes 480.
  return 16 + name + mode + (tiers > 1 ? tiers * 96 : 276) + (perSku ? 32 : 0);
}

function Product({ item, store }: { item: MarketingItem; store: string }) {
  return (
    <div className="discounted-product">
      <b>{store}</b>
      <span>{item.name}</span>
      <small>
        ID：{item.product_id} · 货号：{item.attribute || '未知'}
      </small>
    </div>
  );
}
