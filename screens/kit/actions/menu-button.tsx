import type { MenuProps } from 'antd';
import { type KeyboardEvent, useRef } from 'react';
import { ActionButton, type ActionButtonProps } from './button.tsx';
import { ActionDropdown } from './dropdown.tsx';

interface Props extends Omit<ActionButtonProps, 'onClick' | 'ref'> {
  menu: MenuProps;
}

/** A button with a menu that the keyboard reaches, too: into it as it opens, and back to the button. */
export function MenuButton({ menu, ...button }: Props) {
  const control = useRef<HTMLButtonElement>(null);
  const returnFocus = () => {
    const focused = document.activeElement;
    if (focused === document.body || focused?.closest('[role=menu]')) control.current?.focus();
  };
  const choose: MenuProps['onClick'] = item => {
    // What opens now gives the focus back to where it was.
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

/** Otherwise the same Enter would press whatever has the focus once an item was chosen. */
function keepEnter(event: KeyboardEvent): void {
  if (event.key === 'Enter') event.preventDefault();
}
