/*
 * Lays out the open session as a card: messages, notices and the composer, with buttons for help
 * and for a new session above them. `field` is created here and filled by `Composer`, so that both
 * header actions can put the cursor into the text field. What was said and typed comes from the
 * assistant's context.
 */
import { PlusOutlined, QuestionCircleOutlined } from '@ant-design/icons';
import { useRef } from 'react';
import { NEW_SESSION } from '../../contract/assistant.ts';
import { ActionButton, ClosedReasonContext, RunButton } from '../kit/actions/index.ts';
import type { Navigate } from '../kit/navigate.ts';
import { Card } from '../kit/page/index.ts';
import { useAssistant, useAssistantPart } from './assistant-context.ts';
import { Composer } from './composer.tsx';
import { Messages } from './messages.tsx';
import { Notices } from './notices.tsx';

const HELP_REQUEST = '你能做什么？请举几个例子。';

/** One session: what was said, and the field for what the seller wants next. */
export function Conversation({ navigate }: { navigate: Navigate }) {
  const assistant = useAssistant();
  const title = useAssistantPart(({ session }) => session?.title);
  const working = useAssistantPart(({ working }) => working);
  // The help request itself doesn't count as the seller's text, so the button stays open after it
  // was pressed. Other text closes it, because `askForHelp` replaces the whole field.
  const hasText = useAssistantPart(({ text }) => text.trim() !== '' && text !== HELP_REQUEST);
  const field = useRef<HTMLTextAreaElement>(null);

  function askForHelp(): void {
    // Only fills the field. Sending is left to the seller, who can still change the words.
    assistant.write(HELP_REQUEST);
    field.current?.focus();
  }

  async function begin(): Promise<void> {
    // The cursor moves only once the new session is there. If starting it fails, the focus stays
    // where it was.
    await assistant.newSession();
    field.current?.focus();
  }

  // While the assistant works, the context gives the reason for closed buttons, and the help
  // button leaves its own undefined. Its own reason is for text that is still in the field.
  return (
    <ClosedReasonContext value={working ? '正在处理，请稍候' : ''}>
      <Card
        className="conversation"
        title={title || NEW_SESSION}
        actions={
          <>
            <ActionButton
              size="small"
              icon={<QuestionCircleOutlined />}
              disabled={working || hasText}
              disabledReason={working ? undefined : '请先发送或清空已输入的内容'}
              onClick={askForHelp}
            >
              使用帮助
            </ActionButton>
            <RunButton size="small" icon={<PlusOutlined />} disabled={working} run={begin}>
              新建会话
            </RunButton>
          </>
        }
      >
        <Messages navigate={navigate} />
        <Notices navigate={navigate} />
        <Composer field={field} />
      </Card>
    </ClosedReasonContext>
  );
}
