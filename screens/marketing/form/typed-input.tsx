import { Input } from 'antd';
import type { ComponentProps } from 'react';
import { useTypedText } from '../../kit/typed-text.ts';

interface Props extends Omit<ComponentProps<typeof Input>, 'value' | 'onChange'> {
  value: string;
  /** Takes over the typed text, or throws with the reason why it can't. */
  send(text: string): void;
  /** After Enter, when the text was taken over. */
  enter?(): void;
}

/** A field of the form, in which a text stays until it was taken over. */
export function TypedInput({ value, send, enter, ...input }: Props) {
  const typed = useTypedText({ value, send });
  return (
    <Input
      autoComplete="off"
      {...input}
      {...typed}
      onKeyDown={event => {
        typed.onKeyDown(event);
        const isEntered = event.key === 'Enter' && !event.nativeEvent.isComposing;
        if (isEntered && !event.isDefaultPrevented()) enter?.();
      }}
    />
  );
}
