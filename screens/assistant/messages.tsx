import { LoadingOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { LargePhotos } from '../kit/large-photos.tsx';
import { EmptyState, FailedState, LoadingState } from '../kit/page/index.ts';
import { useAssistant, useAssistantPart } from './assistant-context.ts';
import { MessageBubble } from './message-bubble.tsx';

/** What was said in the open session. The newest message stands at the lower edge, and stays there when an image arrives. */
export function Messages() {
  const session = useAssistantPart(({ session }) => session?.id);
  const messages = useAssistantPart(({ messages }) => messages);
  const [enlarged, enlarge] = useState<string | null>(null);
  if (!session || messages.length === 0)
    return (
      <div className="conversation-messages">
        <div>{session ? <Waiting /> : <Unread />}</div>
        {session && <NothingSaid />}
      </div>
    );
  const photos = messages.flatMap(({ attachments }) =>
    attachments
      .filter(({ kind, src }) => kind === 'image' && src)
      .map(({ src }) => ({ key: src, path: src })),
  );
  return (
    // Another session begins at its end, too.
    <div key={session} className="conversation-messages" role="log" aria-label="对话">
      <Waiting />
      <ol>
        {messages.map(message => (
          <MessageBubble key={message.id} message={message} enlarge={enlarge} />
        ))}
      </ol>
      <LargePhotos photos={photos} shown={enlarged} show={enlarge} />
    </div>
  );
}

function NothingSaid() {
  const working = useAssistantPart(({ working }) => working);
  if (working) return null;
  return <EmptyState title="还没有消息" text="说出要做的事，或点“使用帮助”看几个例子。" />;
}

function Unread() {
  const { read } = useAssistant();
  const reason = useAssistantPart(({ readFailure }) => readFailure);
  return reason ? (
    <FailedState title="会话没有读取成功" reason={reason} retry={read} />
  ) : (
    <LoadingState text="正在读取会话…" />
  );
}

/** The answer as far as it has come. */
function Waiting() {
  const working = useAssistantPart(({ working }) => working);
  const live = useAssistantPart(({ live }) => live);
  if (!working) return null;
  return (
    <p className="bubble" role="status">
      {live || (
        <>
          <LoadingOutlined aria-hidden="true" /> 正在处理本次指令…
        </>
      )}
    </p>
  );
}
