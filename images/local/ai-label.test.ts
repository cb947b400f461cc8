/*
 * Checks the limits of a mark's place and letters, and which corner counts as taken.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { labelRect, overlapsProviderLabel } from './ai-label.ts';

const IMAGE = { width: 1024, height: 1024 };

test('a mark is legible, and leaves the corner free in which the service has drawn its own', () => {
  const rect = { x: 30, y: 30, width: 150, height: 58 };
  // 58 × 0.55 is 31.9 and (150 − 24) / 3 is 42; the smaller, rounded down, gives 31.
  assert.deepEqual(labelRect(rect, IMAGE), { ...rect, font_size: 31, padding: 12 });
  for (const bad of [
    { height: 40 },
    { x: -1 },
    { x: 900 },
    { y: '30' },
    { padding: 40 },
    { font_size: 50, padding: 10 },
  ])
    assert.throws(() => labelRect({ ...rect, ...bad }, IMAGE), /辅助标识/);

  // In the order of the corner numbers: bottom right, bottom left, top left, top right.
  const corners = [{ ...rect, x: 850, y: 950 }, { ...rect, y: 950 }, rect, { ...rect, x: 850 }];
  for (const corner of corners.keys())
    assert.deepEqual(
      corners.map(rect => overlapsProviderLabel(rect, IMAGE, corner)),
      corners.map((_, place) => place === corner),
    );
  // The service's mark ends at 220, and touching edges don't overlap.
  assert.equal(overlapsProviderLabel({ ...rect, x: 220 }, IMAGE, 2), false);
});
