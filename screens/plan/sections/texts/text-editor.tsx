/*
 * Edits one text of the listing with fields that fit its kind. The value belongs to the caller:
 * what is typed goes out through change and comes back as value. Each render works out what would
 * be saved and what is still missing, and both the save button and leaving the editor rest on
 * these two. Leaving closes the editor if nothing was typed, and saves if the text is ready.
 */
import { SaveOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { type FocusEvent, useLayoutEffect, useRef, useState } from 'react';
import { TITLE_LENGTH } from '../../../../contract/limits.ts';
import type { CopySkill, CopyValues } from '../../../../contract/products/listing-texts.ts';
import type { ProductFact } from '../../../../contract/products/preparation.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { settleWithClick } from '../../../kit/typed-text.ts';
import { plainText, TEXT_NAMES, typedAudiences } from './listing-text.ts';
import { type EditedPoint, keptPoints, SellingPointsEditor } from './selling-points.tsx';
import { TitleCount } from './title-count.tsx';

type Value = CopyValues[CopySkill];

interface Props {
  skill: Exclude<CopySkill, 'sku_copy'>;
  value: Value;
  /** It isn't what the listing says now. */
  isTyped: boolean;
  facts: ProductFact[];
  editable: boolean;
  /** The seller has just opened it. */
  focused: boolean;
  change(value: Value): void;
  save(value: Value): Promise<unknown>;
  /** Drops what was typed. */
  close(): void;
}

/** Saves by itself when the seller goes on elsewhere. A text that can't be saved yet stays open. */
export function TextEditor({ skill, value, isTyped, facts, editable, focused, change, save, close }: Props) {
  const field = { disabled: !editable, autoFocus: focused };
  // Null for the other kinds of text, which is also how the parts below tell whether to show the
  // rows.
  const points = skill === 'selling_points' ? begunPoints(value as EditedPoint[]) : null;
  // Selling points go out without the unselected and blank ones, so what is checked and saved can
  // be less than what the editor shows. If no point is left, the text counts as missing.
  const ready = points ? keptPoints(points) : value;
  const missing = missingIn(skill, ready);

  // Holds what leaving does as of the latest render, so that a call that comes after further
  // typing saves the newest value.
  const goOn = useRef(() => {});
  // Has no dependencies on purpose: it must run after every render to keep goOn up to date.
  useLayoutEffect(() => {
    goOn.current = () => {
      if (!isTyped) close();
      else if (editable && !missing) void save(ready);
    };
    // Once the editor is gone, a call that is still to come neither saves nor closes anything.
    return () => {
      goOn.current = () => {};
    };
  });
  // In React a blur bubbles, so this runs for the fields inside as well. Moving from one of them
  // to another stays within the fieldset and is ignored.
  const leave = ({ currentTarget, target, relatedTarget }: FocusEvent) => {
    // When the seller only switches to another window, the field keeps the focus.
    if (currentTarget.contains(relatedTarget) || document.activeElement === target) return;
    // The ref is read inside the arrow function. Passing goOn.current itself would tie the call to
    // the render in which the blur happened.
    settleWithClick(() => goOn.current());
  };

  return (
    // With the focus on its empty places, the seller is still in the editor.
    <fieldset className="copy-editor" aria-label={`编辑${TEXT_NAMES[skill]}`} tabIndex={-1} onBlur={leave}>
      {points && (
        <SellingPointsEditor
          points={points}
          facts={facts}
          editable={editable}
          focused={focused}
          change={change}
        />
      )}
      {skill === 'title' && (
        <>
          <Input
            {...field}
            aria-label="最终平台标题文案"
            placeholder="编辑最终平台标题"
            value={value as string}
            onChange={event => change(event.target.value)}
            onPressEnter={event => !missing && !event.nativeEvent.isComposing && void save(value)}
          />
          <TitleCount title={value as string} />
        </>
      )}
      {skill === 'description' && (
        <Input.TextArea
          {...field}
          aria-label={TEXT_NAMES.description}
          rows={5}
          value={value as string}
          onChange={event => change(event.target.value)}
        />
      )}
      {skill === 'audiences' && (
        <>
          <AudiencesField field={field} value={value} change={change} />
          <p className="hint">规划假设（可编辑，不作为已确认商品事实）</p>
        </>
      )}
      <div className="controls">
        <RunButton
          uiRole="functional"
          size="small"
          icon={<SaveOutlined />}
          disabled={!editable || missing !== ''}
          disabledReason={editable ? missing : undefined}
          run={() => save(ready)}
        >
          保存
        </RunButton>
        <ActionButton size="small" disabled={!editable} onClick={close}>
          取消
        </ActionButton>
        {points && (
          <div className="controls-end">
            <ActionButton
              uiRole="add"
              size="small"
              disabled={!editable}
              onClick={() => change([...points, NO_POINT])}
            >
              添加卖点
            </ActionButton>
          </div>
        )}
      </div>
    </fieldset>
  );
}

/**
 * One object serves for all empty rows. That works because edits copy a point instead of changing
 * it.
 */
const NO_POINT: EditedPoint = { text: '', fact_ids: [] };

/** There is always one to type in. */
function begunPoints(points: EditedPoint[]): EditedPoint[] {
  // The empty row is only shown. It becomes part of the value with the first change.
  return points.length > 0 ? points : [NO_POINT];
}

/** What a text still needs before it can be saved. */
function missingIn(skill: CopySkill, value: Value): string {
  // Spreading counts code points, where length would count UTF-16 units: an emoji such as 😀 is 1
  // here and not 2. Blanks around the title don't count.
  if (skill === 'title' && [...(value as string).trim()].length !== TITLE_LENGTH)
    return `标题要正好 ${TITLE_LENGTH} 个字`;
  // The length is that of a string or of a list, so one check serves all kinds.
  return value.length > 0 ? '' : '请先填写内容';
}

interface AudiencesProps extends Pick<Props, 'value' | 'change'> {
  field: { disabled: boolean; autoFocus: boolean };
}

/** Keeps the text as it is typed. A separator at its end would be lost otherwise. */
function AudiencesField({ field, value, change }: AudiencesProps) {
  // Empty at first, so audiences that are already there are shown from the value until the seller
  // types.
  const [text, type] = useState('');
  // Compares what the typed text stands for with the value. While both give the same audiences,
  // the field shows the text as typed; if the value is changed from outside, they differ and the
  // value is shown instead.
  const isTyped = plainText(typedAudiences(text)) === plainText(value);
  return (
    <Input.TextArea
      {...field}
      aria-label={TEXT_NAMES.audiences}
      placeholder="每行一种人群，也可以用“；”隔开"
      rows={5}
      value={isTyped ? text : plainText(value)}
      onChange={event => {
        // The raw text and the audiences read from it must be set together, or the comparison
        // above would fail and the field would drop what was typed.
        type(event.target.value);
        change(typedAudiences(event.target.value));
      }}
    />
  );
}
