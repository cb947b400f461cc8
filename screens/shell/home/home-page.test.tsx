import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { IDLE_STATUS, nextStatus } from '../running-step.ts';
import { HomePage } from './home-page.tsx';

test('the runs are counted again while products are published', async () => {
  let runs = [{ status: '已发布' }];
  Object.assign(window, { listingApp: { invoke: async () => runs } });
  const place = document.getElementById('root') as HTMLElement;
  const root = createRoot(place);
  const show = (event = IDLE_STATUS) => act(async () => root.render(<HomePage event={event} />));
  const counts = () => [...place.querySelectorAll('strong')].map(({ textContent }) => textContent);

  await show();
  assert.deepEqual(counts(), ['1', '1', '0', '0']);
  runs = [{ status: '发布失败' }, { status: '待确认' }, ...runs];
  await show(nextStatus(IDLE_STATUS, { stage: '提交上架' }));
  assert.deepEqual(counts(), ['3', '1', '1', '1']);
  await act(async () => root.unmount());
});
