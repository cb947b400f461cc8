/*
 * Checks the sharing of widths as plain arithmetic, then mounts the table to see stored widths
 * read, changed by keyboard, kept and forgotten. The tests share one root and localStorage, so
 * both are emptied after each. Widths are read from the col elements, rounded to whole pixels.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { ResizableTable, scaleColumnWidths } from './index.ts';

const KEY = 'tasks.test.columnWidths';
const root = createRoot(document.getElementById('root') as HTMLElement);
const show = (node: ReactNode) => act(async () => root.render(node));

afterEach(async () => {
  await show(null);
  localStorage.clear();
});

const table = {
  storageKey: KEY,
  columns: [
    { title: '标题', dataIndex: 'title' },
    { title: <b>价格</b>, dataIndex: 'price' },
  ],
  defaults: [120, 320],
  minimums: [88, 200],
  dataSource: [{ key: 1, title: 'A', price: 1 }],
};

const widths = () =>
  [...document.querySelectorAll('col')].map(column => Math.round(Number.parseFloat(column.style.width)));
const press = (grip: string, key: string) =>
  act(async () => {
    // React listens at the root, so an event that doesn't bubble would never reach the grip's
    // handler.
    const event = new KeyboardEvent('keydown', { key, bubbles: true });
    document.querySelector(`[aria-label="${grip}"]`)?.dispatchEvent(event);
  });

test('the space above the minimums is shared in proportion to the defaults', () => {
  // With 0 the defaults' total of 440 is used: 152 is left above the minimums' 288, and the first
  // column gets 88 + 152 * 120 / 440 = 129.45. With 200 nothing is left to share.
  const cases: [available: number, widths: number[]][] = [
    [0, [129.45, 310.55]],
    [600, [173.09, 426.91]],
    [200, [88, 200]],
  ];
  for (const [available, expected] of cases) {
    const scaled = scaleColumnWidths([120, 320], [88, 200], available);
    assert.deepEqual(
      scaled.map(width => Number(width.toFixed(2))),
      expected,
    );
  }
});

test('a column moved by keyboard stays within its bounds, and its width survives', async () => {
  // One step of 10 overshoots each limit: 85 becomes 88, and 4005 becomes 4000.
  localStorage.setItem(KEY, '[95,3995]');
  await show(<ResizableTable {...table} />);
  await press('标题列宽', 'ArrowLeft');
  // The second title is an element, not a string, so its grip is named by position.
  await press('第2列宽', 'ArrowRight');
  assert.deepEqual(widths(), [88, 4000]);
  // The widths are read from storage only on mounting, so the table has to go and come back.
  await show(null);
  await show(<ResizableTable {...table} />);
  assert.deepEqual(widths(), [88, 4000]);
});

test('stored widths that do not fit the table are ignored, and a reset forgets them', async () => {
  // One width below its minimum, one above 4000, too few widths, a string among them, no array,
  // and no JSON.
  for (const stored of ['[87,300]', '[100,4001]', '[100]', '["100",300]', '{"0":1}', 'broken']) {
    localStorage.setItem(KEY, stored);
    await show(<ResizableTable {...table} />);
    assert.deepEqual(widths(), [129, 311], stored);
    await show(null);
  }

  localStorage.setItem(KEY, '[100,300]');
  let reset = () => {};
  await show(
    <ResizableTable
      {...table}
      onResetReady={answer => {
        reset = answer();
      }}
    />,
  );
  assert.deepEqual(widths(), [100, 300]);
  await act(async () => reset());
  assert.deepEqual(widths(), [129, 311]);
  assert.equal(localStorage.getItem(KEY), null);

  localStorage.setItem(KEY, '[100,300]');
  // The new key forces a fresh mount. The selection column makes three columns, so the two stored
  // widths no longer fit.
  await show(<ResizableTable {...table} key="selecting" rowSelection={{}} />);
  assert.equal(widths().length, 3);
  // Index 1 is the first data column here, after the selection column.
  assert.notEqual(widths()[1], 100);
});
