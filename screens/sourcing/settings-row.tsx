/*
 * Shows the collection settings as a row of fields and keeps unsaved edits apart from what is
 * stored. The stored settings are polled, the form holds just the changes, and the fields show the
 * changes laid over the stored values, so a poll can bring in what was changed elsewhere without
 * losing an edit. Typed text goes through the parsers at the end, which give a value, or null for
 * an emptied filter, or throw with a text for the seller.
 */
import { Checkbox, Input, message, Select } from 'antd';
import { useId, useState, useSyncExternalStore } from 'react';
import { typedAmount, typedNumber, yuan } from '../../contract/money.ts';
import type { ImageMode } from '../../contract/sourcing/preview.ts';
import { RunButton } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { FailedNotice } from '../kit/page/index.ts';
import { usePolled } from '../kit/polling.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { useTypedText } from '../kit/typed-text.ts';
import { isTypingTaken } from '../kit/unsaved-texts.ts';
import { Failure } from './failure.tsx';
import { IMAGE_MODES } from './image-modes.ts';
import { createSettingsForm, withChanges } from './settings-form.ts';
import { REFRESH_MS } from './use-history.ts';

/** What is used for all offers that will be read, and which search results stand out. */
export function SettingsRow() {
  const stored = usePolled(REFRESH_MS, () => invokeInBackground('sourcing1688.settings_get', {}, READ_LIMIT));
  const [form] = useState(createSettingsForm);
  const { changes, failure } = useSyncExternalStore(form.subscribe, form.state);
  const modeId = useId();
  if (!stored.content)
    return stored.failure ? (
      <FailedNotice inForm title="没能读到采集设置" reason={stored.failure} retry={stored.read} />
    ) : (
      <div className="sourcing-settings" />
    );

  const { filters, multiplier, image_mode } = withChanges(stored.content, changes);
  async function save() {
    // Has to come before form.save, which sends the changes that edit has already received and
    // knows nothing of text still in a field.
    if (!isTypingTaken()) return;
    const content = await form.save();
    if (!content) return;
    // A successful save empties the changes, so without this the fields would fall back to the old
    // stored values until the next poll.
    stored.show({ content });
    void message.success('采集设置已保存');
  }
  return (
    <>
      <div className="sourcing-settings">
        <Checkbox
          checked={filters.onlyDropship}
          onChange={({ target }) => form.edit({ filters: { onlyDropship: target.checked } })}
        >
          仅一件代发
        </Checkbox>
        <span className="sourcing-field">
          <NumberField
            caption="售价"
            name="最低售价"
            placeholder="最低"
            value={filters.minPrice}
            take={text => form.edit({ filters: { minPrice: typedLimit(text) } })}
          />
          <NumberField
            caption="至"
            name="最高售价"
            placeholder="最高"
            value={filters.maxPrice}
            take={text => form.edit({ filters: { maxPrice: typedLimit(text) } })}
          />
        </span>
        <span className="sourcing-field">
          <NumberField
            caption="发货"
            name="发货小时数"
            placeholder="不限"
            value={filters.shippingHours}
            take={text => form.edit({ filters: { shippingHours: typedHours(text) } })}
          />
          小时内
        </span>
        <span className="sourcing-field">
          <NumberField
            caption="未来商品加价系数"
            value={multiplier}
            take={text => form.edit({ multiplier: typedMultiplier(text) })}
          />
        </span>
        <span className="sourcing-field">
          <label htmlFor={modeId}>图片用途</label>
          <Select
            id={modeId}
            placeholder="每次选择"
            allowClear
            options={IMAGE_MODES}
            value={image_mode ?? undefined}
            onChange={(mode?: ImageMode) => form.edit({ image_mode: mode ?? null })}
          />
        </span>
        {/* What isn't saved yet isn't used for the next offer. */}
        <RunButton uiRole={Object.keys(changes).length > 0 ? 'functional' : 'normal'} icon={null} run={save}>
          保存设置
        </RunButton>
      </div>
      <Failure text={failure} />
    </>
  );
}

interface NumberFieldProps {
  caption: string;
  /** For screen readers, where the caption isn't enough. */
  name?: string;
  placeholder?: string;
  value: number | string | null;
  /** Throws when it isn't such a number. */
  take(text: string): void;
}

function NumberField({ caption, name, placeholder, value, take }: NumberFieldProps) {
  const id = useId();
  // Null is shown as an empty field. The text is trimmed before it is parsed, so a field with only
  // spaces counts as empty.
  const typed = useTypedText({ value: String(value ?? ''), send: text => take(text.trim()) });
  return (
    <>
      <label htmlFor={id}>{caption}</label>
      <Input {...typed} id={id} aria-label={name} placeholder={placeholder} inputMode="decimal" />
    </>
  );
}

/**
 * An emptied field means no limit, which is stored as null and not as 0.
 */
function typedLimit(text: string): number | null {
  return text ? yuan(typedAmount(text)) : null;
}

/**
 * Takes the unit along if it was typed: "48小时内" and "48小时" both give 48. Fractions such as 1.5 and
 * numbers of more than four digits are refused, and an empty field means no limit.
 */
function typedHours(text: string): number | null {
  if (!text) return null;
  const hours = typedNumber(text.replace(/小时内?$/, ''));
  if (!hours || !/^\d{1,4}$/.test(hours)) throw new Error('发货时间请填写整数小时，例如 48');
  return Number(hours);
}

/**
 * Both tests are needed: 0.001 fits the pattern but is below 0.01, while 2.12345 is large enough
 * but has too many decimals. Text that typedNumber answers with null becomes empty here and fails
 * the pattern, as a multiplier can't be left out.
 */
function typedMultiplier(text: string): number {
  const factor = typedNumber(text) ?? '';
  if (!/^\d{1,4}(?:\.\d{1,4})?$/.test(factor) || Number(factor) < 0.01)
    throw new Error('加价系数请填写 0.01 以上的数字，例如 2.5');
  return Number(factor);
}
