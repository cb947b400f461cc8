/*
 * Renders the messages with a real assistant over a faked `invoke` and clicks the first delete
 * button of an attachment twice in a row. `attachments` plays the stored data: the history serves
 * it and a deletion shortens it. A second request that slipped through would therefore show as one
 * more missing name.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { MessageAttachment } from '../../contract/assistant.ts';
import { createAssistant } from './assistant.ts';
import { AssistantContext } from './assistant-context.ts';
import { Messages } from './messages.tsx';

/**
 * The kind `text` keeps image loading out of the test.
 */
let attachments: MessageAttachment[] = ['正面', '背面', '细节'].map(name => ({
  name,
  kind: 'text',
  src: '',
}));

/**
 * One answer for each request type that is expected here. A type without an entry gets undefined.
 */
const answers: Record<string, (payload: never) => unknown> = {
  'agent.status': () => ({ busy: false, running: false, session_id: '', current_session_id: 's' }),
  'agent.sessions.list': () => [{ id: 's', title: '会话' }],
  'agent.history': () => [{ id: 'm', role: 'user', content: '你好', attachments }],
  'agent.work.list': () => ({ jobs: [], run: null }),
  'agent.records'({ index }: { index: number }) {
    // Makes a new array, so a history handed out earlier keeps its attachments.
    attachments = attachments.toSpliced(index, 1);
    return { done: true };
  },
};

test('a double click deletes one attachment, not the next one as well', async () => {
  Object.assign(window, {
    listingApp: { invoke: async (type: string, payload: never) => answers[type]?.(payload) },
  });
  const assistant = createAssistant();
  // Read before rendering, so that the message and its buttons are there at once instead of the
  // loading state.
  await assistant.read();
  const root = createRoot(document.getElementById('root') as HTMLElement);
  after(() => act(async () => root.unmount()));
  await act(async () =>
    root.render(
      <AssistantContext value={assistant}>
        <Messages navigate={async () => true} />
      </AssistantContext>,
    ),
  );
  // Looks the button up at each click, so the second one hits whichever attachment comes first by
  // then.
  const click = () => document.querySelector<HTMLElement>('[aria-label^="删除附件"]')?.click();
  await act(async () => {
    click();
    // The second click follows after a microtask, without waiting for the deletion to end.
    await Promise.resolve();
    click();
  });
  // Gives the deletion time to finish. Had both clicks counted, only “细节” would be left.
  await act(() => new Promise(resolve => setTimeout(resolve, 10)));
  assert.deepEqual(
    attachments.map(({ name }) => name),
    ['背面', '细节'],
  );
});
