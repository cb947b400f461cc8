import { DownOutlined, UpOutlined } from '@ant-design/icons';
import { type MouseEvent, type ReactNode, useId, useState } from 'react';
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
      <FoldHead
        id={id}
        title={title}
        isOpen={isOpen}
        text={lacks || (isOpen ? '' : text || '可以不填')}
        isLacking={Boolean(lacks)}
        onClick={() => open(!isOpen)}
      />
      {isOpen && <div className="image-brief-fields">{children}</div>}
    </section>
  );
}

interface HeadProps {
  /** Of its title. */
  id?: string;
  title: string;
  text: string;
  /** The text says what is missing. */
  isLacking?: boolean;
  isOpen: boolean;
  onClick(event: MouseEvent<HTMLElement>): void;
}

/** The line that stays of what is folded. */
export function FoldHead({ id, title, text, isLacking = false, isOpen, onClick }: HeadProps) {
  return (
    <button type="button" className="image-brief-fold" aria-expanded={isOpen} onClick={onClick}>
      <strong id={id}>{title}</strong>
      <span data-lacking={isLacking}>{text}</span>
      {isOpen ? <UpOutlined aria-hidden /> : <DownOutlined aria-hidden />}
    </button>
  );
}
