import type { ReactNode } from 'react';
import { ActionButton } from '../../kit/actions/index.ts';

interface Props {
  name: string;
  /** The most important thing in it, while it is closed. */
  note?: ReactNode;
  isOpen: boolean;
  open(isOpen: boolean): void;
}

/** Opens what is rarely needed. It names what that is, and stays where it is. */
export function FoldButton({ name, note, isOpen, open }: Props) {
  const label = isOpen ? '收起' : '展开';
  return (
    <span className="fold-button">
      <small>{name}</small>
      {note}
      <ActionButton
        type="text"
        size="small"
        icon={null}
        aria-label={`${label}${name}`}
        aria-expanded={isOpen}
        onClick={() => open(!isOpen)}
      >
        {label}
      </ActionButton>
    </span>
  );
}
