/*
 * Runs the real assistant against a fake of window.listingApp that keeps sessions and messages in
 * module variables. A test sets those variables, the chat function or the delays, drives the
 * assistant through its public methods, and then looks at its state or at the commands in sent.
 * The variables are shared, so beforeEach resets them, together with localStorage. Reads happen
 * when a test asks for them or when an action of the assistant ends with one, as nothing here
 * starts the polling.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { AssistantMessage, AssistantSession, Instruction } from '../../contract/assistant.ts';
import { onWindowEvent } from '../kit/window-events.ts';
import { createAssistant } from './assistant.ts';

let sessions: AssistantSession[];
let messages: Record<string, AssistantMessage[]>;
let sent: string[];
/** How the assistant takes an instruction. */
let chat: (instruction: Instruction) => unknown;
/** How long an answer takes, by its command. */
let delays: Record<string, number>;

const say = (session: string, content: string, role: AssistantMessage['role'] = 'user') => {
  // The id is the number of messages before it. The assistant tells new messages from old ones by
  // id, so ids must not repeat within a session.
  const said = messages[session] ?? [];
  messages[session] = [...said, { id: `${said.length}`, role, content, attachments: [] }];
};

const answers: Record<string, (payload: never) => unknown> = {
  'agent.status': () => ({ busy: false, running: false, session_id: '', current_session_id: '' }),
  'agent.sessions.list': () => sessions,
  'agent.sessions.create'() {
    // With an empty list the new session is “s0”, also when an earlier “s0” was deleted.
    const session = { id: `s${sessions.length}`, title: '新会话' };
    sessions = [session, ...sessions];
    return session;
  },
  'agent.history': ({ session_id }: { session_id: string }) => messages[session_id] ?? [],
  'agent.work.list': () => ({ jobs: [], run: null }),
  'agent.chat': (instruction: Instruction) => chat(instruction),
  'agent.records'({ session_id, id }: { session_id: string; id: string }) {
    messages[session_id] = (messages[session_id] ?? []).filter(message => message.id !== id);
    return { done: true };
  },
  'sop.list': () => [{ id: 'p', preparation: { name: '玻璃保鲜盒' } }],
};

Object.assign(window, {
  listingApp: {
    async invoke(type: string, payload: never) {
      sent.push(type);
      // The fake changes its data first and waits afterwards, so a delay holds back the reply but
      // not the effect. The clone keeps the assistant's state apart from the fake's own objects. A
      // command without an entry is answered with undefined.
      const answer = structuredClone(await answers[type]?.(payload));
      await pause(delays[type] ?? 0);
      return answer;
    },
    // The assistant calls the returned function when an answer is over, so there has to be one.
    onEvent: () => () => {},
  },
});

beforeEach(() => {
  // The status names no session, so the first of the list, “b”, is the one that opens.
  sessions = ['b', 'a'].map(id => ({ id, title: id }));
  messages = {};
  sent = [];
  delays = {};
  chat = ({ session_id, content }) => say(session_id, content);
  localStorage.clear();
});

async function open() {
  const assistant = createAssistant();
  await assistant.read();
  return assistant;
}
const file = (name: string, content = 'x') => new window.File([content], name);

test('an empty list leads to one new session, also when two reads overlap', async () => {
  sessions = [];
  delays = { 'agent.sessions.create': 20 };
  const assistant = createAssistant();
  const first = assistant.read();
  await pause(10);
  await Promise.all([first, assistant.read()]);
  assert.equal(sessions.length, 1);
  assert.equal(assistant.state().session?.id, 's0');

  // The seller deletes it, and then the one that takes its place, before that was read again.
  for (const _ of ['first', 'second']) {
    // The assistant must have let go of the promise for its first session by now. Otherwise it
    // would take the deleted one again, and the list would stay empty.
    sessions = [];
    await assistant.read();
    assert.equal(sessions.length, 1);
  }
});

test('an instruction waits for the first read, and one for a plan outlasts the window', async () => {
  delays = { 'agent.status': 20, 'sop.get': 20 };
  const assistant = createAssistant();
  void assistant.read();
  assistant.write('你好');
  // The slow status keeps the session unknown when this begins. Without waiting for the first
  // read, send would fail for want of a session.
  await assistant.send();
  assert.deepEqual(
    assistant.state().messages.map(({ content }) => content),
    ['你好'],
  );

  assistant.write('修改本款标题');
  const isOver = assistant.send();
  while (assistant.state().text !== '') await pause(1);
  // The field is already empty, so the second assistant gets the text from storage, where an
  // instruction for a plan stays until it is over.
  assert.equal(createAssistant().state().text, '修改本款标题');
  await isOver;
});

