/*
 * Fixes how values of different kinds are written out as one line of text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatConflictValue } from './shared-data-conflicts.tsx';

test('a value in conflict reads as text', () => {
  // An attachment without a name is numbered by its position, empty entries are skipped, and text
  // wins over name.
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
