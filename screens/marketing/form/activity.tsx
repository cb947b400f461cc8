/*
 * Draws the settings of an activity and writes each change to the open plan from the context. The
 * form in the props decides which fields appear, through the predicates of the contract. A field
 * that stands alone is written with plan.patch, while one that others depend on goes through
 * changeShape, which also adjusts those others. Another kind of activity replaces much of the
 * form, so changeKind asks first if something filled in would be lost.
 */
import { Checkbox, Select } from 'antd';
import { LONGEST_ACTIVITY_NAMES, LONGEST_ACTIVITY_NOTE } from '../../../contract/limits.ts';
import {
  canBeDaily,
  canRenew,
  endsWithStock,
  hasDailyHours,
  hasExtras,
  hasTimes,
  isCoupon,
  isPromotion,
  MARKETING_KIND_NAMES,
  MARKETING_KINDS,
  type MarketingKind,
  type MarketingPlanForm,
} from '../../../contract/marketing.ts';
import { ActionButton, ask } from '../../kit/actions/index.ts';
import { typedPositiveCount } from '../../kit/typed-counts.ts';
import { TypedInput } from '../../kit/typed-input.tsx';
import { lostWithKind, switchMarketingKind } from '../change-form.ts';
import type { OpenMarketingPlan } from '../open-plan.ts';
import { useOpenPlan } from '../open-plan-context.ts';
import { changeShape } from './change-items.ts';
import { Extras } from './extras.tsx';
import { Field } from './field.tsx';
import { DailyHours, Times } from './times.tsx';

/**
 * Chosen through changeShape because other fields follow: with 'stock' the daily hours are turned
 * off, and with 'time' extra_full can no longer stay on.
 */
const PROMOTION_TYPES: { value: MarketingPlanForm['promotion_type']; label: string }[] = [
  { value: 'stock', label: '限量促销' },
  { value: 'time', label: '限时促销' },
];
/**
 * Written with a plain patch, so a choice here leaves the other fields as they are.
 */
const CUSTOMER_TYPES: { value: MarketingPlanForm['customer_type']; label: string }[] = [
  { value: 'all', label: '全部新客立减' },
  { value: 'new', label: '店铺新客立减' },
];
/**
 * The number of tiers sets the length of several lists. Going from 1 to 3 turns two times into
 * four and gives each product three stocks and three values, with the new places empty; going back
 * drops what stood in the extra places.
 */
const TIERS: { value: MarketingPlanForm['tiers']; label: string }[] = [
  { value: 1, label: '不分梯度' },
  { value: 2, label: '2 个梯度' },
  { value: 3, label: '3 个梯度' },
];

