import { ActionModal } from '../kit/actions/index.ts';
import type { Question } from './draft-editor/index.ts';

/** Puts a question to the seller. Anything else than the OK is a no. */
export function ask({ title, content, okText, cancelText, danger }: Question): Promise<boolean> {
  return new Promise(resolve => {
    ActionModal.confirm({
      title,
      content: <p className="builder-question">{content}</p>,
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
