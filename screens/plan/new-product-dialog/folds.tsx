import { type ReactNode, useId, useState } from 'react';

export interface Fold {
  title: string;
  /** What it holds, in a few words. */
  note?: string;
  /** It has something that the seller should see. */
  isOpen?: boolean;
  content: ReactNode;
}

/** What most sellers don't need. Closed, several stand in one row, which stays in its place when one of them is opened. */
export function Folds({ folds }: { folds: readonly Fold[] }) {
  const id = useId();
  const [open, setOpen] = useState(() => folds.filter(({ isOpen }) => isOpen).map(({ title }) => title));
  const toggle = (title: string) => {
    setOpen(open.includes(title) ? open.filter(known => known !== title) : [...open, title]);
    requestAnimationFrame(() => document.getElementById(id + title)?.scrollIntoView({ block: 'nearest' }));
  };
  return (
    <div className="intake-folds">
      <div className="intake-fold-row">
        {folds.map(({ title, note }) => (
          <button
            key={title}
            type="button"
            aria-expanded={open.includes(title)}
            aria-controls={id + title}
            onClick={() => toggle(title)}
          >
            {title}
            {note && <small>{note}</small>}
          </button>
        ))}
      </div>
      {folds
        .filter(({ title }) => open.includes(title))
        .map(({ title, content }) => (
          <section key={title} id={id + title} aria-label={title}>
            {content}
          </section>
        ))}
    </div>
  );
}
