import type { KeyboardEvent } from 'react';

/**
 * Tab stops only at the fields of a row. The arrow keys also lead to the buttons between them, from the end of a text as in
 * a spreadsheet.
 */
export function goSideways(event: KeyboardEvent): void {
  const { key, shiftKey, ctrlKey, altKey, metaKey, target } = event;
  const step = key === 'ArrowLeft' ? -1 : key === 'ArrowRight' ? 1 : 0;
  const isOther = shiftKey || ctrlKey || altKey || metaKey || event.nativeEvent.isComposing;
  const control = target as HTMLElement;
  const row = control.closest('tr');
  if (!step || isOther || !row || control.closest('.ant-select') || isInsideText(control, step)) return;
  const controls = [...row.querySelectorAll<HTMLElement>(':is(input, textarea, button):enabled')];
  const next = controls[controls.indexOf(control) + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
  if (isText(next)) next.select();
}

function isInsideText(control: HTMLElement, step: number): boolean {
  if (!isText(control)) return false;
  const { selectionStart, selectionEnd, value } = control;
  const edge = step < 0 ? 0 : value.length;
  return selectionStart !== edge || selectionEnd !== edge;
}

function isText(control: HTMLElement): control is HTMLInputElement | HTMLTextAreaElement {
  return (
    control instanceof HTMLTextAreaElement ||
    (control instanceof HTMLInputElement && control.type !== 'checkbox')
  );
}

/** Goes to the same column of the next row, as in a spreadsheet. */
export function goDown({ currentTarget }: KeyboardEvent): void {
  const field = currentTarget as HTMLInputElement;
  const column = field
    .closest('table')
    ?.querySelectorAll<HTMLInputElement>(':is(input, textarea)[data-column]:enabled');
  const fields = [...(column ?? [])].filter(({ dataset }) => dataset.column === field.dataset.column);
  const next = fields[fields.indexOf(field) + 1];
  next?.focus();
  next?.select();
}
