import { type ComponentProps, type ReactNode, useId } from 'react';

interface Props extends Omit<ComponentProps<'section'>, 'title'> {
  /** A noun. */
  title: ReactNode;
  /** A short text beside the title, such as a number or the progress. */
  note?: ReactNode;
  /** The card's buttons, at the right end of its head. */
  actions?: ReactNode;
}

/** One subject of a page, with its title and its buttons. */
export function Card({ title, note, actions, className = '', children, ...section }: Props) {
  const titleId = useId();
  return (
    <section {...section} className={`panel card ${className}`} aria-labelledby={titleId}>
      <header className="card-head">
        <h2 id={titleId}>{title}</h2>
        {note && <div className="card-note">{note}</div>}
        {actions && <div className="controls-end">{actions}</div>}
      </header>
      {children}
    </section>
  );
}
