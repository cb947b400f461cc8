/*
 * Edits the style of one store: the background and three percentages. A change doesn't go to the
 * host but into the product's unsaved edits, from which the parent derives `style` again, so the
 * fields hold no style of their own. Saving is left to the parent's `save`, for this store or for
 * all of them.
 */
import { Input, Select } from 'antd';
import { useId } from 'react';
import type { StoreStyleVisual } from '../../../../contract/images/store-styles.ts';
import { typedPercentage } from '../../../../contract/money.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { Editor } from '../editor.ts';
import { SaveRow } from '../save-row.tsx';
import { keepRow } from '../unsaved.ts';
import { BACKGROUNDS, FORBIDDEN_TEXT, fitsRange, percent, type StoreStyle } from './styles.ts';

interface Props {
  editor: Editor;
  style: StoreStyle;
  /** Those of all stores. */
  styles: StoreStyle[];
  /** Saves the shown style for these stores. */
  save(stores: StoreStyle[]): Promise<void>;
}

const OUT_OF_RANGE = '主体占比或安全边距超出允许范围';

/** The style of one store. */
export function StyleFields({ editor, style, styles, save }: Props) {
  const { product, state } = editor;
  // Taken from the product's state and handed on to the save row in place of the editor's own
  // value, so the fields and the buttons are locked together.
  const { editable } = state;
  const background = useId();
  const { store, saved, known, visual, isEdited } = style;
  const { subject_ratio: ratio, safe_margin_ratio } = visual;
  // An empty text means that the measures fit. The hint, the save button and the button for all
  // stores depend on it.
  const problem = fitsRange(visual) ? '' : OUT_OF_RANGE;

  // Keeps the whole style, not just the changed part, and compares it with `known`. With 0.25
  // saved, typing 27 keeps a row, and typing 25 again removes it, so the store no longer counts as
  // edited. The merge is shallow, so a caller that changes `min` must pass `max` along.
  const change = (part: Partial<StoreStyleVisual>) =>
    keepRow(product, 'store_styles', store, { ...visual, ...part }, known);

  // A store without any revision can save the default style unchanged, while a saved style needs
  // an edit first. The button for all stores has no such condition, because the other stores may
  // still differ from this one.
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
      <p className={problem ? 'hint style-problem' : 'hint'} role={problem ? 'alert' : undefined}>
        {problem && `${problem}。`}最小 25% ~ 85%，最大不超过 95%，安全边距 3% ~ 10%。
      </p>
      <p className="hint">商品居中，光线保留原图。禁止项：{FORBIDDEN_TEXT}。</p>
      <SaveRow
        // A store can have its style before there is a plan.
        editor={{ ...editor, editable }}
        inputs={['store_styles']}
        label="保存风格"
        problem={problem || (saved && !isEdited ? '这个风格已经保存' : '')}
        isEdited={isEdited}
        save={() => save([style])}
        drop={() => keepRow(product, 'store_styles', store)}
      >
        {styles.length > 1 && (
          <RunButton
            disabled={!editable || problem !== ''}
            disabledReason={editable ? problem : undefined}
            run={() => save(styles)}
          >
            用于全部 {styles.length} 家店铺
          </RunButton>
        )}
      </SaveRow>
    </div>
  );
}

interface PercentProps {
  label: string;
  /** A share, such as 0.25. */
  value: number;
  disabled: boolean;
  /**
   * Gets a share again, not the percentage that was typed.
   */
  change(value: number): void;
}

function PercentField({ label, value, disabled, change }: PercentProps) {
  // Several of these fields are on screen together, so each needs its own id to tie the label to
  // its input.
  const id = useId();
  // Shows a share as a percentage and sends it back as a share: 0.25 shows as 25, and a typed 30
  // is read as 3000 hundredths of a percent, which gives 0.3.
  const typed = useTypedText({
    value: String(percent(value)),
    send: text => change(typedPercentage(text) / 10_000),
    pauseMs: 300,
  });
  return (
    <>
      <label htmlFor={id}>{label}</label>
      <Input
        {...typed}
        id={id}
        className="style-percent"
        inputMode="decimal"
        suffix="%"
        disabled={disabled}
      />
    </>
  );
}
