/*
 * Runs `logged` with answers that the tests hand in instead of a model. Each call of `intake`
 * makes a temporary root of its own, removed when its test ends. The tests compare two things:
 * what the caller of the recognition receives, and which entries stand in the log file afterwards.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { RecognizedSkus, SkuTextOrder } from '../../../contract/products/photo-recognition.ts';
import { logged } from './log.ts';

const ORDER: SkuTextOrder = { mode: 'text', text: '6只装', skus: [], images: [] };

/**
 * `answer` is a function, called inside an async one, so an error that it throws becomes a
 * rejected promise. `logged` takes failures from `.catch` on that promise.
 */
function intake(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'intake-'));
  t.after(() => rmSync(root, { recursive: true }));
  const log = join(root, 'runtime/logs/product-intake.jsonl');
  const recognize = (answer: () => RecognizedSkus) =>
    logged(root, async () => answer())('builder.product_intake_recognize', ORDER, 'q1');
  return { log, recognize };
}

test('the log tells what each recognition has cost, and no secret', async t => {
  const { log, recognize } = intake(t);
  const paid: RecognizedSkus = { cost: 0.02, request_records: [{ id: 'r1', status: 'completed' }] };
  await recognize(() => paid);
  await recognize(() => ({ error: { message: 'Cookie: s=1', api_key: 'abc' } }));
  // The caller gets `null` unchanged, although the log has an error entry for it.
  assert.equal(await recognize(() => null as never), null);
  const broken = () => {
    throw new Error('密钥无效：sk-abcdefghijklmnopqrst');
  };
  await assert.rejects(recognize(broken), /密钥无效/);

  const lines = readFileSync(log, 'utf8').trimEnd().split('\n');
  const entries = lines.map(line => {
    // Both times differ from run to run, so they are left out of the comparison.
    const { at, finished_at, ...entry } = JSON.parse(line);
    return entry;
  });
  const order = { mode: 'text', request_id: 'q1', usage: null };
  // `paid` is spread later and replaces `cost` and `request_records`. The last entry goes without
  // these fields, because a rejected recognition logs only its usage, status and error.
  const unpaid = { cost: null, known_cost: null, usage_complete: null, request_records: [] };
  assert.deepEqual(entries, [
    { ...order, ...unpaid, ...paid, status: 'completed', error: null },
    { ...order, ...unpaid, status: 'error', error: { message: 'Cookie: [已隐藏]', api_key: '[已隐藏]' } },
    { ...order, ...unpaid, status: 'error', error: '模型没有答复' },
    { ...order, status: 'unknown', error: '密钥无效：[已隐藏]' },
  ]);
});

test('a paid answer arrives also when the log cannot be written', async t => {
  const { log, recognize } = intake(t);
  // A folder in the place of the log file makes writing to it fail.
  mkdirSync(log, { recursive: true });
  assert.deepEqual(await recognize(() => ({ cost: 0.02 })), { cost: 0.02 });
});
