import { DownOutlined, UpOutlined } from '@ant-design/icons';
import { type ReactNode, useId, useState } from 'react';
import type { Summary } from './summaries.ts';

interface Props {
  title: string;
  summary: Summary;
  /** It is open at first. */
  isFirst: boolean;
  children: ReactNode;
}

/** A part of the brief that folds to one line. It opens when something is missing in it, and never closes by itself. */
export function Section({ title, summary: { text, lacks }, isFirst, children }: Props) {
  const id = useId();
  const [isOpen, open] = useState(isFirst || Boolean(lacks));
  if (lacks && !isOpen) open(true);
  return (
    <section aria-labelledby={id}>
      <button type="button" className="image-brief-fold" aria-expanded={isOpen} onClick={() => open(!isOpen)}>
        <strong id={id}>{title}</strong>
        <span data-lacking={Boolean(lacks)}>{lacks || (!isOpen && (text || '可以不填'))}</span>
        {isOpen ? <UpOutlined aria-hidden /> : <DownOutlined aria-hidden />}
      </button>
      {isOpen && <div className="image-brief-fields">{children}</div>}
    </section>
  );
}
