import type { ReactNode } from 'react';

interface Props {
  name: string;
  /** The most important thing in it, while it is closed. */
  note?: ReactNode;
  isOpen: boolean;
  open(isOpen: boolean): void;
}

/** Opens what is rarely needed. It names what that is, and stays where it is. */
export function FoldButton({ name, note, isOpen, open }: Props) {
  return (
    <button type="button" className="fold-button" aria-expanded={isOpen} onClick={() => open(!isOpen)}>
      {name} {note && <span>{note}</span>} <b>{isOpen ? '收起' : '展开'}</b>
    </button>
  );
}
