import type { ComponentProps, KeyboardEvent } from 'react';
import { useTypedText } from '../typed-text.ts';
import { goDown } from './keyboard.ts';
import '../styles/sku-table.css';

interface Props extends Omit<ComponentProps<'input'>, 'value'> {
  sku: string;
  /** The number with which hints name the SKU. */
  number: number;
  /** Part of the field's name for screen readers. Enter goes to the next field with the same column. */
  column: string;
  value: string;
  /** What is wrong with the value. */
  mark?: string;
  /** What the seller can do in place of pasting several cells. */
  insteadOfCells?: string;
  /** A long text takes several lines. */
  wraps?: boolean;
  /** Saves the typed text, or throws when it isn't allowed. */
  send(text: string): void | Promise<void>;
}

/** A text field of the table. It is a plain input, because a full table has hundreds of them. */
export function TextCell({ sku, number, column, value, mark, insteadOfCells, wraps, send, ...input }: Props) {
  const enter = (event: KeyboardEvent) => {
    goDown(event);
    if (wraps) event.preventDefault();
  };
  const { status: _, ...typed } = useTypedText({ value, send, insteadOfCells, enter });
  // While the seller types, the mark would be about the old value.
  const shownMark = typed.value === value ? mark : undefined;
  const Field = (wraps ? 'textarea' : 'input') as 'input';
  return (
    <>
      <Field
        className="sku-field"
        aria-label={`${column}-${sku}`}
        aria-description={describedCell(number, typed.title ?? shownMark)}
        data-sku-id={sku}
        data-column={column}
        data-marked={shownMark && true}
        autoComplete="off"
        spellCheck={false}
        {...(wraps && { rows: 1 })}
        {...input}
        {...typed}
      />
      {shownMark && (
        <span className="sku-mark" aria-hidden="true">
          {shownMark}
        </span>
      )}
    </>
  );
}

/** What a screen reader adds to the name of a field: its SKU, and what is wrong with it. */
export function describedCell(number: number, mark = ''): string {
  return `第 ${number} 个SKU${mark && `，${mark}`}`;
}
