import { Input } from 'antd';
import type { ComponentProps } from 'react';
import { useTypedText } from './typed-text.ts';

interface Props
  extends Omit<ComponentProps<typeof Input>, 'value' | 'onChange'>,
    Pick<Parameters<typeof useTypedText>[0], 'value' | 'send' | 'enter'> {}

/** A field in which a text stays until it was taken over. */
export function TypedInput({ value, send, enter, ...input }: Props) {
  return <Input autoComplete="off" {...input} {...useTypedText({ value, send, enter })} />;
}
