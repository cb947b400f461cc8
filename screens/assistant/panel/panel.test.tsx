/*
 * Mounts the whole panel against a fake `listingApp` and drives it with clicks and a mocked
 * interval clock. The fake answers from `products` and `deleted`, which a test changes to play
 * news from outside, while deletions made through the panel change `products` themselves. The
 * tests follow what is drawn, where the focus lands and what stays in storage.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { act, Profiler } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import type { RecordsRequest } from '../../../contract/assistant.ts';
import { DRAFT_GONE } from '../../../contract/recognized-messages.ts';
import { createAssistant } from '../assistant.ts';
import { AssistantContext } from '../assistant-context.ts';
import { AssistantHistoryPanel } from './index.tsx';

/**
 * Proposed but not adopted, with two SKUs: the card is expected to read “方案待采用 · 2 个SKU”.
 */
const job = (id: string) => ({
  id,
  state: 'editing',
  form: { skus: [{}, {}] },
  preparation: { name: `商品${id}`, operation_plan: { state: '待审核方案', proposed: {} } },
});
const session = { id: 's', title: '会话' };

let products: { id: string; name: string }[];
let deleted: string[];
let draws: number;
let root: Root;

/**
 * Keyed by command. A command that isn't listed is answered with undefined, and `agent.records`
 * takes anything but a deletion as a request for the list.
 */
const answers: Record<string, (payload: never) => unknown> = {
  'agent.status': () => ({ busy: false, running: false, session_id: '', current_session_id: 's' }),
  'agent.sessions.list': () => [session],
  'agent.history': () => [],
  'agent.work.list': () => ({ jobs: [], run: null }),
  'commander.list': () => [],
  'agent.records'(request: RecordsRequest) {
    if (request.action !== 'delete') return { items: products, epoch: 'e' };
    products = products.filter(({ id }) => id !== request.id);
    return { done: true };
  },
  'sop.get'({ id }: { id: string }) {
    if (deleted.includes(id)) throw new Error(DRAFT_GONE);
    return job(id);
  },
};
Object.assign(window, {
  listingApp: {
    // The clone makes each answer a new object. A poll without news therefore can't pass for
    // unchanged just because the reference is the same.
    invoke: async (type: string, payload: never) => structuredClone(answers[type]?.(payload)),
    onEvent: () => () => {},
  },
});

beforeEach(async () => {
  // `setTimeout` stays real, since `settle` waits on it.
  mock.timers.enable({ apis: ['setInterval'] });
  mock.method(document, 'hasFocus', () => true);
  products = ['a', 'b', 'c'].map(id => ({ id, name: `商品${id}` }));
  [deleted, draws] = [[], 0];
  // Has to come before the render: the panel reads its first current product from here.
  localStorage.setItem('sop.selected', 'b');
  const assistant = createAssistant();
  root = createRoot(document.getElementById('root') as HTMLElement);
  await act(async () => {
    assistant.follow();
    root.render(
      <AssistantContext value={assistant}>
        <Profiler id="panel" onRender={() => (draws += 1)}>
          <AssistantHistoryPanel navigate={async () => true} />
        </Profiler>
      </AssistantContext>,
    );
  });
});
afterEach(async () => {
  // Unmounting comes before the timers are reset, so intervals are cleared on the clock that
  // started them.
  await act(async () => root.unmount());
  mock.reset();
  mock.timers.reset();
});

const settle = () => act(() => new Promise(resolve => setTimeout(resolve, 10)));
const card = () => document.querySelector('.current-product')?.textContent ?? '';
/**
 * The first child of a row holds its name without the label of its delete button.
 */
const rows = () =>
  [...document.querySelectorAll('.record-list li')].map(({ firstChild }) => firstChild?.textContent);

async function press(label: string): Promise<void> {
  const button = document.querySelector<HTMLElement>(`[data-action-label="${label}"]`);
  // A scripted `click()` doesn't move the focus as a real one does, and the tests check where the
  // focus goes next.
  button?.focus();
  await act(async () => button?.click());
  await settle();
}

async function openProducts(): Promise<void> {
  await press('历史记录');
  const tabs = [...document.querySelectorAll<HTMLElement>('[role=tab]')];
  await act(async () => tabs.find(({ textContent }) => textContent === '商品')?.click());
  await settle();
}

test('polls without news draw neither the panel nor its drawer', async () => {
  await openProducts();
  assert.deepEqual(rows(), ['商品a', '商品b', '商品c']);
  // 5000 ms is as long as the card's wait and longer than the panel's 4000 ms, so each step is due
  // a read of the records.
  const poll = () => act(async () => mock.timers.tick(5000));
  // The mark below the open tab still moves.
  for (let polls = 0; polls < 3; polls += 1) await poll();
  const before = draws;
  for (let polls = 0; polls < 10; polls += 1) await poll();
  assert.equal(draws, before);
  products = [...products, { id: 'd', name: '商品d' }];
  await poll();
  assert.equal(rows().length, 4);
});

// Removing b, at index 1 of a, b, c, leaves c at index 1, and the focus goes there. Removing c
// then leaves nothing at index 1, so the focus falls back to the last row, a.
test('the seller goes on in the next row, and a removed product is no longer the current one', async () => {
  assert.match(card(), /当前商品 · 商品b.*方案待采用 · 2 个SKU/);
  await openProducts();
  await press('删除 商品b');
  assert.deepEqual(rows(), ['商品a', '商品c']);
  assert.equal(document.activeElement?.firstChild?.textContent, '商品c');
  assert.equal(card(), '');
  assert.equal(localStorage.getItem('sop.selected'), null);
  await press('删除 商品c');
  assert.equal(document.activeElement?.firstChild?.textContent, '商品a');
});

// The failed read alone changes the card; the stored id stays until the seller presses the button.
// The button then goes with the card, and the focus lands on the panel itself.
test('a product that was deleted elsewhere says so, and can be removed', async () => {
  deleted = ['b'];
  await act(async () => mock.timers.tick(5000));
  assert.match(card(), /这个商品已经删除/);
  assert.doesNotMatch(card(), /展开详情/);
  await press('移出助手');
  assert.equal(card(), '');
  assert.equal(document.activeElement?.className, 'assistant-panel');
});
