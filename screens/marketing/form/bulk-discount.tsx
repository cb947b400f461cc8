/*
 * Lets the seller enter one discount, with a value for each tier, and apply it to all products.
 * What is typed is kept as bulk in the state of the open plan, apart from the form, so it changes
 * no product yet. The button or the Enter key runs apply, which writes the new items to the form
 * and then empties the bulk values.
 */
import { Input, message, Select } from 'antd';
import {
  type DiscountMode,
  discountTargets,
  isPromotion,
  type MarketingPlanForm,
  priceOf,
  tierCount,
} from '../../../contract/marketing.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { useTypedText } from '../../kit/typed-text.ts';
import { emptyTiers } from '../items.ts';
import { useOpenPlan, useOpenPlanPart } from '../open-plan-context.ts';
import { applyBulkDiscount, discountText, typedDiscount } from '../typed-discounts.ts';
import { After, DISCOUNT_MODES } from './discounts.tsx';

/** One discount for all products. */
export function BulkDiscount({ form }: { form: MarketingPlanForm }) {
  const plan = useOpenPlan();
  const { mode, values } = useOpenPlanPart(({ bulk }) => bulk);

  function enter(tier: number, text: string): void {
    // A text that typedDiscount refuses throws here, before the plan is touched.
    const value = typedDiscount(text, mode);
    const { bulk } = plan.state();
    // The bulk values can be an empty list, and `with` throws for a position outside its list, so
    // the list is first filled up to one place per tier. With three tiers and nothing entered, a 5
    // in the second field gives [null, 5, null].
    const kept = emptyTiers(form).map((_, other) => bulk.values[other] ?? null);
    plan.changeBulk({ mode, values: kept.with(tier, value) });
  }

  function apply(): void {
    // Reads the plan as it is now, since the form of the last rendering can be older than what was
    // just entered.
    const { form, bulk } = plan.state();
    if (!form) return;
    try {
      const items = applyBulkDiscount(form, bulk);
      // Counts the discounts that are overwritten, from the form as it was before the patch. A
      // target without a value doesn't count, nor does one that already has the same mode and
      // values: with a bulk reduction of 8, a reduction of 5 counts and one of 8 doesn't.
      const replaced = form.items
        .flatMap(item => discountTargets(form, item))
        .filter(
          ({ mode, values }) => values.some(Boolean) && `${mode} ${values}` !== `${bulk.mode} ${bulk.values}`,
        );
      plan.patch({ items });
      plan.changeBulk({ mode, values: [] });
      const news = replaced.length > 0 ? `，替换了 ${replaced.length} 个原来的优惠` : '';
      void message.success(`已应用到 ${items.length} 个商品${news}`);
    } catch (failure) {
      // When applyBulkDiscount throws, neither the products nor the bulk values have been changed,
      // so the seller can correct the entry.
      tellFailure(failure);
    }
  }

  // The key of each field contains the mode, so another mode brings new fields and drops text
  // typed for the old one.
  return (
    <div className="controls discounted-bulk">
      <span>全部商品</span>
      {isPromotion(form) && (
        <Select
          aria-label="全部商品优惠方式"
          value={mode}
          options={DISCOUNT_MODES}
          onChange={mode => plan.changeBulk({ mode, values: [] })}
        />
      )}
      {emptyTiers(form).map((_, tier) => (
        <BulkValue
          key={`${mode} ${tier}`}
          form={form}
          mode={mode}
          tier={tier}
          value={discountText(values[tier] ?? null, mode)}
          send={text => enter(tier, text)}
          enter={apply}
        />
      ))}
      <ActionButton icon={null} onClick={apply}>
        应用到全部
      </ActionButton>
    </div>
  );
}

interface ValueProps extends Pick<Parameters<typeof useTypedText>[0], 'value' | 'send' | 'enter'> {
  form: MarketingPlanForm;
  mode: DiscountMode;
  tier: number;
}

/** With the lowest price that comes of it: who types the new price here sees at once that it is taken off the old one. */
function BulkValue({ form, mode, tier, ...typing }: ValueProps) {
  const typed = useTypedText(typing);
  const hasTiers = tierCount(form) > 1;
  // A target without a known price is left out: prices of 30, null and 20 give [30, 20], and the
  // preview starts from 20. If none is left there is no preview, because Math.min of nothing is
  // Infinity.
  const prices = form.items.flatMap(item => discountTargets(form, item)).flatMap(sku => priceOf(sku) ?? []);
  return (
    <>
      <Input
        autoComplete="off"
        aria-label={`全部商品优惠${tier + 1}`}
        placeholder="未填写"
        inputMode="decimal"
        prefix={hasTiers ? `梯度${tier + 1}` : !isPromotion(form) && '每件减'}
        suffix={mode === 'discount' ? '折' : '元'}
        {...typed}
      />
      {!hasTiers && prices.length > 0 && (
        <After name="优惠后最低 " price={Math.min(...prices)} text={typed.value} mode={mode} />
      )}
    </>
  );
}
