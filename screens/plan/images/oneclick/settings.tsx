/*
 * Shows two checkboxes and, when there is a sample, a field for the spending limit. Changes go out
 * through `own.wish` and `own.limit`, while the values shown come from the state or from the set
 * that is there.
 */
import { PictureOutlined } from '@ant-design/icons';
import { Checkbox, InputNumber } from 'antd';
import { ActionButton } from '../../../kit/actions/index.ts';
import type { SetProps } from './open-sets.ts';
import { SAMPLE_BUDGET } from './spending-limits.ts';

/** How the next set is made. Of a set that is there, only its limit can change. */
export function Settings({ own, state, set }: SetProps) {
  // An undefined `budget` shows the set's own limit or the default. Null has to stay null, or a
  // field that was just emptied would fill itself again.
  const { wishes, budget, doing } = state;
  const isBegun = set.set_id !== undefined;
  // Once the input has changed, the choices are open again, as they then concern another set.
  const isFixed = isBegun && !set.input_changed;
  // A fixed set shows what it was begun with, whatever the wishes say now.
  const hasSample = isFixed ? set.sample_requested === true : wishes.sample;
  return (
    <div className="oneclick-settings controls">
      <Checkbox
        checked={wishes.readTexts}
        disabled={isFixed}
        onChange={({ target }) => own.wish({ readTexts: target.checked })}
      >
        生成后先让我确认文字
      </Checkbox>
      <Checkbox
        checked={hasSample}
        disabled={isFixed}
        onChange={({ target }) => own.wish({ sample: target.checked })}
      >
        先做一张小样
      </Checkbox>
      {hasSample && (
        <span>
          <label htmlFor="oneclick-budget">费用上限</label>
          <InputNumber
            id="oneclick-budget"
            value={budget === undefined ? (isFixed ? set.budget_cny : SAMPLE_BUDGET) : budget}
            min={0.01}
            max={isFixed ? set.set_cap_cny : SAMPLE_BUDGET}
            step={1}
            suffix="元"
            disabled={doing !== undefined || set.working}
            onChange={own.limit}
          />
        </span>
      )}
      {isFixed && (
        <div className="controls-end">
          <ActionButton icon={<PictureOutlined />} disabled disabledReason="这个商品已经有一套">
            生成一键主图
          </ActionButton>
        </div>
      )}
    </div>
  );
}
