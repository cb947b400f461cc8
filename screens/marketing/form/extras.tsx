/*
 * Draws a checkbox for each of two extra reductions and, beside a ticked one, a field for its
 * amount. Ticks and amounts are patched into the open plan and come back through `form`. Whether
 * the second reduction and the amounts appear at all depends on `hasExtraAmounts(form)`.
 */
import { Checkbox } from 'antd';
import { hasExtraAmounts, type MarketingPlanForm } from '../../../contract/marketing.ts';
import { TypedInput } from '../../kit/typed-input.tsx';
import { useOpenPlan } from '../open-plan-context.ts';
import { discountText, typedReduction } from '../typed-discounts.ts';

/** Reductions beside those of the products. */
export function Extras({ form }: { form: MarketingPlanForm }) {
  return (
    <div className="activity-extras">
      <span>附加优惠</span>
      <Extra name="满减" field="extra_full" form={form} />
      {hasExtraAmounts(form) && <Extra name="惊喜立减" field="extra_surprise" form={form} />}
      <small className="hint">另外再减，不计入下面的优惠后价格</small>
    </div>
  );
}

interface ExtraProps {
  name: string;
  field: 'extra_full' | 'extra_surprise';
  form: MarketingPlanForm;
}

function Extra({ name, field, form }: ExtraProps) {
  const plan = useOpenPlan();
  // The key of the amount is built from that of the tick, so `extra_full` goes with
  // `extra_full_amount`. `as const` keeps the literal type that `form[amount]` needs.
  const amount = `${field}_amount` as const;
  return (
    <>
      <Checkbox checked={form[field]} onChange={({ target }) => plan.patch({ [field]: target.checked })}>
        {name}
      </Checkbox>
      {form[field] && hasExtraAmounts(form) && (
        <TypedInput
          aria-label={`${name}金额`}
          placeholder="未填写"
          inputMode="decimal"
          suffix="元"
          value={discountText(form[amount], 'reduction')}
          send={text => plan.patch({ [amount]: typedReduction(text) })}
        />
      )}
    </>
  );
}
