/*
 * Lets the seller choose the store, the size, the quality and the watermark, and starts the
 * processing. Each change goes straight into the shared work object, and the values shown come
 * back from its state, so the row keeps no copy that could differ. Numbers are checked before they
 * are handed over. What a start does is decided by the page, which passes the function in.
 */
import { CheckOutlined } from '@ant-design/icons';
import { Input, Select } from 'antd';
import { useId } from 'react';
import { LONGEST_WATERMARK, MATERIAL_LIMITS } from '../../contract/limits.ts';
import { typedNumber } from '../../contract/money.ts';
import { type StoreRecord, storeLabel } from '../../contract/stores.ts';
import { RunButton } from '../kit/actions/index.ts';
import { TypedInput } from '../kit/typed-input.tsx';
import type { PhotoWork } from './photo-work.ts';
import { USUAL_OPTIONS } from './usual-options.ts';

interface Props {
  work: PhotoWork;
  state: ReturnType<PhotoWork['state']>;
  stores: StoreRecord[];
  /** The chosen one. */
  store: string | undefined;
  /**
   * Locks the store and the button. The other options can still be edited.
   */
  setupRequired: boolean;
  start(): Promise<void>;
}

/** How the photos are to be, and the button that begins. */
export function OptionsRow({ work, state, stores, store, setupRequired, start }: Props) {
  const { options, running } = state;
  // The id is made once and gets a suffix for each field, so that every label points to its own
  // input.
  const id = useId();
  return (
    <div className="materials-options">
      <div className="materials-store">
        <label htmlFor={`${id}-store`}>目标店铺</label>
        <Select
          id={`${id}-store`}
          aria-label="目标店铺"
          placeholder="选择店铺"
          notFoundContent="还没有读到店铺"
          disabled={setupRequired}
          options={stores.map(store => ({ value: store.record_id, label: storeLabel(store) }))}
          value={store}
          onChange={work.chooseStore}
        />
      </div>
      <NumberField caption="宽" name="width" work={work} options={options} />
      <NumberField caption="高" name="height" work={work} options={options} />
      <NumberField caption="质量" name="quality" work={work} options={options} />
      <div className="materials-watermark">
        <label htmlFor={`${id}-watermark`}>水印</label>
        <Input
          id={`${id}-watermark`}
          placeholder="不加水印"
          maxLength={LONGEST_WATERMARK}
          value={options.watermark}
          onChange={({ target }) => work.setOptions({ watermark: target.value })}
        />
      </div>
      <RunButton
        uiRole="primary"
        icon={<CheckOutlined />}
        disabled={setupRequired || running > 0}
        disabledReason={setupRequired ? '请先连接飞书' : '正在处理，请稍候'}
        run={start}
      >
        处理并写入飞书
      </RunButton>
    </div>
  );
}

interface NumberFieldProps extends Pick<Props, 'work'>, Pick<Props['state'], 'options'> {
  caption: string;
  /**
   * One key picks the limits, the usual value and the option to change, so it has to exist in all
   * three.
   */
  name: keyof typeof MATERIAL_LIMITS;
}

function NumberField({ caption, name, work, options }: NumberFieldProps) {
  const id = useId();
  const { least, most } = MATERIAL_LIMITS[name];
  // Checks the text before anything is changed. When it throws, the option keeps its last valid
  // number.
  function send(text: string): void {
    const typed = Number(text.trim() === '' ? 0 : typedNumber(text));
    // Zero stands for the usual value, whether typed or left by an emptied field: the width
    // becomes 800, the quality 85.
    const number = typed === 0 ? USUAL_OPTIONS[name] : typed;
    // Both limits are allowed themselves, fractions are not. The message names the field and its
    // range.
    if (!Number.isInteger(number) || number < least || number > most)
      throw new Error(`${caption}请填写 ${least} 到 ${most} 的整数`);
    // Only this option is replaced; the work merges it into the others.
    work.setOptions({ [name]: number });
  }
  return (
    <div>
      <label htmlFor={id}>{caption}</label>
      <TypedInput id={id} inputMode="numeric" value={String(options[name])} send={send} />
    </div>
  );
}
