/*
 * Wraps the menu's click handler so that choosing an item starts a tracked action named after it.
 * A menu without a handler passes through unchanged.
 */
import { Dropdown, type DropdownProps, type MenuProps } from 'antd';
import { type ReactNode, useId } from 'react';
import { runTrackedAction } from './action-records.ts';
import { childrenText } from './children-text.ts';

/** A menu button whose items run as tracked actions. */
export function ActionDropdown({ menu, ...dropdown }: DropdownProps) {
  // Keeps the action keys of two menus apart when their items share a key.
  const id = useId();
  const choose = menu?.onClick;
  const tracked: DropdownProps['menu'] = choose && {
    ...menu,
    onClick: info => {
      const label = itemLabel(menu.items, info.key) || '处理';
      // Nothing awaits this promise, so a rejection has to end here or it would be reported as
      // unhandled.
      runTrackedAction(`dropdown|${id}|${info.key}`, label, () => choose(info)).catch(() => {});
    },
  };
  return <Dropdown {...dropdown} menu={tracked ?? menu} />;
}

/**
 * Searches the top level only. For a key it doesn't find, the text is empty and the caller falls
 * back to 处理.
 */
function itemLabel(items: MenuProps['items'], key: string): string {
  const item = items?.find(item => item?.key === key) as { label?: ReactNode } | undefined;
  return childrenText(item?.label);
}
