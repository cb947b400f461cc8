/*
 * Drives the card through fake timers and a fake bridge, so the test alone decides when a request
 * is made and when it is answered. Each call to invoke is stored in requests in the order it was
 * made, and the numbers passed to answer are positions in that list. The steps build on each
 * other: one extra or missing request would shift every later index.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { CategorySyncCard } from './category-sync-card.tsx';

interface Request {
  type: string;
  reply: PromiseWithResolvers<object>;
}

test('one status read at a time, unless it is lost, and none takes back the result of a sync', async () => {
  mock.timers.enable({ apis: ['setInterval', 'setTimeout'] });
  mock.method(document, 'hasFocus', () => true);
  const requests: Request[] = [];
  const invoke = (type: string) => {
    const reply = Promise.withResolvers<object>();
    requests.push({ type, reply });
    return reply.promise;
  };
  Object.assign(window, { listingApp: { invoke } });
  // Four seconds is the card's polling interval, so one tick makes at most one new read due.
  const tick = () => act(async () => mock.timers.tick(4000));
  const answer = (index: number, status: object) => act(async () => requests[index]?.reply.resolve(status));
  const shown = () => document.body.textContent ?? '';
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => root.render(<CategorySyncCard />));

  await tick();
  await tick();
  assert.equal(requests.length, 1);

  const sync = () => act(async () => document.querySelector('button')?.click());
  await sync();
  await answer(1, { phase: 'running', running: true, message: '正在同步', data: { version: 'B', count: 2 } });
  // Request 0 was sent before the sync but is answered after it. Version A must not replace
  // version B.
  await answer(0, { phase: 'idle', running: false, message: '', data: { version: 'A', count: 1 } });
  assert.match(shown(), /类目版本：B · 2 个类目/);
  assert.match(shown(), /正在同步/);

  await tick();
  await act(async () => requests[2]?.reply.reject(new Error('连接中断 token=abc')));
  assert.match(shown(), /B · 2 个类目.*连接中断 token=\[已隐藏\]/);
  await tick();
  assert.deepEqual(
    requests.map(({ type }) => type),
    ['category.status', 'category.sync', 'category.status', 'category.status'],
  );

  // Nine ticks are 36 seconds. Request 3 stays unanswered, so request 4 exists only if the poll
  // has given up waiting for it.
  for (let waited = 0; waited < 9; waited += 1) await tick();
  await answer(4, { phase: 'idle', running: false, message: '', data: { version: 'C', count: 3 } });
  assert.match(shown(), /C · 3 个类目/);

  await sync();
  await act(async () => requests[5]?.reply.reject(new Error('平台没有答复')));
  await tick();
  // An idle status says nothing about the failed sync, so its alert has to stay.
  await answer(6, { phase: 'idle', running: false, message: '', data: { version: 'C', count: 3 } });
  assert.match(shown(), /类目没有同步成功平台没有答复/);
  await act(async () => root.unmount());
  mock.timers.reset();
});
