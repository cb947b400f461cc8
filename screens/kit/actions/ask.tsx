import { ActionModal } from './modal.tsx';
import '../styles/dialogs.css';

export interface Question {
  title: string;
  /** May have several lines. */
  content: string;
  okText: string;
  cancelText: string;
  danger?: boolean;
}

export type Ask = typeof ask;

/** Puts a question to the seller. Anything else than the OK is a no. */
export function ask({ title, content, okText, cancelText, danger }: Question): Promise<boolean> {
  return new Promise(resolve => {
    ActionModal.confirm({
      title,
      content: <p className="question">{content}</p>,
      okText,
      cancelText,
      // Whoever presses Enter at once has not read what they would agree to.
      autoFocusButton: 'cancel',
      okButtonProps: danger ? { 'data-ui-role': 'delete' } : undefined,
      onOk: () => resolve(true),
      onCancel: () => resolve(false),
    });
  });
}
