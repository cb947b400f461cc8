import { LoadingOutlined } from '@ant-design/icons';
import { Fragment, useEffect, useState } from 'react';
import { useFocusInPlace } from '../kit/actions/index.ts';
import { LargePhotos } from '../kit/large-photos.tsx';
import type { Navigate } from '../kit/navigate.ts';
import { EmptyState, FailedState, LoadingState } from '../kit/page/index.ts';
import type { AssistantState, PlanTalk } from './assistant.ts';
import { useAssistant, useAssistantPart } from './assistant-context.ts';
import { MessageBubble } from './message-bubble.tsx';
import { PlanButton } from './plan-button.tsx';

/** What was said in the open session. The newest message stands at the lower edge, and stays there when an image arrives. */
export function Messages({ navigate }: { navigate: Navigate }) {
  const session = useAssistantPart(({ session }) => session?.id);
  const messages = useAssistantPart(({ messages }) => messages);
  const planTalks = useAssistantPart(({ planTalks }) => planTalks).filter(talk => talk.session === session);
  const sent = useAssistantPart(sentText);
  // Once the seller reads how their instruction has ended, the assistant can still write something else.
  const isAnswering = useAssistantPart(({ working, outcome }) => working && !outcome);
  const [enlarged, enlarge] = useState<string | null>(null);
  // A deleted message takes its button with it.
  const part = useFocusInPlace('conversation');
  // Who reads earlier messages goes on reading, until they say something themselves.
  useEffect(() => {
    if (sent) part.current?.scrollTo({ top: 0 });
  }, [sent, part]);
  const photos = messages.flatMap(({ attachments = [] }) =>
    attachments
      .filter(({ kind, src }) => kind === 'image' && src)
      .map(({ src }) => ({ key: src, path: src })),
  );
  /** Those that have followed the message at this place. */
  const talksAt = (place: number) =>
    planTalks
      .filter(({ after }) => messages.findLastIndex(({ id }) => after.some(one => one.id === id)) === place)
      .map(talk => <PlanTalkBubbles key={planTalks.indexOf(talk)} talk={talk} navigate={navigate} />);
  return (
    // Another session begins at its end, too.
    <div key={session} ref={part} className="conversation-messages" role="log" aria-label="对话">
      {isAnswering && <Answer />}
      {sent && (
        <div className="message" data-role="user">
          <p className="bubble">{sent}</p>
        </div>
      )}
      {!session && <Unread />}
      {session && messages.length + planTalks.length === 0 && !isAnswering && !sent && (
        <EmptyState title="还没有消息" text="说出要做的事，或点“使用帮助”看几个例子。" />
      )}
      {messages.length + planTalks.length > 0 && (
        <ol>
          {talksAt(-1)}
          {messages.map((message, place) => (
            <Fragment key={message.id}>
              <MessageBubble message={message} enlarge={enlarge} />
              {talksAt(place)}
            </Fragment>
          ))}
        </ol>
      )}
      <LargePhotos photos={photos} shown={enlarged} show={enlarge} />
    </div>
  );
}

function PlanTalkBubbles({ talk, navigate }: { talk: PlanTalk; navigate: Navigate }) {
  const { instruction, outcome } = talk;
  return (
    <>
      <li className="message" data-role="user">
        <p className="bubble">{instruction}</p>
      </li>
      <li className="message" data-role="assistant">
        <div className="bubble">
          {outcome.text}
          <PlanButton plan={outcome.plan} navigate={navigate} />
        </div>
      </li>
    </>
  );
}

/** The last instruction until it is one of the messages. Empty when there is none. */
function sentText({ sent, messages }: AssistantState): string {
  if (!sent) return '';
  const text = sent.text.trim();
  const isMessage = messages.slice(-2).some(({ role, content }) => role === 'user' && content === text);
  return isMessage ? '' : text || sent.files.map(({ name }) => name).join('、');
}

function Unread() {
  const { read } = useAssistant();
  const reason = useAssistantPart(({ readFailure }) => readFailure);
  return reason ? (
    <FailedState title="没能读到会话" reason={reason} retry={read} />
  ) : (
    <LoadingState text="正在读取会话…" />
  );
}

/** As far as it has come. */
function Answer() {
  const live = useAssistantPart(({ live }) => live);
  return (
    <p className="bubble" role="status">
      {live || (
        <>
          <LoadingOutlined aria-hidden="true" />
          正在处理本次指令…
        </>
      )}
    </p>
  );
}
