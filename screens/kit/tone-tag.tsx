/*
 * Wraps the antd Tag and adds a class for the tone that statusWordTone derives from the text of
 * the children and the color.
 */
import { Tag } from 'antd';
import type { ComponentProps } from 'react';
import { childrenText } from './actions/children-text.ts';
import { statusWordTone } from './state-colors.tsx';

export function ToneTag({ children, className = '', color, ...tag }: ComponentProps<typeof Tag>) {
  return (
    <Tag
      {...tag}
      color={color}
      className={`tone-tag word-${statusWordTone(childrenText(children), color)} ${className}`}
    >
      {children}
    </Tag>
  );
}
