import type { ReactNode } from 'react';
import { goDown } from '../../kit/sku-table/index.ts';
import { useTypedText } from '../../kit/typed-text.ts';
import '../../kit/styles/sku-table.css';

interface Props {
  label: string;
  /** Enter goes to the next field with the same column. */
  column: string;
  value: string;
  /** Takes over the typed text, or throws with the reason why it can't. */
  send(text: string): void;
  /** What stands beside the field. It follows each key. */
  beside?(text: string): ReactNode;
}

/** A field in a row of a product. It is a plain input, because a page of the table can have hundreds of them. */
export function CellField({ label, column, value, send, beside }: Props) {
  const { status: _, ...typed } = useTypedText({ value, send, enter: goDown });
  return (
    <>
      <input
        className="sku-field"
        aria-label={label}
        data-column={column}
        placeholder="未填写"
        inputMode="decimal"
        autoComplete="off"
        {...typed}
      />
      {beside?.(typed.value)}
    </>
  );
}
