import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act, createElement } from 'react';
import type { RecordDeletion, RecordsReply, RecordsRequest } from '../../contract/assistant.ts';
import { onWindowEvent, type WindowEvents } from '../kit/window-events.ts';
import { clearAssistantRecords } from './clear-records.ts';

const EVENTS = ['assistant-history-changing', 'plan-list-changed', 'assistant-records-changed'] as const;
const SESSION = { action: 'delete', kind: 'session', id: 's1' } as const;
/**
 * What a confirmed clearing sends. `stop` is set from the start, because the one question already
 * says that running work will be stopped.
 */
const CLEARING = { action: 'clear', confirmed: true, stop: true } as const;

let answer: (request: RecordsRequest) => RecordsReply | Promise<RecordsReply>;
let sent: RecordsRequest[];
let events: [name: keyof WindowEvents, detail: unknown][];

Object.assign(window, {
  listingApp: {
    invoke: async (_: string, request: RecordsRequest) => {
      // Recorded before it is answered, so a reply that looks at `sent.length` counts the current
      // request too.
      sent.push(request);
      return answer(request);
    },
  },
});
// Registered once for all tests. The listener looks up `events` at each call, so the new array
// from `beforeEach` is the one that gets filled.
for (const name of EVENTS) onWindowEvent(name, detail => void events.push([name, detail]));
ConfigProvider.config({
  holderRender: dialog => createElement(ConfigProvider, { theme: { token: { motion: false } } }, dialog),
});
beforeEach(() => {
  [sent, events] = [[], []];
});

/** Presses a button of the question that is on screen. Returns what was asked. */
async function press(label: string): Promise<string> {
  const find = () =>
    [...document.querySelectorAll<HTMLButtonElement>('.ant-modal-confirm-btns button')].find(
      ({ textContent }) => textContent === label,
    );
  // Waits in real time, so `press` can't be used while `setTimeout` is mocked.
  const pause = () => act(() => new Promise(resolve => setTimeout(resolve, 5)));
  while (!find()) await pause();
  // Read before the click, since the question leaves the page with its dialog.
  const asked = document.querySelector('.question')?.textContent;
  await act(async () => find()?.click());
  // Waits until the button is gone. Otherwise the next `press` could find the dialog that is just
  // closing.
  while (find()) await pause();
  return asked ?? '';
}

test('everything is cleared only after a yes, and the conversation hears of it', async () => {
  answer = () => ({ done: true });
  const declined = clearAssistantRecords({ action: 'clear' });
  await press('返回');
  assert.equal(await declined, 'declined');
  assert.deepEqual([sent, events], [[], []]);

  const cleared = clearAssistantRecords({ action: 'clear' });
  await press('清空助手记录');
  assert.equal(await cleared, 'done');
  assert.deepEqual(sent, [CLEARING]);
  // In the order of firing: the first before the request is sent, the second after it is done, the
  // last only for a clearing, without `confirmed` and `stop`.
  assert.deepEqual(events, [
    ['assistant-history-changing', CLEARING],
    ['plan-list-changed', CLEARING],
    ['assistant-records-changed', { action: 'clear' }],
  ]);
});

test('work is stopped for a deletion only after a yes', async () => {
  answer = request => ('stop' in request ? { done: true } : { running: true, message: '正在回答你的指令' });
  const kept = clearAssistantRecords(SESSION);
  assert.match(await press('保留'), /^正在回答你的指令。/);
  assert.equal(await kept, 'declined');
  assert.deepEqual(sent, [SESSION]);
  // The history event has gone out by then, so declining still fires this one, but without a
  // detail, as nothing was deleted.
  assert.deepEqual(events.at(-1), ['plan-list-changed', undefined]);

  const deleted = clearAssistantRecords(SESSION);
  await press('停止并删除');
  assert.equal(await deleted, 'done');
  assert.deepEqual(sent.at(-1), { ...SESSION, stop: true });
});

test('a deletion that takes long, is refused or has no answer is never reported as done', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  async function ended(reply: typeof answer, request: RecordDeletion = SESSION): Promise<string> {
    [sent, answer] = [[], reply];
    let end: string | undefined;
    clearAssistantRecords(request).then(
      deleted => (end = deleted),
      ({ message }) => (end = message),
    );
    // `setImmediate` stays real and lets pending promises settle. Then the clock moves on by 500
    // ms, the time between two polls, until there is a result or an error message.
    for (; end === undefined; t.mock.timers.tick(500)) await new Promise(setImmediate);
    return end;
  }
  assert.equal(await ended(() => (sent.length > 3 ? { done: true } : { pending: true })), 'done');
  assert.equal(sent.length, 4);
  assert.equal(await ended(() => ({ pending: true })), 'open');
  // One first request and 360 polls. After these 180 seconds of mocked time the result is `open`,
  // not an error.
  assert.equal(sent.length, 361);
  assert.match(await ended(() => ({ not_done: true, message: '正在执行“更新”' })), /现在不能删除/);

  const lost = new Promise<never>(() => {});
  // The first request is lost and the second, sent by the repeat for named records, is answered.
  assert.equal(await ended(() => (sent.length > 1 ? { done: true } : lost)), 'done');
  assert.match(await ended(() => lost), /结果未知/);
  // Asked again, the next attachment would go as well.
  assert.match(await ended(() => lost, { ...SESSION, kind: 'attachment', index: 0 }), /结果未知/);
  assert.equal(sent.length, 1);
});
