import { CheckOutlined, DeleteOutlined, PlusOutlined, ToolOutlined } from '@ant-design/icons';
import { cloneElement, isValidElement, type ReactNode } from 'react';

/** What a button is for; the style sheet gives each role its colours. */
export type UiRole = 'primary' | 'functional' | 'delete' | 'add' | 'normal';

export const DEFAULT_ROLE: UiRole = 'normal';

export const ROLE_ICONS: Readonly<Record<string, ReactNode>> = {
  primary: <CheckOutlined />,
  functional: <ToolOutlined />,
  delete: <DeleteOutlined />,
  add: <PlusOutlined />,
};

/** Icons only decorate a label: assistive technology shall not read them out. */
export function ariaHiddenIcon(icon: ReactNode): ReactNode {
  return isValidElement<{ 'aria-hidden'?: boolean }>(icon)
    ? cloneElement(icon, { 'aria-hidden': true })
    : icon;
}
