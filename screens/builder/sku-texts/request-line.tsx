import { Alert } from 'antd';
import type { EditingState, Work } from './editing.ts';

/** What runs, or how it has ended, beside the buttons for these kinds of work. */
export function RequestLine({ state: { running, outcome }, of }: { state: EditingState; of: Work[] }) {
  const shown = running && of.includes(running.work) ? { kind: 'info', text: running.label } : null;
  const ended = outcome && of.includes(outcome.work) ? outcome : null;
  const { kind, text } = shown ?? ended ?? {};
  return (
    <span
      className={shown ? 'sku-copy-outcome appears-late' : 'sku-copy-outcome'}
      data-kind={kind}
      role="status"
    >
      {text}
    </span>
  );
}

/** What the seller has to check after a request. */
export function RequestNotes({ state: { outcome }, of }: { state: EditingState; of: Work }) {
  const notes = (outcome?.work === of && outcome.notes) || [];
  return notes.map(note => <Alert key={note} className="alert-line" showIcon type="warning" title={note} />);
}
