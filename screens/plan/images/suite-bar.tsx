import type { ReactNode } from 'react';
import './suite-bar.css';

interface Props {
  /** What the seller chooses for the next step, such as the image channel. */
  choice?: ReactNode;
  /** What it costs and how far it is, in one line. */
  text: ReactNode;
  /** What else the seller should know. */
  hint?: ReactNode;
  /** The share of finished images, while they are made. It guesses nothing. */
  progress?: number;
  /** The buttons. The last one is the next step. */
  children?: ReactNode;
}

/** At the lower edge of the window, always in sight: what the images cost, how far they are, and the next step. */
export function SuiteBar({ choice, text, hint, progress, children }: Props) {
  return (
    <section className="panel suite-bar" aria-label="制作图片">
      {progress !== undefined && <progress value={progress} aria-label="已完成的图片" />}
      {choice}
      <div role="status">
        <b>{text}</b>
        {hint && <small>{hint}</small>}
      </div>
      <div className="controls-end">{children}</div>
    </section>
  );
}
