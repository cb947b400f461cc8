/*
 * Collects the strings and numbers in a React node depth first; an icon, null or a boolean adds
 * nothing.
 */
import { isValidElement, type ReactNode } from 'react';

/** The plain text of a label. */
export function childrenText(node: ReactNode): string {
  if (typeof node === 'string' || typeof node === 'number') return String(node);
  if (Array.isArray(node)) return node.map(childrenText).join('');
  if (isValidElement<{ children?: ReactNode }>(node)) return childrenText(node.props.children);
  return '';
}
