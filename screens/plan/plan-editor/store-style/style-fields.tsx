/*
 * Edits the visual style of one store and saves it for that store or for all of them. The fields
 * show the `style` they are given: each change builds a whole new visual and hands it to
 * `keepVisual` as unsaved work of the product. Saving is up to the `save` of the caller, and is
 * possible while the product is editable and the values are in range.
 */
import { InputNumber, Select } from 'antd';
import { useId, useState } from 'react';
import type { StoreStyleVisual } from '../../../../contract/store-styles.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { same } from '../../../kit/record-parts.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { keepVisual, SAVE_PLACE } from './actions.ts';
import { BACKGROUNDS, FORBIDDEN_TEXT, fitsRange, percent, type StoreStyle } from './styles.ts';

interface Props {
  product: OpenProduct;
  style: StoreStyle;
  /** Those of all stores. */
  styles: StoreStyle[];
  /** Saves the shown style for these stores. */
  save(stores: StoreStyle[]): Promise<void>;
}

const OUT_OF_RANGE = '主体占比或安全边距超出允许范围';

/** The style of one store. */
export function StyleFields({ product, style, styles, save }: Props) {
  const { editable, outcomes } = useProduct(product);
  const background = useId();
  const { store, saved, known, visual, isEdited } = style;
  const { subject_ratio: ratio, safe_margin_ratio } = visual;
  const fits = fitsRange(visual);
  // A style that was never saved doesn't count as saved even when nothing was edited, so the
  // seller can save the shown values as they are.
  const isSaved = saved !== undefined && !isEdited;

  function change(part: Partial<StoreStyleVisual>): void {
    // The merge is shallow. A change of `subject_ratio` has to bring both `min` and `max`, or the
    // other one would be lost.
    const next = { ...visual, ...part };
    // The last outcome speaks of the values before this change, so it is cleared.
    product.tell(SAVE_PLACE, null);
    // Coming back to the known values drops the edit instead of keeping an equal copy: a margin
    // changed from 5% to 6% and back leaves nothing unsaved.
    keepVisual(product, store, same(next, known) ? undefined : next);
  }

  const closed = editable ? '' : '商品正在处理，请稍候';
  // Empty when saving is possible. The button for all stores goes by this alone and ignores
  // `isSaved`, because the other stores may still have another style.
  const reason = closed || (fits ? '' : OUT_OF_RANGE);
  return (
    <div className="style-fields">
      <div className="controls">
        <label htmlFor={background}>画布背景</label>
        <Select
          id={background}
          disabled={!editable}
          value={visual.background}
          options={Object.entries(BACKGROUNDS).map(([value, label]) => ({ value, label }))}
          onChange={(value: StoreStyleVisual['background']) => change({ background: value })}
        />
      </div>
      <div className="controls">
        <PercentField
          label="商品占图片 最小"
          value={ratio.min}
          disabled={!editable}
          change={min => change({ subject_ratio: { ...ratio, min } })}
        />
        <PercentField
          label="最大"
          value={ratio.max}
          disabled={!editable}
          change={max => change({ subject_ratio: { ...ratio, max } })}
        />
        <PercentField
          label="安全边距"
          value={safe_margin_ratio}
          disabled={!editable}
          change={margin => change({ safe_margin_ratio: margin })}
        />
      </div>
      <p className={fits ? 'hint' : 'hint style-problem'} role={fits ? undefined : 'alert'}>
        {!fits && `${OUT_OF_RANGE}。`}最小 25% ~ 85%，最大不超过 95%，安全边距 3% ~ 10%。
      </p>
      <p className="hint">商品居中，光线保留原图。禁止项：{FORBIDDEN_TEXT}。</p>
      <div className="controls">
        <RunButton
          uiRole="functional"
          disabled={Boolean(reason) || isSaved}
          disabledReason={reason || '这个风格已经保存'}
          run={() => save([style])}
        >
          保存风格
        </RunButton>
        {styles.length > 1 && (
          <RunButton disabled={Boolean(reason)} disabledReason={reason} run={() => save(styles)}>
            用于全部 {styles.length} 家店铺
          </RunButton>
        )}
        {isEdited && (
          <ActionButton type="text" onClick={() => keepVisual(product, store, undefined)}>
            放弃修改
          </ActionButton>
        )}
      </div>
      <OutcomeLine outcome={outcomes[SAVE_PLACE]} />
    </div>
  );
}

interface PercentProps {
  label: string;
  /** A share, such as 0.25. */
  value: number;
  disabled: boolean;
  change(value: number): void;
}

/**
 * Takes and reports a share but is typed in as a percentage: 30 is passed on as 0.3.
 */
function PercentField({ label, value, disabled, change }: PercentProps) {
  const id = useId();
  /** An emptied field stays empty, although it counts as 0. */
  const [emptied, setEmptied] = useState(false);
  return (
    <>
      <label htmlFor={id}>{label}</label>
      <InputNumber
        id={id}
        suffix="%"
        step={1}
        disabled={disabled}
        value={emptied ? null : percent(value)}
        onChange={typed => {
          // An emptied field reports null, which `Number` turns into 0. Without this flag a 0
          // would appear in the field as soon as the seller clears it to type another number.
          setEmptied(typed === null);
          change(Number(typed) / 100);
        }}
      />
    </>
  );
}
