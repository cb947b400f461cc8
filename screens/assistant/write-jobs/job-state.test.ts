/*
 * Runs writeButton over a table of job states and compares the label it returns, where a row
 * without a label expects undefined. The strict assert module keeps undefined apart from an empty
 * string.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AssistantJob } from '../../../contract/assistant.ts';
import { writeButton } from './write-button.ts';

const AGREE = '确认以上明细并写入飞书';
const CONTINUE = '核对结果并继续未完成项';
const RETRY = '确认修改并重试当前店铺';

test('a write is offered only where something can still be written', () => {
  // A store job that may be retried; the rows that use it then change one condition at a time.
  const store = { store_scope: true, retry_allowed: true };
  const cases: [status: AssistantJob['status'], context: object, rest: object, button?: string][] = [
    ['待写入', {}, {}, AGREE],
    ['待写入', { local_only: true }, {}],
    ['待核验', {}, {}, CONTINUE],
    ['失败', {}, {}, CONTINUE],
    ['写入中', {}, {}],
    ['已完成', {}, {}],
    ['已取消', {}, {}],
    ['待写入', { store_scope: true }, {}],
    ['失败', store, {}, RETRY],
    ['失败', store, { operations: [] }, '重试当前店铺'],
    ['失败', store, { retry_started: true }],
    ['失败', store, { recovery_result: '已核对' }],
    ['已替代', store, {}],
  ];
  for (const [status, context, rest, button] of cases) {
    // A single empty operation is enough, as only the length is read. The spread of rest comes
    // last so that a row can override the defaults, such as with an empty list.
    const job = { status, context, operations: [{}], retry_started: false, recovery_result: '', ...rest };
    // The job is the message, so a failure names its row.
    assert.equal(writeButton(job as unknown as AssistantJob), button, JSON.stringify(job));
  }
});
