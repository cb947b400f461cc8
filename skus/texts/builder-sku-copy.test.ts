/*
 * Checks that requests for SKU texts reach the linked job unchanged, without the draft being read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { create } from './builder-sku-copy.ts';

test('the job that prepares a draft answers for its SKU texts, and only for these', async () => {
  const job = { id: 'job' } as never;
  // `invoke` fails whenever it is called. The job's answer has no `external_request_id`, so it
  // must come back as it is.
  const { copySku: handle } = create({
    root: '/nowhere',
    invoke: (() => Promise.reject(new Error('not asked'))) as never,
    linked: draft => (draft === 'b1' ? job : undefined),
    linkedAction: async (...request) => request as never,
  });
  const request = { builder_id: 'b1', action: 'sku_copy_apply', token: 't' };
  assert.deepEqual(await handle(request), [job, 'sku_copy_apply', request]);
  assert.deepEqual(await handle({ builder_id: 'b1' }), [job, 'get', { builder_id: 'b1' }]);
  // The action is checked before any job is asked.
  await assert.rejects(handle({ builder_id: 'b1', action: 'plan_adopt' }), {
    message: '不支持的规格文案操作',
  });
  await assert.rejects(handle({ builder_id: '' }));
});
