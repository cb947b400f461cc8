/*
 * Checks the fallbacks of the labels, also for `constructor` and `toString`, names that a lookup
 * in a plain object would find by inheritance.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fieldLabel, stateLabel } from './labels.ts';

test('a key or state without a label of its own still gets Chinese words', () => {
  assert.deepEqual(
    [fieldLabel('price'), fieldLabel('物流方式'), fieldLabel('constructor', 2)],
    ['售价', '物流方式', '第3项资料'],
  );
  assert.deepEqual(['running', '', '写入中', 'toString'].map(stateLabel), [
    '执行中',
    '',
    '写入中',
    '状态待核对',
  ]);
});
