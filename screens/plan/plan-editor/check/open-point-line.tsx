import type { ReactNode } from 'react';
import { ActionButton } from '../../../kit/actions/index.ts';

export interface Props {
  text: string;
  /** Settles it. */
  button: string;
  open(): unknown;
  disabled?: boolean;
  children?: ReactNode;
}

/** Something that is missing or forbidden, at the place where the seller looks for it. */
export function OpenPoint({ text, button, open, disabled, children }: Props) {
  return (
    <p className="open-point">
      <span>{text}</span>
      <ActionButton size="small" disabled={disabled} onClick={() => void open()}>
        {button}
      </ActionButton>
      {children}
    </p>
  );
}
