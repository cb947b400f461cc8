import { EllipsisOutlined } from '@ant-design/icons';
import type { ComponentProps, ReactNode } from 'react';
import { ActionButton, type ActionButtonProps, MenuButton } from '../actions/index.ts';

/** The last cell of a table row: at most two buttons, and a menu with the others. */
export function RowActions({ children }: { children: ReactNode }) {
  return <div className="row-actions">{children}</div>;
}

export function RowButton(button: ActionButtonProps) {
  return <ActionButton type="text" size="small" icon={null} {...button} />;
}

interface RowMenuProps
  extends Pick<ComponentProps<typeof MenuButton>, 'menu' | 'disabled' | 'disabledReason'> {
  /** The name of the row. */
  name: string;
}

export function RowMenu({ name, ...button }: RowMenuProps) {
  return (
    <MenuButton
      type="text"
      size="small"
      icon={<EllipsisOutlined />}
      aria-label={`更多操作 ${name}`}
      {...button}
    />
  );
}
