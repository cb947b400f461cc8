import type { ReactNode } from 'react';

interface EmptyStateProps {
  /** Only where the whole page is empty. */
  icon?: ReactNode;
  title: string;
  /** What will be here, or why there is nothing. */
  text?: ReactNode;
  /** The button with which the seller can begin. */
  actions?: ReactNode;
}

/** Shown instead of the content when there is none yet. */
export function EmptyState({ icon, title, text, actions }: EmptyStateProps) {
  return (
    <div className="state">
      {icon && (
        <span className="state-icon" aria-hidden="true">
          {icon}
        </span>
      )}
      <h3>{title}</h3>
      {text && <p>{text}</p>}
      {actions && <div className="controls">{actions}</div>}
    </div>
  );
}

/** Shown instead of the content while it is being read. It only appears when the read takes a moment. */
export function LoadingState({ text }: { text: string }) {
  return (
    <p className="state appears-late" role="status">
      {text}
    </p>
  );
}
