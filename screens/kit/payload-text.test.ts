import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localizePayload } from './payload-text.ts';

test('a payload is shown in the words of the user, and its fields as they are', () => {
  assert.deepEqual(
    localizePayload([
      { status: 'running', action: 'create', state: '', fields: { status: 'running', list: [1] } },
    ]),
    [{ 状态: '执行中', 操作: '新增', '状态（3）': '', 字段内容: { status: 'running', list: [1] } }],
  );
});
