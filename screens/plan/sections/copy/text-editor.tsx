/*
 * Edits one text of the listing, with a field that depends on the skill. The draft belongs to the
 * caller: typing reports a new value through change, and it comes back through the props. From
 * that value each render works out what would be saved and what is still missing, which decides
 * whether saving is possible. Only the field for audiences keeps some state of its own, for the
 * raw text.
 */
import { SaveOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { useState } from 'react';
import type { CopySkill, CopyValues } from '../../../../contract/copy-skills.ts';
import { TITLE_LENGTH } from '../../../../contract/listing-text-limits.ts';
import type { ProductFact } from '../../../../contract/preparation.ts';
import { ActionButton, RunButton } from '../../../kit/actions/index.ts';
import { plainText, TEXT_NAMES, typedAudiences } from './listing-text.ts';
import { type EditedPoint, keptPoints, SellingPointsEditor } from './selling-points.tsx';
import { TitleCount } from './title-count.tsx';

/**
 * The type doesn't tie a value to its skill. The casts below hold only if the caller passes the
 * value that belongs to the skill.
 */
type Value = CopyValues[CopySkill];

interface Props {
  skill: Exclude<CopySkill, 'sku_copy'>;
  value: Value;
  facts: ProductFact[];
  editable: boolean;
  /** The seller has just opened it. */
  focused: boolean;
  change(value: Value): void;
  save(value: Value): Promise<unknown>;
  /** Drops what was typed. */
  close(): void;
}

export function TextEditor({ skill, value, facts, editable, focused, change, save, close }: Props) {
  const field = { disabled: !editable, autoFocus: focused };
  // Null for the other skills, so it also decides whether the editor for points and the button for
  // adding one are shown.
  const points = skill === 'selling_points' ? begunPoints(value as EditedPoint[]) : null;
  // The check and the save button use the points that keptPoints leaves, while the editor goes on
  // showing all of them. For the other texts this is the value itself, which is why Enter in the
  // title can save it directly.
  const ready = points ? keptPoints(points) : value;
  // An empty string means that the text can be saved. Enter in the title obeys it as well, and
  // also waits while an input method is still composing, since Enter then only confirms the
  // characters.
  const missing = missingIn(skill, ready);
  return (
    <div className="copy-editor">
      {points && <SellingPointsEditor {...{ points, facts, editable, focused, change }} />}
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
      {skill === 'audiences' && <AudiencesField field={field} value={value} change={change} />}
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
    </div>
  );
}

/**
 * Shared by every empty point that is added, so it must not be changed in place. An edit has to
 * put a new object into the list.
 */
const NO_POINT: EditedPoint = { text: '', fact_ids: [] };

/** There is always one to type in. */
function begunPoints(points: EditedPoint[]): EditedPoint[] {
  // The added point exists only in what is drawn. The caller's list stays empty until something is
  // changed.
  return points.length > 0 ? points : [NO_POINT];
}

/** What a text still needs before it can be saved. */
function missingIn(skill: CopySkill, value: Value): string {
  // Counts code points after trimming, and the number must match exactly: one character too few is
  // refused just like one too many.
  if (skill === 'title' && [...(value as string).trim()].length !== TITLE_LENGTH)
    return `标题要正好 ${TITLE_LENGTH} 个字`;
  // Works for strings and lists alike, as both have a length. For selling points it sees only the
  // kept ones.
  return value.length > 0 ? '' : '请先填写内容';
}

interface AudiencesProps extends Pick<Props, 'value' | 'change'> {
  field: { disabled: boolean; autoFocus: boolean };
}

/** Keeps the text as it is typed. A separator at its end would be lost otherwise. */
function AudiencesField({ field, value, change }: AudiencesProps) {
  // The raw text of this field. It starts empty, so an existing value is shown from the props
  // until the seller types.
  const [text, type] = useState('');
  // Compares what the typed text means with the value. After "学生；" both sides mean the same, so
  // the separator stays visible. If the value changes from elsewhere, the sides differ and the new
  // value replaces the typed text.
  const isTyped = plainText(typedAudiences(text)) === plainText(value);
  return (
    <Input.TextArea
      {...field}
      aria-label={TEXT_NAMES.audiences}
      placeholder="每行一种人群，也可以用“；”隔开"
      rows={5}
      value={isTyped ? text : plainText(value)}
      onChange={event => {
        // Both updates belong to the same event and are drawn together. With only one of them, the
        // comparison above would fail and the field would fall back to the old value.
        type(event.target.value);
        change(typedAudiences(event.target.value));
      }}
    />
  );
}
