/*
 * Reports a failed command in a modal dialog, with the seller's wording of the failure as its
 * title and the way to the Feishu manual below.
 */
import { ActionButton, ActionModal } from './actions/index.ts';
import { classifyFeishuError, userErrorText } from './error-text.ts';
import { MANUAL_HINT, MANUAL_NOTICE, openFeishuManual } from './feishu-manual.ts';
import { OriginalText } from './original-text.tsx';
import { failureText } from './ui-report.ts';
import './styles/dialogs.css';

/** Says that a command has failed, and where the seller finds help. */
export function CommandErrorDialog(error: unknown): void {
  const text = failureText(error);
  // The title needs no message from here, because userErrorText classifies the same text again.
  // The raw text has its secrets masked.
  const { raw } = classifyFeishuError(text);
  ActionModal.error({
    title: userErrorText(text),
    width: 520,
    content: (
      <div className="command-error">
        <ActionButton onClick={() => openFeishuManual()}>查看飞书配置说明</ActionButton>
        <strong>{MANUAL_NOTICE}</strong>
        <span>{MANUAL_HINT}</span>
        {raw && <OriginalText>{raw}</OriginalText>}
      </div>
    ),
  });
}
