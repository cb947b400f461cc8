/*
 * Draws HomePage into a DOM node and checks the texts that the seller would read. Each test puts
 * its own `listingApp.invoke` on `window` before it calls `show`, since the page asks for its data
 * as soon as it is mounted.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { IDLE_STATUS, nextStatus } from '../running-step.ts';
import { HomePage } from './home-page.tsx';

const place = document.getElementById('root') as HTMLElement;
const root = createRoot(place);
const show = (event = IDLE_STATUS) =>
  act(async () => root.render(<HomePage event={event} navigate={async () => true} />));
/**
 * The numbers come in the order of COUNTERS: all runs, published, unconfirmed, failed.
 */
const counts = () => [...place.querySelectorAll('strong')].map(({ textContent }) => textContent);

// Drawing null unmounts the page, so the next test starts with runs that were not read yet.
afterEach(() => act(async () => root.render(null)));

test('the line about examples comes into its own place when the sidecar says late that there are some', async () => {
  const samples = Promise.withResolvers();
  const answers: Record<string, unknown> = { 'stores.samples': samples.promise, 'runs.list': [] };
  Object.assign(window, { listingApp: { invoke: async (type: string) => answers[type] } });
  await show();
  assert.deepEqual(counts(), ['0', '0', '0', '0']);
  assert.equal(place.querySelector('.sample-note')?.textContent, '');
  await act(async () => samples.resolve({ samples: true }));
  assert.match(String(place.querySelector('.sample-note')?.textContent), /^示例/);
});

test('the runs are counted again while products are published', async () => {
  let runs = [{ status: '已发布' }];
  Object.assign(window, { listingApp: { invoke: async () => runs } });
  await show();
  assert.deepEqual(counts(), ['1', '1', '0', '0']);
  runs = [{ status: '发布失败' }, { status: '待确认' }, ...runs];
  // Only another stage makes the page read again. The two runs added above then raise the total
  // from 1 to 3.
  await show(nextStatus(IDLE_STATUS, { stage: '提交上架' }));
  assert.deepEqual(counts(), ['3', '1', '1', '1']);
});
