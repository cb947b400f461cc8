/*
 * Feeds the hook a stubbed sidecar and mocked timers, and records every value it renders.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { useSampleStores } from './sample-stores.ts';

test('a sidecar that ends again and again before it can answer does not make sample stores real', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let asked = 0;
  const invoke = async () => {
    asked += 1;
    // Three such failures are more than the two others that would end the asking with false.
    if (asked <= 3) throw new Error('助手服务退出(代码 1)');
    return { samples: true };
  };
  Object.assign(window, { listingApp: { invoke } });
  const shown: unknown[] = [];
  function Shown() {
    shown.push(useSampleStores());
    return null;
  }
  const root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => root.render(<Shown />));
  // Each pause needs its own act, because the next timer is set only after another failed call.
  for (const pauseMs of [1000, 2000, 4000]) await act(async () => t.mock.timers.tick(pauseMs));
  assert.deepEqual([asked, shown], [4, [undefined, true]]);
  await act(async () => root.unmount());
});
