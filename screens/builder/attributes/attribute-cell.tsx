import { CheckOutlined, EditOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { type KeyboardEvent, memo, useState } from 'react';
import type { AttributeDefinition } from '../../../contract/category-rules.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { useTypedText } from '../../kit/typed-text.ts';
import type { AttributeEdits, ShownRow } from './attribute-rows.ts';
import { SuggestedInput } from './suggested-input.tsx';

interface CellProps {
  row?: ShownRow;
  definition?: AttributeDefinition;
  /** Show the attribute as a question of the marketplace, even when it has a value. */
  asked: boolean;
  /** What is wrong with the row; empty when nothing is. */
  problem: string;
  suggestions: string[];
  placeholder: string;
  editable: boolean;
  edits: AttributeEdits;
}

/** One attribute: its name, the marketplace's demands, and its value. */
export const AttributeCell = memo((props: CellProps) => {
  const { row, definition, asked, problem, suggestions, placeholder, editable, edits } = props;
  const name = row?.name ?? definition?.name ?? '';
  const typed = useTypedText({
    value: row?.value ?? '',
    send(value) {
      if (row) edits.edit(row, { value });
      else if (value.trim()) edits.add(name, value);
    },
  });
  const missing = definition?.required && !row?.value;

  return (
    <div
      className={missing ? 'attribute-cell attribute-missing' : 'attribute-cell'}
      data-attribute-name={name}
      tabIndex={-1}
    >
      <div className="attribute-caption">
        {definition && asked ? (
          <Question {...definition} />
        ) : (
          row && <RowCaption {...{ row, definition, problem, editable, edits }} />
        )}
        {row ? (
          <ActionButton
            type="text"
            size="small"
            uiRole="delete"
            icon={null}
            aria-label={`移除${name || '待填属性'}`}
            disabled={!editable}
            onClick={() => edits.remove(row)}
          >
            移除
          </ActionButton>
        ) : (
          <ActionButton
            type="text"
            size="small"
            uiRole="functional"
            icon={null}
            aria-label={`填入${name}`}
            disabled={!editable || !typed.value.trim()}
            disabledReason="先选择或填写一个值"
            // The field must keep the focus. Otherwise its value is sent before the click, and the button is gone.
            onMouseDown={event => event.preventDefault()}
            onClick={() => typed.onBlur()}
          >
            填入
          </ActionButton>
        )}
      </div>
      <SuggestedInput
        label={`${asked ? '建议属性值' : '属性值'}-${name}`}
        placeholder={asked ? '选择或自定义填写' : placeholder}
        disabled={!editable}
        suggestions={suggestions}
        typed={typed}
      />
    </div>
  );
});

function Question({ name, required, important, multiple, search }: AttributeDefinition) {
  return (
    <div className="attribute-name">
      <strong>{name}</strong>
      <span className={required ? 'attribute-required' : undefined}>
        （{required ? '必填' : important ? '重要' : '选填'}）
      </span>
      <small>
        {multiple && ' · 可多选，多项用顿号分隔'}
        {search && ' · 平台还有更多可选值'}
      </small>
    </div>
  );
}

type RowCaptionProps = Pick<CellProps, 'definition' | 'problem' | 'editable' | 'edits'> & { row: ShownRow };

function RowCaption({ row, definition, problem, editable, edits }: RowCaptionProps) {
  const [renaming, setRenaming] = useState(row.name === '');
  const weight = definition?.required ? '必填' : definition?.important ? '平台重要' : '';
  if (renaming)
    return <NameInput row={row} editable={editable} edits={edits} close={() => setRenaming(false)} />;
  const mark = row.value && !problem ? 'attribute-settled' : 'attribute-open';
  return (
    <div className="attribute-name">
      {weight && <span className={mark}>{weight} · </span>}
      <strong>{row.name || '待填属性'}</strong>
      <ActionButton
        type="text"
        size="small"
        icon={<EditOutlined />}
        aria-label={`修改属性名称-${row.name}`}
        disabled={!editable}
        onClick={() => setRenaming(true)}
      />
      <small className={mark} title={problem}>
        {' · '}
        {row.value ? (problem ? '请核对' : '已填写') : '待填写'}
      </small>
    </div>
  );
}

function NameInput(props: { row: ShownRow; editable: boolean; edits: AttributeEdits; close(): void }) {
  const { row, editable, edits, close } = props;
  const typed = useTypedText({ value: row.name, send: name => edits.edit(row, { name }) });
  /** After the name, the seller enters the value. The buttons between them are skipped. */
  const finish = (event: KeyboardEvent) => {
    const onwards = event.key === 'Enter' || (event.key === 'Tab' && !event.shiftKey);
    if (!onwards || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // Leaving the field sends the name.
    const cell = event.currentTarget.closest('[data-attribute-name]');
    cell?.querySelector<HTMLInputElement>('.attribute-input input')?.focus();
    close();
  };
  return (
    <div className="attribute-name">
      <Input
        {...typed}
        size="small"
        autoFocus={row.name !== ''}
        aria-label={`属性名称-${row.index}`}
        placeholder="属性名称，如：材质"
        disabled={!editable}
        onKeyDown={finish}
      />
      <ActionButton
        type="text"
        size="small"
        icon={<CheckOutlined />}
        aria-label={`完成改名-${row.index}`}
        disabled={!editable}
        onClick={close}
      >
        完成
      </ActionButton>
    </div>
  );
}
