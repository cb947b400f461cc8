/*
 * Checks both sides of `keepEqual`: equal content gives back the old objects, and different
 * content gives the new value.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keepEqual } from './keep-equal.ts';

test('what says the same stays the same object, whatever changes around it', () => {
  const before = {
    rows: [
      { id: 'a', stores: ['ST01'] },
      { id: 'b', stores: [] },
    ],
    note: null,
  };
  // The clone shares no object with `before`, so this passes only when the old object itself is
  // returned.
  assert.equal(keepEqual(before, structuredClone(before)), before);

  const next = structuredClone(before);
  next.rows[1] = { id: 'b', stores: ['ST02'] as never[] };
  const kept = keepEqual(before, next);
  assert.deepEqual(kept, next);
  assert.equal(kept.rows[0], before.rows[0]);
  assert.notEqual(kept.rows[1], before.rows[1]);
});

test('whatever differs is taken over', () => {
  // In the third case both sides have one key with the value undefined, so only the key's name
  // tells them apart.
  const cases: [before: unknown, next: unknown][] = [
    [[1, 2], [1]],
    [[1], [1, 2]],
    [{ a: undefined }, { b: undefined }],
    [{ a: 1, b: 2 }, { a: 1 }],
    [{ 0: 'a' }, ['a']],
    [{ a: 1 }, null],
    [null, { a: 1 }],
    ['1', 1],
  ];
  for (const [before, next] of cases) assert.deepEqual(keepEqual(before, next), next);
});
