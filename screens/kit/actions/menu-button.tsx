import type { MenuProps } from 'antd';
import { type KeyboardEvent, useRef } from 'react';
import { ActionButton, type ActionButtonProps } from './button.tsx';
import { ActionDropdown } from './dropdown.tsx';

interface Props extends Omit<ActionButtonProps, 'onClick' | 'ref'> {
  menu: MenuProps;
}

/** A button with a menu. The focus goes into the menu when it opens, and back to the button afterwards. */
export function MenuButton({ menu, ...button }: Props) {
  const control = useRef<HTMLButtonElement>(null);
  const returnFocus = () => {
    const focused = document.activeElement;
    if (focused === document.body || focused?.closest('[role=menu]')) control.current?.focus();
  };
  const choose: MenuProps['onClick'] = item => {
    // This must come first: a dialog that opens now gives the focus back to the control that had it.
    returnFocus();
    menu.onClick?.(item);
  };
  return (
    <ActionDropdown
      trigger={['click']}
      autoFocus
      disabled={button.disabled}
      menu={{ ...menu, onClick: choose, onKeyDown: keepEnter }}
      onOpenChange={open => open || returnFocus()}
    >
      <ActionButton ref={control} {...button} />
    </ActionDropdown>
  );
}

/** The Enter that chooses an item must not also press the button that gets the focus next. */
function keepEnter(event: KeyboardEvent): void {
  if (event.key === 'Enter') event.preventDefault();
}
