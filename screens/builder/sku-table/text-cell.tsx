import { type ComponentProps, useRef } from 'react';
import { useTypedText } from '../../kit/typed-text.ts';

interface Props extends Omit<ComponentProps<'input'>, 'value'> {
  sku: string;
  /** Part of the field's name for screen readers. Enter goes to the next field with the same column. */
  column: string;
  value: string;
  /** Saves the typed text, or throws when it isn't allowed. */
  send(text: string): void;
}

/** A text field of the table. It is a plain input, because a full table has hundreds of them. */
export function TextCell({ sku, column, value, send, ...input }: Props) {
  const refused = useRef(false);
  const typed = useTypedText({
    value,
    send(text) {
      refused.current = true;
      send(text);
      refused.current = false;
    },
    insteadOfCells: '请用下方的“从表格批量添加SKU”',
  });
  return (
    <input
      className="sku-field"
      aria-label={`${column}-${sku}`}
      data-sku-id={sku}
      data-column={column}
      autoComplete="off"
      spellCheck={false}
      {...input}
      {...typed}
      onKeyDown={event => {
        refused.current = false;
        typed.onKeyDown(event);
        const entered = event.key === 'Enter' && !event.nativeEvent.isComposing;
        if (entered && !refused.current) goDown(event.currentTarget);
      }}
    />
  );
}

/** Goes to the same column of the next row, as in a spreadsheet. */
function goDown(field: HTMLInputElement): void {
  const column = field.closest('table')?.querySelectorAll<HTMLInputElement>('input[data-column]:enabled');
  const fields = [...(column ?? [])].filter(({ dataset }) => dataset.column === field.dataset.column);
  const next = fields[fields.indexOf(field) + 1];
  next?.focus();
  next?.select();
}
