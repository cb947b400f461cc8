import { act } from 'react';

/** Enters a text as a user does. React ignores a value that is set in the usual way. */
export function typeInto(field: HTMLInputElement, text: string): Promise<void> {
  return act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
    field.dispatchEvent(new window.Event('input', { bubbles: true }));
  });
}
