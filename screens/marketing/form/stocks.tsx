/*
 * Holds two cells of the product table in which counts are typed: the stock for each tier, and the
 * number of coupons. Both turn the text into a count or null first, and then have `changeItem`
 * write it into the item with the given key. They are memoized, so a row whose props stay the same
 * needn't follow a change in another.
 */
import { Select } from 'antd';
import { memo } from 'react';
import type { MarketingItem } from '../../../contract/marketing.ts';
import { typedPositiveCount } from '../../kit/typed-counts.ts';
import { marketingItemKey } from '../items.ts';
import { useOpenPlan } from '../open-plan-context.ts';
import { CellField } from './cell-field.tsx';
import { changeItem } from './change-items.ts';

const STOCK_MODES: { value: MarketingItem['stock_mode']; label: string }[] = [
  { value: 'shared', label: '用商品库存' },
  { value: 'per_tier', label: '单独设库存' },
];

interface Props {
  item: MarketingItem;
  tiers: number;
  /** The seller chooses whether the activity has a stock of its own. */
  hasMode: boolean;
  /** It has one. */
  isOwn: boolean;
}

/** How many pieces the activity has. */
export const Stocks = memo(function Stocks({ item, tiers, hasMode, isOwn }: Props) {
  const plan = useOpenPlan();
  const { product_id, stock_mode, stocks } = item;
  const key = marketingItemKey(item);
  return (
    <div className="discounted-stocks">
      {hasMode && (
        <Select
          aria-label={`${product_id} 库存方式`}
          value={stock_mode}
          options={STOCK_MODES}
          onChange={stock_mode => changeItem(plan, key, () => ({ stock_mode }))}
        />
      )}
      {isOwn &&
        Array.from({ length: tiers }, (_, tier) => {
          // Tiers count from 0 in `stocks` and from 1 in what the seller reads.
          const name = `梯度${tier + 1}`;
          return (
            <div key={name} className="discounted-stock">
              {tiers > 1 && <small aria-hidden="true">{name}</small>}
              <CellField
                label={`${product_id} ${name}库存`}
                column={`${name}库存`}
                value={String(stocks[tier] ?? '')}
                send={text => {
                  // Parsed before `changeItem` is called, so an error thrown here leaves the plan
                  // untouched.
                  const stock = typedCountOrNone(text, '库存');
                  // Uses the stocks that `changeItem` passes in, not those of the last render.
                  // `with` copies the array and throws outside its length, so there must be a
                  // place for each tier: `[null, null]` with 30 for the second tier becomes
                  // `[null, 30]`.
                  changeItem(plan, key, ({ stocks }) => ({ stocks: stocks.with(tier, stock) }));
                }}
              />
            </div>
          );
        })}
    </div>
  );
});

/** How many coupons there are. */
export const IssueCount = memo(function IssueCount({ item }: { item: MarketingItem }) {
  const plan = useOpenPlan();
  return (
    <CellField
      label={`${item.product_id} 发行张数`}
      column="发行张数"
      value={String(item.issue_count ?? '')}
      send={text => {
        const issue_count = typedCountOrNone(text, '发行张数');
        changeItem(plan, marketingItemKey(item), () => ({ issue_count }));
      }}
    />
  );
});

function typedCountOrNone(text: string, name: string): number | null {
  // A blank field takes the count back to null, which the cells show as empty again.
  return text.trim() === '' ? null : typedPositiveCount(text, name);
}
