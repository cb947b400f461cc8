/*
 * Renders the field into a real DOM root and reads its checkboxes back. The test plays the parent:
 * it holds the chosen ids and has to draw again after each change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { StoreRecord } from '../../contract/stores.ts';
import { StoresField } from './stores-field.tsx';

function store(record_id: string, enabled = '是'): StoreRecord {
  return { record_id, fields: { 店铺编号: record_id, 店铺后台名称: '店', 是否启用: enabled } };
}

test('stores are ticks: a disabled one can only be taken away, as can one that is gone', async () => {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const stores = [store('ST01'), store('ST02', '否'), store('ST03', '否')];
  // ST03 is disabled but chosen, and the last id matches no store, so it gets a fourth tick after
  // the three stores.
  let chosen = ['ST01', 'ST03', 'gone'];
  const draw = (all = stores) =>
    act(async () =>
      root.render(
        <StoresField
          stores={all}
          storesFailure=""
          readingStores={false}
          editable
          chosen={chosen}
          choose={ids => {
            chosen = ids;
          }}
          readStores={() => {}}
        />,
      ),
    );
  const ticks = () => [...document.querySelectorAll<HTMLInputElement>('#builder-stores input')];

  await draw();
  assert.deepEqual(
    ticks().map(({ checked, disabled }) => [checked, disabled]),
    [
      [true, false],
      [false, true],
      [true, false],
      [true, false],
    ],
  );
  for (const tick of [3, 2]) {
    await act(async () => ticks()[tick]?.click());
    // The click handler derives the new ids from the chosen prop. Without this redraw, the second
    // click would start from the old list and bring the removed id back.
    await draw();
  }
  assert.deepEqual(chosen, ['ST01']);
  assert.equal(ticks().length, 3);

  // Nine stores are one more than the ticks allow, so the searchable list takes their place.
  await draw(Array.from({ length: 9 }, (_, index) => store(`ST0${index + 1}`)));
  assert.equal(document.querySelector('#builder-stores')?.getAttribute('role'), 'combobox');
  await act(async () => root.unmount());
});
