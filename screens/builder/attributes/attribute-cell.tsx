import { EditOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { type KeyboardEvent, memo, useState } from 'react';
import { flushSync } from 'react-dom';
import type { AttributeDefinition } from '../../../contract/category-rules.ts';
import { RowActions, RowButton } from '../../kit/page/index.ts';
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
  const [renaming, setRenaming] = useState(row?.name === '');
  const missing = definition?.required && !row?.value;

  return (
    <div
      className={missing ? 'attribute-cell attribute-missing' : 'attribute-cell'}
      data-attribute-name={name}
      tabIndex={-1}
    >
      <div className="attribute-caption">
        {row && renaming ? (
          <NameInput row={row} editable={editable} edits={edits} close={() => setRenaming(false)} />
        ) : (
          <Caption {...{ name, value: row?.value ?? '', definition, asked, problem }} />
        )}
        <RowActions>
          {row && !(definition && asked) && !renaming && (
            <RowButton
              icon={<EditOutlined />}
              aria-label={`修改属性名称-${name}`}
              disabled={!editable}
              onClick={() => setRenaming(true)}
            />
          )}
          {row ? (
            <RowButton
              aria-label={`移除${name || '待填属性'}`}
              disabled={!editable}
              onClick={event => goOnAfter(() => edits.remove(row), event.currentTarget)}
            >
              移除
            </RowButton>
          ) : (
            <RowButton
              aria-label={`填入${name}`}
              disabled={!editable || !typed.value.trim()}
              disabledReason={editable ? '先选择或填写一个值' : undefined}
              // The field must keep the focus. Otherwise its value is sent before the click, and the button is gone.
              onMouseDown={event => event.preventDefault()}
              onClick={() => typed.onBlur()}
            >
              填入
            </RowButton>
          )}
        </RowActions>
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

/** Removes an attribute. The cursor goes to its field when the marketplace still asks for it, or else to the next one. */
function goOnAfter(remove: () => void, button: HTMLElement): void {
  const cell = button.closest('.attribute-cell');
  const neighbour = cell?.nextElementSibling ?? cell?.previousElementSibling;
  const addButton = button.closest('fieldset')?.querySelector<HTMLElement>('[data-ui-role=add]');
  flushSync(remove);
  const next = cell?.isConnected ? cell : neighbour;
  const field = next?.querySelector<HTMLElement>('.attribute-input input') ?? addButton;
  field?.focus();
}

interface CaptionProps extends Pick<CellProps, 'definition' | 'asked' | 'problem'> {
  name: string;
  value: string;
}

/** The name, how much the marketplace wants the attribute, and its state. */
function Caption({ name, value, definition, asked, problem }: CaptionProps) {
  const mark = value && !problem ? undefined : 'attribute-open';
  const weight = weightOf(definition, asked);
  return (
    <div className="attribute-name">
      <strong>{name || '待填属性'}</strong>
      {weight && <span className={definition?.required ? mark : undefined}>（{weight}）</span>}
      {definition && asked ? (
        <small>
          {definition.multiple && ' · 可多选，多项用顿号分隔'}
          {definition.search && ' · 平台还有更多可选值'}
        </small>
      ) : (
        <small className={mark} title={problem}>
          {' · '}
          {value ? problem.split('：')[0] || '已填写' : '待填写'}
        </small>
      )}
    </div>
  );
}

function weightOf(definition: AttributeDefinition | undefined, asked: boolean): string {
  if (definition?.required) return '必填';
  if (definition?.important) return asked ? '重要' : '平台重要';
  return asked ? '选填' : '';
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
      <RowButton aria-label={`完成改名-${row.index}`} disabled={!editable} onClick={close}>
        完成
      </RowButton>
    </div>
  );
}
