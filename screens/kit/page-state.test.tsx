/*
 * Checks the map behind the page states, by direct writes and then through the hook. Both tests
 * share this module-wide map, so their keys differ.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { readPageState, usePageState, writePageState } from './page-state.ts';

test('the state that was written longest ago is forgotten first', () => {
  for (let key = 0; key < 16; key += 1) writePageState(`k${key}`, key);
  // A second write moves k0 to the end of the order. The seventeenth key then pushes out k1, which
  // is now the oldest.
  writePageState('k0', 'again');
  writePageState('k16', 16);
  assert.deepEqual(['k0', 'k1', 'k2'].map(readPageState), ['again', undefined, 2]);
  writePageState('k0');
  assert.equal(readPageState('k0'), undefined);
});

test('a page finds its state again, and starts afresh from one that was emptied', async () => {
  let change: (next: (count: number) => number) => void = () => {};
  function Page() {
    const [count, setCount] = usePageState('page.count', () => 1);
    change = setCount;
    return count;
  }
  const container = document.getElementById('root') as HTMLElement;
  const root = createRoot(container);
  await act(async () => root.render(<Page />));
  await act(async () => {
    // No redraw lies between the two changes, so the second must count from the hook's latest
    // value: 1, 2, 3.
    change(count => count + 1);
    change(count => count + 1);
  });
  await act(async () => root.render(null));
  await act(async () => root.render(<Page />));
  assert.equal(container.textContent, '3');
  await act(async () => root.render(null));
  // Null stays in the map, unlike undefined, yet the hook falls back to the initial 1 for it.
  writePageState('page.count', null);
  await act(async () => root.render(<Page />));
  assert.equal(container.textContent, '1');
  await act(async () => root.unmount());
});
