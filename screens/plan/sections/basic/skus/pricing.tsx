/*
 * Lets the seller choose how the prices of the SKUs come about, and fill in and confirm the
 * figures of that rule. PricingChoice offers the modes; PricingDetails shows the multiplier and
 * the fee where the mode uses them. Both read the mode with modeOf and write with setPricing,
 * which merges the change into the product's pricing rule. No price is calculated here: the rules
 * are only described and stored.
 */
import { Input, Select } from 'antd';
import { useState } from 'react';
import { typedAmount, typedNumber, yuan } from '../../../../../contract/money.ts';
import type { ProductData } from '../../../../../contract/products/preparation.ts';
import { hasOwnPrices, type PricingRule } from '../../../../../contract/skus/skus-from-tables.ts';
import { ActionButton } from '../../../../kit/actions/index.ts';
import { StatusTag } from '../../../../kit/state-colors.tsx';
import { useTypedText } from '../../../../kit/typed-text.ts';
import { isTypingTaken } from '../../../../kit/unsaved-texts.ts';
import type { OpenProduct, PlannedJob } from '../../../open-product/index.ts';
import { TYPED_PRICES } from '../../../open-product/typed-prices.ts';

type Mode = NonNullable<PricingRule['mode']>;

interface PricingMode {
  label: string;
  /** What it means for the prices. */
  meaning: string;
  /** Where the prices come from. */
  source: string;
}

const MULTIPLIER = /^\d+(?:\.\d{1,4})?$/;

const MODES: Record<Mode, PricingMode> = {
  direct: { label: '直接填写售价', meaning: '每个SKU的售价由你填写。', source: TYPED_PRICES },
  cost_plus: {
    label: '成本加价',
    meaning: '售价 =（来源成本 × 数量 + 费用）× 系数，采用方案后算出。',
    source: '来源成本加价',
  },
  source_plus: {
    label: '按来源表计价',
    meaning: '售价 =（来源成本 + 快递费）× 系数，随来源表更新。',
    source: '来源成本与快递费',
  },
};

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  editable: boolean;
}

/**
 * Prices of the SKUs' own win over the rule: the mode is then direct, whatever pricing.mode says.
 * Without any rule it is direct too.
 */
function modeOf({ preparation }: PlannedJob): Mode {
  return hasOwnPrices(preparation) ? 'direct' : (preparation.pricing?.mode ?? 'direct');
}

/**
 * Every change made through here counts as confirmed, a new multiplier as well as the choice of a
 * mode.
 */
function setPricing(product: OpenProduct, change: PricingRule): void {
  // Without a fee, no price could be calculated from the costs.
  const fee = change.mode === 'cost_plus' && { fee: '0' };
  // The order of the spreads matters: a fee already in the rule replaces the '0', and the change
  // replaces what was there. With { mode: 'direct', fee: '12' } and a change to cost_plus, the fee
  // stays '12' and the mode becomes cost_plus.
  product.editData(
    ({ pricing }): ProductData => ({ pricing: { ...fee, ...pricing, confirmed: true, ...change } }),
  );
}

/** How the prices of the SKUs are made. */
export function PricingChoice({ product, job, editable }: Props) {
  // Without a matrix only direct can be chosen, and the text of the other options says what they
  // need.
  const { matrix } = job.preparation;
  return (
    <span className="basic-pricing">
      <span aria-hidden="true">计价方式</span>
      <Select
        size="small"
        aria-label="计价方式"
        value={modeOf(job)}
        disabled={!editable}
        popupMatchSelectWidth={false}
        options={Object.entries(MODES).map(([value, { label }]) => ({
          value: value as Mode,
          label,
          disabled: value !== 'direct' && !matrix,
        }))}
        optionRender={({ value, label }) => (
          <>
            {label}
            <p className="hint">
              {MODES[value as Mode].meaning}
              {value !== 'direct' && !matrix && '需要来源表。'}
            </p>
          </>
        )}
        onChange={mode => setPricing(product, { mode, source: MODES[mode].source })}
      />
    </span>
  );
}

/** What the prices rest on, and what the seller has to decide about them. It stays when that is settled: so the rows below
 * don't move. */
export function PricingDetails({ product, job, editable }: Props) {
  const { pricing = {} } = job.preparation;
  const mode = modeOf(job);
  // A price of null or 0 counts as missing, so direct prices can't be confirmed while a SKU lacks
  // one.
  const isPriced = job.form.skus?.every(({ price }) => price) ?? false;
  // Only a table's prices need the multiplier.
  const isIncomplete = mode === 'source_plus' && !pricing.multiplier;
  // A rule can be confirmed before it has given any price.
  const isOpen = !pricing.confirmed && (mode === 'direct' ? isPriced : !isIncomplete);
  // useState keeps the value of the first render, and later ones don't change it. With direct
  // prices, details that were open then stay after the confirmation; those that were settled from
  // the start aren't shown while they remain so.
  const [wasOpen] = useState(isOpen);
  if (mode === 'direct' && !isOpen && !wasOpen) return null;
  return (
    <div className="controls basic-price-rule">
      {mode !== 'direct' && (
        <Amount
          label="系数"
          value={pricing.multiplier}
          missing={isIncomplete}
          editable={editable}
          set={text => {
            const multiplier = typedNumber(text) ?? '';
            // The pattern takes 1.25, but not 1.23456 or an empty text. It would let 0.0000
            // through, hence the second test.
            if (!MULTIPLIER.test(multiplier) || Number(multiplier) === 0)
              throw new Error('系数有误，请填写大于 0 的数字，最多 4 位小数');
            setPricing(product, { multiplier });
          }}
        />
      )}
      {mode === 'cost_plus' && (
        <Amount
          label="费用（元）"
          value={pricing.fee}
          editable={editable}
          set={text => setPricing(product, { fee: String(yuan(typedAmount(text))) })}
        />
      )}
      <span className="hint">{MODES[mode].meaning}</span>
      {isOpen && (
        <>
          <StatusTag status="待确认">售价待确认</StatusTag>
          <ActionButton
            size="small"
            disabled={!editable}
            onClick={() =>
              isTypingTaken() && setPricing(product, { mode, source: pricing.source || MODES[mode].source })
            }
          >
            确认售价
          </ActionButton>
        </>
      )}
    </div>
  );
}

interface AmountProps {
  label: string;
  value: string | number | undefined;
  missing?: boolean;
  editable: boolean;
  /** Throws when the text can't be used. */
  set(text: string): void;
}

/**
 * A status that comes from the typed text goes before the warning for a missing value. An
 * undefined value shows as an empty field.
 */
function Amount({ label, value, missing, editable, set }: AmountProps) {
  const typed = useTypedText({
    value: String(value ?? ''),
    send: set,
  });
  return (
    <span className="basic-amount">
      <span aria-hidden="true">{label}</span>
      <Input
        {...typed}
        aria-label={label}
        inputMode="decimal"
        placeholder={missing ? '待填写' : undefined}
        status={typed.status ?? (missing ? 'warning' : undefined)}
        disabled={!editable}
      />
    </span>
  );
}
