/*
 * Draws the discount cell of a product, with one line for the product as a whole or one line per
 * SKU. Discounts chooses the arrangement and passes each target to a DiscountEditor, which shows
 * the mode, a field per tier and the resulting price. Changes go through changeItem and
 * changeDiscount to the open plan, and come back as a new item in the props. Since unchanged
 * products keep their identity there, memo can skip their rows.
 */
import { CloseOutlined } from '@ant-design/icons';
import { Checkbox, Select } from 'antd';
import { memo, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import {
  type DiscountMode,
  type DiscountTarget,
  isPromotion,
  type MarketingItem,
  type MarketingPlanForm,
  priceOf,
} from '../../../contract/marketing.ts';
import { ActionButton, changeAround } from '../../kit/actions/index.ts';
import { RowButton } from '../../kit/page/index.ts';
import { marketingItemKey } from '../items.ts';
import { useOpenPlan } from '../open-plan-context.ts';
import { discountPreview, discountText, priceText, typedDiscount } from '../typed-discounts.ts';
import { CellField } from './cell-field.tsx';
import { changeDiscount, changeItem } from './change-items.ts';

export const DISCOUNT_MODES: { value: DiscountMode; label: string }[] = [
  { value: 'reduction', label: '立减' },
  { value: 'discount', label: '折扣' },
];
const DIMENSIONS: { value: MarketingItem['dimension']; label: string }[] = [
  { value: 'product', label: '按商品' },
  { value: 'sku', label: '按规格' },
];

/**
 * Compared one by one by memo, so chooseSkus must stay the same function between renderings; a new
 * one each time would draw every row again.
 */
interface Props {
  item: MarketingItem;
  kind: MarketingPlanForm['kind'];
  tiers: number;
  isPerSku: boolean;
  chooseSkus(itemKey: string): void;
}

/** The discount of a product, or those of its SKUs. */
export const Discounts = memo(function Discounts({ item, kind, tiers, isPerSku, chooseSkus }: Props) {
  const plan = useOpenPlan();
  const key = marketingItemKey(item);
  const { product_id, skus } = item;
  // Without modes, neither the choice of the mode nor that of the dimension is drawn.
  const hasModes = isPromotion({ kind });
  // Only plain values, so that the memo of DiscountEditor can skip the lines of SKUs that didn't
  // change.
  const shared = { itemKey: key, product_id, tiers, hasModes };
  const dimension = hasModes && (
    <Select
      className="discounted-dimension"
      aria-label={`${product_id} 优惠范围`}
      value={item.dimension}
      options={DIMENSIONS}
      onChange={dimension => {
        // Looked up before the change, because the focused choice is replaced with the arrangement
        // while the table cell remains. If the focus is outside a cell, it isn't moved.
        const cell = document.activeElement?.closest('td');
        // Without flushSync the new arrangement might not be in the document yet, and the next
        // statement would find the old field or none.
        flushSync(() => changeItem(plan, key, () => ({ dimension })));
        // The other arrangement has a field of its own for it.
        cell?.querySelector<HTMLElement>('.discounted-dimension input')?.focus();
      }}
    />
  );
  // The product itself is the target. Without a position, changeDiscount writes to the product and
  // not to a SKU.
  if (!isPerSku) return <DiscountEditor {...shared} target={item} start={dimension} />;
  return (
    <section className="discounted-skus" aria-label={`${item.name} 规格`}>
      <div className="controls">
        {dimension}
        <ActionButton size="small" aria-label={`选择规格 ${item.name}`} onClick={() => chooseSkus(key)}>
          选择规格（{skus.length} 个）
        </ActionButton>
      </div>
      {skus.map((sku, position) => (
        <DiscountEditor key={sku.id} {...shared} target={sku} position={position} />
      ))}
      {kind === 'full' && (
        <Checkbox
          checked={item.member_traffic}
          onChange={({ target }) => changeItem(plan, key, () => ({ member_traffic: target.checked }))}
        >
          会员流量扶持
        </Checkbox>
      )}
    </section>
  );
});

interface LineProps {
  itemKey: string;
  product_id: string;
  /**
   * An id marks a SKU. A product has none here, so its line is labelled 商品 instead.
   */
  target: DiscountTarget & { id?: string; price_max?: number | null };
  /** Of the SKU in its product. */
  position?: number;
  tiers: number;
  hasModes: boolean;
  /** What stands where a SKU has its name. */
  start?: ReactNode;
}

/** How a discount is reckoned, how much it is in each tier, and what the price becomes. */
const DiscountEditor = memo(function DiscountEditor({
  itemKey,
  product_id,
  target,
  position,
  tiers,
  hasModes,
  start,
}: LineProps) {
  const plan = useOpenPlan();
  const { mode, values } = target;
  const name = `${product_id} ${target.id ?? '商品'}`;
  const price = priceOf(target);
  // Marks a price that is only the lowest of several: 20 with a price_max of 35 gets the suffix,
  // while 20 with the same or no price_max doesn't.
  const from = price !== null && (target.price_max ?? price) > price ? ' 起' : '';
  // Shown once per line: at the start when there are several tiers, otherwise beside the single
  // field.
  const before = price !== null && (
    <span className="discounted-before" title={target.id ? '拼单价' : undefined}>
      {priceText(price)}
      {from}
    </span>
  );
  const hasTiers = tiers > 1;
  // Undefined leaves the attribute out, whereas false would be written as the text "false".
  // Another mode sets each value to null but keeps their number, as the tier fields need a place
  // to write to.
  return (
    <div className="discounted-line" data-tiers={hasTiers || undefined}>
      <div className="discounted-start">
        {start || (target.id && <span title={target.name}>{target.name || target.id}</span>)}
        {hasTiers && before}
      </div>
      {hasModes && (
        <Select
          aria-label={`${name} 优惠方式`}
          value={mode}
          options={DISCOUNT_MODES}
          onChange={mode =>
            changeDiscount(plan, itemKey, position, ({ values }) => ({
              mode,
              values: values.map(() => null),
            }))
          }
        />
      )}
      {Array.from({ length: tiers }, (_, tier) => {
        // Also names the column, so that Enter goes down to the same tier in the next line.
        const label = `梯度${tier + 1}`;
        return (
          <div key={label} className="discounted-tier">
            {hasTiers && <small aria-hidden="true">{label}</small>}
            <CellField
              // A refused text was meant for the other mode.
              key={mode}
              label={`${name} ${label}优惠`}
              column={`${label}优惠`}
              value={discountText(values[tier] ?? null, mode)}
              send={text => {
                // Throws for a refused text, which leaves the stored discount as it was.
                const value = typedDiscount(text, mode);
                // Takes the values from the plan at the moment of the change, so other tiers keep
                // their newest entries: [5, null, null] with 8 in the second tier becomes [5, 8,
                // null]. The list must already have a place for each tier, or `with` throws;
                // normalizeMarketingForm sees to that when the number of tiers changes.
                changeDiscount(plan, itemKey, position, ({ values }) => ({
                  values: values.with(tier, value),
                }));
              }}
              beside={text => (
                <>
                  {!hasTiers && before}
                  <After price={price} from={from} text={text} mode={mode} />
                </>
              )}
            />
          </div>
        );
      })}
      {position !== undefined && (
        <RowButton
          icon={<CloseOutlined />}
          aria-label="移除规格"
          title="移除规格"
          onClick={({ currentTarget }) =>
            changeAround(currentTarget, () =>
              changeItem(plan, itemKey, ({ skus }) => ({ skus: skus.toSpliced(position, 1) })),
            )
          }
        />
      )}
    </div>
  );
});

interface AfterProps {
  /** What the price is, when it isn't clear from its place. */
  name?: string;
  price: number | null;
  /** Follows the price when some SKUs cost more. */
  from?: string;
  text: string;
  mode: DiscountMode;
}

/** The price with the discount that stands in the field, also while it is being typed. */
export function After({ name, price, from, text, mode }: AfterProps) {
  // Works on the typed text and not on the stored value, so the price follows each key before
  // anything is sent.
  const { text: shown, isWrong } = discountPreview(price, readDiscount(text, mode), mode);
  // The name and the suffix belong to a price, so they are left out when there is nothing to show
  // or the discount is wrong.
  return (
    <output className="discounted-after" data-wrong={isWrong || undefined}>
      {shown && !isWrong && name}
      {shown}
      {shown && !isWrong && from}
    </output>
  );
}

/** Null while the text is no discount yet. */
function readDiscount(text: string, mode: DiscountMode): number | null {
  // In a send function the error tells the seller the reason, but here it would be thrown during
  // rendering and take the page down with it.
  try {
    return typedDiscount(text, mode);
  } catch {
    return null;
  }
}
