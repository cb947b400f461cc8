import type { ReactNode } from 'react';

interface Props {
  caption: string;
  /** Whether it still lacks what the activity needs. Undefined when the seller can leave it empty. */
  isMissing?: boolean;
  className?: string;
  /** Has a name of its own for screen readers. */
  children: ReactNode;
}

/** A field of the form below its caption. */
export function Field({ caption, isMissing, className = '', children }: Props) {
  return (
    <div className={`activity-field ${className}`}>
      <span aria-hidden="true">
        {caption} {isMissing !== undefined && <small data-missing={isMissing || undefined}>必填</small>}
      </span>
      {children}
    </div>
  );
}
