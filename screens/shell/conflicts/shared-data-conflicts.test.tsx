/*
 * Checks how conflicts are shown: one by one, each with its own failure, in a dialog that waits
 * for `AntdSettings`, and with every value turned into text.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import type { SharedDataConflict } from '../../../contract/events.ts';
import { ActionModal } from '../../kit/actions/index.ts';
import { AntdSettings } from '../antd-settings.tsx';
import { formatConflictValue, openConflictDialog, SharedDataConflictList } from './shared-data-conflicts.tsx';

const root = createRoot(document.getElementById('root') as HTMLElement, { onCaughtError: () => {} });
after(() => act(async () => root.unmount()));

test('a conflict that can’t be read takes no other one along', async () => {
  Object.assign(window, { listingApp: { invoke: async () => ({}) } });
  const conflicts = [
    { kind: 'attributes', subject: '产地', reason: '没有列出内容' },
    { kind: 'attributes', subject: '材质', values: [null] },
    { kind: 'attributes', subject: '颜色', reason: '内容不同', values: [{ 颜色: '红' }] },
  ] as unknown as SharedDataConflict[];
  await act(async () => root.render(<SharedDataConflictList conflicts={conflicts} />));
  assert.match(document.body.textContent ?? '', /产地没有列出内容.*重新加载.*颜色内容不同内容 1颜色：红/);
});

test('a conflict that is reported during the start waits for the language and the palette of dialogs', async t => {
  const dialog = t.mock.method(ActionModal, 'warning', () => undefined);
  // Not awaited yet: it can't finish before `AntdSettings` is rendered below.
  const opening = openConflictDialog([]);
  await act(async () => root.render('首页'));
  assert.equal(dialog.mock.callCount(), 0);
  await act(async () => root.render(<AntdSettings>首页</AntdSettings>));
  await opening;
  assert.equal(dialog.mock.callCount(), 1);
});

test('a value in conflict reads as text', () => {
  // Each row holds the field, its value and the expected text. A nameless file is numbered by its
  // place, hence `附件 2`. Empty entries vanish from a list, and `text` wins over `name`.
  for (const [key, value, text] of [
    ['附件', [{ name: '质检.pdf' }, {}], '质检.pdf、附件 2'],
    ['附件', undefined, ''],
    ['含配件', true, '是'],
    ['材质', [{ name: '棉' }, '麻', '', { text: '丝', name: 'x' }], '棉、麻、丝'],
    ['规格', { 长: 3 }, '{"长":3}'],
    ['规格', null, 'null'],
    ['价格', 0, '0'],
    ['价格', undefined, ''],
  ] as const)
    assert.equal(formatConflictValue(key, value), text);
});
