/*
 * Renders the list into one DOM root and compares the text of its lines with the outcome expected
 * for stores that passed, failed, wait for confirmation or were confirmed. The helper renders the
 * same component again with new results, so the lines it reads belong to the latest call.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { PrecheckResult } from '../../contract/tasks.ts';
import type { Product } from './board/index.ts';
import { ValidationResultList } from './precheck-results.tsx';

/**
 * The error decides `ok`: an empty one means passed. STORE1 comes out as ST1 in the list.
 */
const result = (store: number, error = '') =>
  ({
    task_key: `r:${store}`,
    store_label: `STORE${store}`,
    ok: error === '',
    error,
    warnings: [],
    corrections: [],
  }) as unknown as PrecheckResult;

test('a product says line by line how its stores took the check', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const lines = async (...precheckResults: PrecheckResult[]) => {
    const items = precheckResults.map(({ task_key, store_label }) => ({ task_key, 店铺编号: store_label }));
    const product = { row: { items }, liveStatus: {}, precheckResults } as unknown as Product;
    await act(async () => root.render(<ValidationResultList product={product} />));
    return [...document.querySelectorAll('.task-lines > div')].map(line => line.textContent);
  };
  assert.deepEqual(await lines(result(1), result(2, '缺少主图')), ['ST1：通过', 'ST2：未通过 · 缺少主图']);
  const warned = { ...result(3), ok: false, warnings: ['价格偏低'], requires_confirmation: true };
  // Only the key differs, so both lines read ST3. The error wins over the wait for confirmation.
  assert.deepEqual(await lines(warned, { ...warned, task_key: 'r:4', error: '缺少主图' }), [
    'ST3：待确认 · 1 条提醒',
    'ST3：未通过 · 缺少主图 · 1 条提醒',
  ]);
  const reminded = { ...warned, ok: true, requires_confirmation: false };
  assert.deepEqual(await lines(reminded, { ...reminded, task_key: 'r:4', warnings_approved: true }), [
    'ST3：通过 · 1 条提醒',
    'ST3：通过 · 已确认',
  ]);
  const passed = [1, 2, 3, 4, 5].map(store => result(store));
  assert.equal((await lines(...passed)).length, 5);
  const disabled = [6, 7].map(store => result(store, '已停用'));
  // Five stores got a line each above. With seven, the five that passed fold into one line, while
  // the two failures stay apart although their text is equal.
  assert.deepEqual(await lines(...disabled, ...passed), [
    'ST6：未通过 · 已停用',
    'ST7：未通过 · 已停用',
    '5 家：通过',
  ]);
  await act(async () => root.unmount());
});
