/*
 * Draws a button that keeps no state of its own: a click passes the opposite of isOpen to toggle,
 * and the caller must hand the new value back.
 */
import type { ReactNode } from 'react';

interface Props {
  isOpen: boolean;
  toggle(isOpen: boolean): void;
  disabled?: boolean;
  className?: string;
  children: ReactNode;
}

/** A line that unfolds something below it. */
export function Fold({ isOpen, toggle, disabled, className = '', children }: Props) {
  return (
    <button
      type="button"
      className={`offer-fold ${className}`}
      aria-expanded={isOpen}
      disabled={disabled}
      onClick={() => toggle(!isOpen)}
    >
      {children}
    </button>
  );
}