test('without a reply, the history tells whether an instruction has arrived', async () => {
  const assistant = await open();
  for (const hasArrived of [true, false]) {
    // Both rounds send the same words. The message of the first is still in the history during the
    // second, and must not pass for a new one.
    chat = ({ session_id, content }) => {
      if (hasArrived) say(session_id, content);
      if (hasArrived) say(session_id, '已列出', 'assistant');
      return new Promise(() => {});
    };
    assistant.write('写入 家居');
    const isOver = assistant.send();
    while (assistant.state().text !== '') await pause(1);
    // With a reply in the history, two idle reads are enough to give up waiting for the answer.
    await assistant.read();
    await assistant.read();
    if (!hasArrived) {
      // A model may still be starting.
      assert.equal(assistant.state().working, true);
      // Eighteen more reads make twenty, the limit for an instruction without a reply.
      for (let reads = 2; reads < 20; reads += 1) await assistant.read();
    }
    await isOver;
    const { working, text, outcome } = assistant.state();
    assert.deepEqual(
      [working, text, outcome?.kind],
      [false, hasArrived ? '' : '写入 家居', hasArrived ? undefined : 'error'],
    );
  }
});

test('a session that was opened meanwhile stays open, and so does what was typed', async () => {
  say('a', '早上好');
  const assistant = await open();
  assistant.write('写入');
  delays = { 'agent.history': 30 };
  const earlier = assistant.read();
  await pause(10);
  // The history of “b” is already on its way and keeps its 30 ms, so it comes back after “a” has
  // opened and must be dropped.
  delays = {};
  await assistant.openSession('a');
  await earlier;
  const { session, messages: shown, text } = assistant.state();
  assert.deepEqual([session?.id, shown[0]?.content, text], ['a', '早上好', '写入']);
  // As after the window was closed.
  assert.equal(createAssistant().state().text, '写入');
});

test('a deleted message is gone at once', async () => {
  say('b', '你好');
  const assistant = await open();
  const [message] = assistant.state().messages;
  assert.ok(message);
  await assistant.remove(message);
  assert.deepEqual(assistant.state().messages, []);
});

test('files are added together or not at all, and stay after a refused instruction', async () => {
  const assistant = await open();
  await assistant.addFiles([file('notes.TXT')]);
  // A name without an ending, a pair with an empty file, and five files that would make six with
  // the one already there.
  for (const refused of [
    [file('README')],
    [file('a.txt'), file('b.txt', '')],
    Array(5).fill(file('c.txt')),
  ]) {
    await assistant.addFiles(refused);
    assert.equal(assistant.state().outcome?.kind, 'error');
  }
  // Files that are accepted also clear the message about the refused ones.
  await assistant.addFiles([file('b.txt')]);
  assert.equal(assistant.state().outcome, null);
  chat = () => {
    throw new Error('店铺资料读取失败');
  };
  assistant.write('看一下');
  await assistant.send();
  const { files, text, outcome } = assistant.state();
  assert.deepEqual([files.map(({ name }) => name), text], [['notes.TXT', 'b.txt'], '看一下']);
  assert.equal(outcome?.text, '本次指令：店铺资料读取失败');
});

test('without a product, an instruction for a plan goes nowhere', async () => {
  const assistant = await open();
  assistant.write('把标题改短一点');
  // Forgets the commands of the first read, so that the list below shows what send has caused.
  sent = [];
  await assistant.send();
  assert.match(assistant.state().outcome?.text ?? '', /^本次指令：请写明是.*哪个商品.*本款/);
  assert.equal(assistant.state().text, '把标题改短一点');
  // The products were read to find out which one is meant, but no command for a plan followed.
  assert.deepEqual(
    sent.filter(type => !type.startsWith('agent.')),
    ['sop.list'],
  );
});

test('a wish for a whole plan opens the dialog with what was entered', async () => {
  const assistant = await open();
  await assistant.addFiles([file('正面.png')]);
  assistant.write('做一个商品方案');
  const opened: unknown[] = [];
  const stop = onWindowEvent('product-plan-intake-open', intake =>
    opened.push(intake?.content, intake?.attachments?.length),
  );
  await assistant.send();
  stop();
  assert.deepEqual(opened, ['做一个商品方案', 1]);
  // For a whole plan, send returns before it empties the field, so text and file are in the dialog
  // and still here.
  assert.deepEqual([assistant.state().text, assistant.state().files.length], ['做一个商品方案', 1]);
});
