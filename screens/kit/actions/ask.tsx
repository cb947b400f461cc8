import type { ReactNode } from 'react';
import { rememberFocus } from './focus-return.ts';
import { ActionModal } from './modal.tsx';
import '../styles/dialogs.css';

export interface Question {
  title: string;
  /** May have several lines. */
  content: string;
  /** Follows the text, where it can still change. */
  note?: ReactNode;
  okText: string;
  cancelText: string;
  danger?: boolean;
  /**
   * The answer leads to another part of the page, to the next question, or back to the button. It counts once the dialog has
   * closed: until then, the dialog holds the focus.
   */
  leadsAway?: boolean;
}

export type Ask = typeof ask;

/** Asks the seller a question. True only when they press the OK button. */
export function ask(question: Question): Promise<boolean> {
  const { title, content, note, okText, cancelText, danger, leadsAway } = question;
  return new Promise(resolve => {
    // What was agreed to may have taken the button away.
    const giveBack = rememberFocus();
    let agreed = false;
    ActionModal.confirm({
      title,
      content: (
        <p className="question">
          {content}
          {note}
        </p>
      ),
      okText,
      cancelText,
      // A seller who presses Enter at once has not read the question.
      focusable: { autoFocusButton: 'cancel' },
      okButtonProps: danger ? { 'data-ui-role': 'delete' } : undefined,
      onOk: () => {
        agreed = true;
        if (!leadsAway) resolve(true);
      },
      onCancel: () => {
        if (!leadsAway) resolve(false);
      },
      afterClose: () => {
        giveBack();
        resolve(agreed);
      },
    });
  });
}
