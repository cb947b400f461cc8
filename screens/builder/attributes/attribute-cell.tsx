/*
 * Draws one attribute as a caption with actions and a value field, and turns what the seller types
 * into edits of the form. A cell has a row, a definition or both: without a row it is an open
 * question of the marketplace, and the first value entered creates the row. Values and names are
 * passed on through useTypedText to the shared edits, which find the row in the newest form. The
 * rest of the code moves the cursor, so that the seller can go on typing after a removal or a new
 * name.
 */
import { EditOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import { type KeyboardEvent, memo, useState } from 'react';
import { flushSync } from 'react-dom';
import type { AttributeDefinition } from '../../../contract/listings/category-rules.ts';
import { RowActions, RowButton } from '../../kit/page/index.ts';
import { useTypedText } from '../../kit/typed-text.ts';
import type { AttributeEdits, ShownRow } from './attribute-rows.ts';
import { SuggestedInput } from './suggested-input.tsx';

interface CellProps {
  /**
   * Missing while the marketplace asks for the attribute but the form has no entry for it.
   */
  row?: ShownRow;
  /**
   * Missing for an attribute that the marketplace doesn't ask for. Only such a row gets the button
   * for renaming.
   */
  definition?: AttributeDefinition;
  /** What is wrong with the row; empty when nothing is. */
  problem: string;
  /** Where the value comes from, when the seller hasn't entered it. */
  origin?: string;
  suggestions: string[];
  editable: boolean;
  edits: AttributeEdits;
}

/** One attribute: its name, the marketplace's demands, and its value. What is rarely done with it shows below the pointer. */
export const AttributeCell = memo((props: CellProps) => {
  const { row, definition, problem, origin, suggestions, editable, edits } = props;
  const name = row?.name ?? definition?.name ?? '';
  const typed = useTypedText({
    value: row?.value ?? '',
    send(value) {
      // An existing row also takes an empty text and stays in the list. Without a row, blank text
      // is dropped, so that merely visiting a suggested field adds nothing.
      if (row) edits.edit(row, { value });
      else if (value.trim()) edits.add(name, value);
    },
  });
  // Read only when the cell mounts: a row added without a name opens with its name field. A
  // suggested cell starts with false, and keeps that when its first value turns it into a row
  // under the same key.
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
          <>
            <span
              className="attribute-name"
              title={definition?.multiple ? '可多选，多项用顿号分隔' : undefined}
            >
              {name || '待填属性'}
            </span>
            {definition?.required && <small className={missing ? 'attribute-open' : undefined}>必填</small>}
            <small className={problem ? 'attribute-note attribute-open' : 'attribute-note'} title={problem}>
              {/* An empty field shows by itself what it lacks. */}
              {row?.value ? problem.split('：')[0] || origin : ''}
            </small>
          </>
        )}
        <RowActions>
          {row && !definition && !renaming && (
            <RowButton
              icon={<EditOutlined />}
              aria-label={`修改属性名称-${name}`}
              disabled={!editable}
              onClick={() => setRenaming(true)}
            />
          )}
          {row && (
            <RowButton
              aria-label={`移除${name || '待填属性'}`}
              disabled={!editable}
              onClick={event => goOnAfter(() => edits.remove(row), event.currentTarget)}
            >
              移除
            </RowButton>
          )}
        </RowActions>
      </div>
      <SuggestedInput
        label={`${row ? '属性值' : '建议属性值'}-${name}`}
        placeholder={placeholderOf(definition)}
        disabled={!editable}
        suggestions={suggestions}
        typed={typed}
      />
    </div>
  );
});

/** Removes an attribute. The cursor goes to its field when the marketplace still asks for it, or else to the next one. */
function goOnAfter(remove: () => void, button: HTMLElement): void {
  // The neighbours are noted before the removal, since a detached cell has no siblings left to ask
  // for.
  const cell = button.closest('.attribute-cell');
  const neighbours = [cell?.nextElementSibling, cell?.previousElementSibling];
  const more = button.closest('fieldset')?.querySelector<HTMLElement>('.attribute-more button');
  // The update must reach the DOM before isConnected is read. Otherwise the removed cell could
  // still count as present and take the cursor with it.
  flushSync(remove);
  // The order is the preference: the cell itself, the next, the previous. A cell survives when the
  // definition's field takes over its key. After the last main cell comes the block with the
  // folding button; it has no value field, so the search goes on to the previous cell.
  const fields = [cell, ...neighbours].map(
    next => next?.isConnected && next.querySelector<HTMLElement>('.attribute-input input'),
  );
  (fields.find(Boolean) || more)?.focus();
}

/**
 * The order of the checks matters: an optional attribute says that it may stay empty even when it
 * has options. A required one with the options 棉 and 麻 shows 如：棉, and one without options 请填写.
 */
function placeholderOf(definition: AttributeDefinition | undefined): string {
  if (!definition) return '填写属性值';
  const [example] = definition.options;
  if (!definition.required) return '可以不填';
  return example ? `如：${example}` : '请填写';
}

/**
 * The field takes the cursor itself only when an existing name is changed. For a row without a
 * name, the code that adds it sets the cursor, so nameless rows that are already there when the
 * panel opens don't pull it away.
 */
function NameInput(props: { row: ShownRow; editable: boolean; edits: AttributeEdits; close(): void }) {
  const { row, editable, edits, close } = props;
  const typed = useTypedText({ value: row.name, send: name => edits.edit(row, { name }) });
  /** After the name, the seller enters the value. The buttons between them are skipped. */
  const finish = (event: KeyboardEvent) => {
    const onwards = event.key === 'Enter' || (event.key === 'Tab' && !event.shiftKey);
    // While an input method is composing, Enter confirms the characters and must not end the
    // renaming. Shift+Tab keeps its usual way back.
    if (!onwards || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // Leaving the field sends the name.
    const cell = event.currentTarget.closest('[data-attribute-name]');
    // The focus moves while this input is still mounted, because close() takes it off the screen.
    cell?.querySelector<HTMLInputElement>('.attribute-input input')?.focus();
    close();
  };
  return (
    <div className="attribute-renaming">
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
