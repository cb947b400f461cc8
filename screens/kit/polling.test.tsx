/*
 * Follows one polled page through focus, equal answers, a failure and unmounting, while it counts
 * reads and redraws. Focus and clock are mocked, so a read happens only when the test causes it.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { usePolled } from './polling.ts';

test('a page is drawn anew only for another answer, and asks only while the seller looks at it', async () => {
  mock.timers.enable({ apis: ['setInterval'] });
  let watched = true;
  mock.method(document, 'hasFocus', () => watched);
  const look = (looks: boolean) =>
    act(async () => {
      watched = looks;
      window.dispatchEvent(new Event(looks ? 'focus' : 'blur'));
    });
  const pass = (ms: number) => act(async () => mock.timers.tick(ms));

  let answer: () => { names: string[] } = () => ({ names: ['a'] });
  let [asked, drawn] = [0, 0];
  function Page() {
    drawn += 1;
    const { content, failure } = usePolled(2000, async () => {
      asked += 1;
      return answer();
    });
    return `${content?.names}|${failure}`;
  }
  const shown = () => document.getElementById('root')?.textContent;
  const root = createRoot(document.getElementById('root') as HTMLElement);
  // Even without focus the page reads once, but it sets no interval.
  watched = false;
  await act(async () => root.render(<Page />));
  assert.deepEqual([shown(), asked], ['a|undefined', 1]);
  await look(true);

  const before = drawn;
  for (let polls = 0; polls < 5; polls += 1) await pass(2000);
  // The first read, the one on focus and five polls make 7. Each answer is a new but equal object,
  // so nothing is redrawn.
  assert.deepEqual([asked, drawn], [7, before]);

  answer = () => {
    throw new Error('数据库正忙');
  };
  await pass(2000);
  assert.equal(shown(), 'a|数据库正忙');

  answer = () => ({ names: ['b'] });
  await look(false);
  // The blur has ended the interval, so a whole minute adds nothing to the 8 reads.
  await pass(60_000);
  assert.equal(asked, 8);
  await look(true);
  assert.deepEqual([shown(), asked], ['b|undefined', 9]);

  await act(async () => root.unmount());
  // The unmounted page has removed its listeners, so focus starts no new interval.
  await look(true);
  await pass(60_000);
  assert.equal(asked, 9);
});
