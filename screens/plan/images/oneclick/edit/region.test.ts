/*
 * Feeds pointer positions through pointOn into regionBetween, as a drag does, and compares the
 * resulting shares.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pointOn, type Region, regionBetween } from './region.ts';

test('a region is a part of the image, in whichever direction and however far the seller drags', () => {
  const currentTarget = { getBoundingClientRect: () => ({ left: 100, top: 50, width: 300, height: 300 }) };
  const at = (clientX: number, clientY: number) =>
    pointOn({ clientX, clientY, currentTarget } as unknown as Parameters<typeof pointOn>[0]);
  // In the first case x runs from 100/300 to 200/300, rounded to 0.3333 and 0.6667, hence the
  // width 0.3334. In the last, both x values end at 1, so no area is left.
  const cases: [from: [number, number], to: [number, number], region: Region | undefined][] = [
    [[200, 80], [300, 200], { x: 0.3333, y: 0.1, width: 0.3334, height: 0.4 }],
    [[300, 200], [-500, 900], { x: 0, y: 0.5, width: 0.6667, height: 0.5 }],
    [[200, 80], [200, 300], undefined],
    [[400, 80], [700, 300], undefined],
  ];
  for (const [from, to, region] of cases) assert.deepEqual(regionBetween(at(...from), at(...to)), region);
});
