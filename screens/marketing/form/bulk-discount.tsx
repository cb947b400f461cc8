import { message, Select } from 'antd';
import { isPromotion, type MarketingPlanForm, tierCount } from '../../../contract/marketing.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { TypedInput } from '../../kit/typed-input.tsx';
import { applyBulkDiscount, discountText, typedDiscount } from '../discounts.ts';
import { emptyTiers } from '../items.ts';
import { useOpenPlan, useOpenPlanPart } from '../open-plan-context.ts';
import { DISCOUNT_MODES } from './discounts.tsx';

/** One discount for all products. */
export function BulkDiscount({ form }: { form: MarketingPlanForm }) {
  const plan = useOpenPlan();
  const { mode, values } = useOpenPlanPart(({ bulk }) => bulk);
  const tiers = tierCount(form);

  function enter(tier: number, text: string): void {
    const value = typedDiscount(text, mode);
    const { bulk } = plan.state();
    const kept = emptyTiers(form).map((_, other) => bulk.values[other] ?? null);
    plan.changeBulk({ mode, values: kept.with(tier, value) });
  }

  function apply(): void {
    const { form, bulk } = plan.state();
    if (!form) return;
    try {
      plan.patch({ items: applyBulkDiscount(form, bulk) });
      plan.changeBulk({ mode, values: [] });
      void message.success(`已应用到 ${form.items.length} 个商品`);
    } catch (failure) {
      tellFailure(failure);
    }
  }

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
        <TypedInput
          key={`${mode} ${tier}`}
          aria-label={`全部商品优惠${tier + 1}`}
          placeholder="未填写"
          inputMode="decimal"
          prefix={tiers > 1 && `梯度${tier + 1}`}
          suffix={mode === 'discount' ? '折' : '元'}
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
