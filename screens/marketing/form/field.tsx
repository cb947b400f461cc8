import type { ReactNode } from 'react';

interface Props {
  caption: string;
  className?: string;
  /** Has a name of its own for screen readers. */
  children: ReactNode;
}

/** A field of the form below its caption. */
export function Field({ caption, className = '', children }: Props) {
  return (
    <div className={`activity-field ${className}`}>
      <span aria-hidden="true">{caption}</span>
      {children}
    </div>
  );
}
