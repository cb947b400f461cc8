/*
 * Checks the two copies made of a payload, one in the user's words and one without secrets.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localizePayload, maskPayload } from './payload-text.ts';

test('a payload is shown in the words of the user, and its fields as they are', () => {
  // `status` and `state` share a label, so the later one gets its position: index 2 + 1 = 3.
  assert.deepEqual(
    localizePayload([
      { status: 'running', action: 'create', state: '', fields: { status: 'running', list: [1] } },
    ]),
    [{ 状态: '执行中', 操作: '新增', '状态（3）': '', 字段内容: { status: 'running', list: [1] } }],
  );
});

test('no part of a payload shows a secret', () => {
  const payload = {
    api_key: 12345,
    steps: [{ note: 'password=hunter2', price: 3 }],
    token: null,
    page: 'tasks',
  };
  // A secret key hides even a number or null. In `note`, only the password itself is replaced.
  assert.deepEqual(maskPayload(payload), {
    api_key: '[已隐藏]',
    steps: [{ note: 'password=[已隐藏]', price: 3 }],
    token: '[已隐藏]',
    page: 'tasks',
  });
});