/** What kind of activity it is, when it runs, and for whom. */
export function Activity({ form }: { form: MarketingPlanForm }) {
  // The form in the props is for drawing; the handlers below write through this plan.
  const plan = useOpenPlan();
  const { kind, name, note } = form;
  return (
    <section className="panel activity" aria-label="活动设置">
      <Kinds kind={kind} />
      <div className="activity-fields">
        <Field caption="方案／活动名称" isMissing={!name.trim()} className="activity-name">
          <TypedInput
            aria-label="活动名称"
            value={name}
            send={text => plan.patch({ name: shortText(text, '活动名称', LONGEST_ACTIVITY_NAMES[kind]) })}
          />
        </Field>
        {isPromotion(form) && (
          <>
            <Field caption="促销方式">
              <Select
                aria-label="促销方式"
                value={form.promotion_type}
                options={PROMOTION_TYPES}
                onChange={promotion_type => changeShape(plan, { promotion_type })}
              />
            </Field>
            <Field caption="优惠梯度">
              <Select
                aria-label="优惠梯度"
                value={form.tiers}
                options={TIERS}
                onChange={tiers => changeShape(plan, { tiers })}
              />
            </Field>
          </>
        )}
        {kind === 'new_customer' && (
          <>
            <Field caption="新客范围" className="activity-customers">
              <Select
                aria-label="新客范围"
                value={form.customer_type}
                options={CUSTOMER_TYPES}
                onChange={customer_type => plan.patch({ customer_type })}
              />
            </Field>
            <Field caption={`活动备注（最多${LONGEST_ACTIVITY_NOTE}字）`} className="activity-note">
              <TypedInput
                aria-label="活动备注"
                value={note}
                send={text => plan.patch({ note: shortText(text, '活动备注', LONGEST_ACTIVITY_NOTE) })}
              />
            </Field>
          </>
        )}
        {canBeDaily(form) && (
          <Checkbox
            checked={form.daily}
            onChange={({ target }) => changeShape(plan, { daily: target.checked })}
          >
            每天固定时段
          </Checkbox>
        )}
        {hasDailyHours(form) && <DailyHours form={form} />}
        {hasTimes(form) && <Times form={form} />}
        {canRenew(form) && (
          <Checkbox checked={form.renew} onChange={({ target }) => plan.patch({ renew: target.checked })}>
            结束后自动续期
          </Checkbox>
        )}
        {kind === 'repurchase' && (
          <Field caption="每人限领" isMissing={!form.per_person}>
            <TypedInput
              aria-label="每人限领张数"
              inputMode="numeric"
              suffix="张"
              value={String(form.per_person ?? '')}
              send={text => plan.patch({ per_person: typedPositiveCount(text, '每人限领张数') })}
            />
          </Field>
        )}
        {isCoupon(form) && (
          <p className="hint">{kind === 'coupon' ? '买家在商品页领取' : '买家下单后领取'}，领完为止</p>
        )}
        {endsWithStock(form) && <p className="hint">库存扣减：消费者下单后扣库存</p>}
      </div>
      {hasExtras(form) && <Extras form={form} />}
    </section>
  );
}

function Kinds({ kind }: { kind: MarketingKind }) {
  const plan = useOpenPlan();
  return (
    <fieldset className="controls activity-kinds">
      <legend>活动类型</legend>
      {MARKETING_KINDS.map(other => (
        <ActionButton
          key={other}
          aria-pressed={other === kind}
          onClick={() => {
            // Choosing the current kind again must do nothing, because switchMarketingKind would
            // empty the name, times and products even for the same kind.
            if (other !== kind) void changeKind(plan, other);
          }}
        >
          {MARKETING_KIND_NAMES[other]}
        </ActionButton>
      ))}
    </fieldset>
  );
}

/**
 * Asks before it discards anything, then switches the form as it is after the answer. Nothing is
 * changed if the seller declines.
 */
async function changeKind(plan: OpenMarketingPlan, kind: MarketingKind): Promise<void> {
  const { form } = plan.state();
  // Undefined without a form and empty when nothing is filled in; in both cases the question is
  // skipped.
  const lost = form && lostWithKind(form);
  const agreed =
    !lost ||
    (await ask({
      title: `改为“${MARKETING_KIND_NAMES[kind]}”`,
      content: `会清空${lost}。`,
      okText: '更改类型',
      cancelText: '返回',
    }));
  // The form may have changed or gone while the question was open, so it is read again. Switching
  // the earlier one would undo changes made in the meantime.
  const { form: newest } = plan.state();
  if (agreed && newest) plan.change(switchMarketingKind(newest, kind));
}

/**
 * Throws before the caller reaches plan.patch, so a text that is too long leaves the form with its
 * earlier value.
 */
function shortText(text: string, name: string, longest: number): string {
  // Spaces at the ends don't count: with a limit of 10, ten letters between two spaces are
  // accepted and stored as ten.
  const typed = text.trim();
  // The length is in UTF-16 units, so a character such as an emoji counts as two or more.
  if (typed.length > longest) throw new Error(`${name}最多 ${longest} 个字`);
  return typed;
}
