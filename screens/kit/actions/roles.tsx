import { CheckOutlined, DeleteOutlined, PlusOutlined, ToolOutlined } from '@ant-design/icons';
import { cloneElement, isValidElement, type ReactNode } from 'react';

/** What a button is for. `controls.css` gives each role its colours. */
export type UiRole = 'primary' | 'functional' | 'delete' | 'add' | 'normal';

export const DEFAULT_ROLE: UiRole = 'normal';

export const ROLE_ICONS: Readonly<Record<string, ReactNode>> = {
  primary: <CheckOutlined />,
  functional: <ToolOutlined />,
  delete: <DeleteOutlined />,
  add: <PlusOutlined />,
};

/** The icon only decorates the label, so screen readers skip it. */
export function ariaHiddenIcon(icon: ReactNode): ReactNode {
  return isValidElement<{ 'aria-hidden'?: boolean }>(icon)
    ? cloneElement(icon, { 'aria-hidden': true })
    : icon;
}
