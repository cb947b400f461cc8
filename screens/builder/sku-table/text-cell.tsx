import { type ComponentProps, useRef } from 'react';
import { useTypedText } from '../../kit/typed-text.ts';

interface Props extends Omit<ComponentProps<'input'>, 'value'> {
  sku: string;
  /** Names the field to assistive technology, and the column in which Enter goes down. */
  column: string;
  value: string;
  /** Takes over what was typed, or refuses it by throwing. */
  send(text: string): void;
}

/** A field of the table. A hundred rows hold hundreds of them, so it is a plain input. */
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

/** As in a spreadsheet: on to the same column of the next row. */
function goDown(field: HTMLInputElement): void {
  const column = field.closest('table')?.querySelectorAll<HTMLInputElement>('input[data-column]:enabled');
  const fields = [...(column ?? [])].filter(({ dataset }) => dataset.column === field.dataset.column);
  const next = fields[fields.indexOf(field) + 1];
  next?.focus();
  next?.select();
}
