/*
 * Renders the real drawer into the page and drives it as a seller would: type, close, reopen,
 * submit. One root is reused throughout, so each step depends on the state that the steps before
 * it left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ConfigProvider } from 'antd';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { OneclickSet, OneclickSlot } from '../../../../../contract/images/oneclick-set.ts';
import { EditDrawer, type LocalEdit } from './index.tsx';

/**
 * Versions are numbered from v1, and v1 stays the active one however many there are.
 */
const slot = (versions: number) => {
  const made = Array.from({ length: versions }, (_, index) => ({ version_id: `v${index + 1}` }));
  const shown = { image_path: '/a.png', active_version_id: 'v1' };
  return { id: 's1', order: 1, title: '锁鲜', versions: made, ...shown } as OneclickSlot;
};
/**
 * The total leaves 0.20 below its cap, enough for an edit at 0.12. Raising total_cny to 9.9
 * further down leaves 0.10, which isn't.
 */
const SET = {
  set_id: 's',
  edit_cny: 0.12,
  budget_cny: 8,
  spent_cny: 3,
  reserved_cny: 0,
  total_cny: 9.8,
  set_cap_cny: 8,
  total_cap_cny: 10,
} as OneclickSet;

test('what the seller wants changed waits until there is an image with it, and is offered only while it can be paid', async () => {
  const sent: LocalEdit[] = [];
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const show = (set: OneclickSet, slot: OneclickSlot | null) =>
    act(async () =>
      root.render(
        <ConfigProvider theme={{ token: { motion: false } }}>
          {slot && (
            <EditDrawer
              set={set}
              slot={slot}
              busy={false}
              choose={() => {}}
              close={() => {}}
              submit={edit => sent.push(edit)}
            />
          )}
        </ConfigProvider>,
      ),
    );
  const field = () => document.querySelector<HTMLTextAreaElement>('.edit textarea');
  await show(SET, slot(1));
  // React tracks the value set through its own property. The prototype's setter bypasses that, so
  // the input event is seen as a change and onChange runs.
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(
      field(),
      ' 换成胡萝卜 ',
    );
    field()?.dispatchEvent(new window.Event('input', { bubbles: true }) as never);
  });
  // Null unmounts the drawer. The same set, slot and number of versions give the same place for
  // the page state, so the text is there again.
  await show(SET, null);
  await show(SET, slot(1));
  await act(async () => document.querySelector<HTMLElement>('[data-action-label=提交局部修改]')?.click());
  assert.deepEqual(sent, [{ instruction: '换成胡萝卜' }]);

  // A second version changes both the key and the place, so the form starts empty.
  await show(SET, slot(2));
  assert.equal(field()?.value, '');
  await show({ ...SET, total_cny: 9.9 }, slot(2));
  assert.equal(field(), null);
  await act(async () => root.unmount());
});
