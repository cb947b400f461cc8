/*
 * Feeds rounds built by testRound to standingOf and compares what comes back. A table of cases
 * covers the phase together with the components that can begin, and a test of its own covers the
 * count of images per link and the retry flag.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type TestLink, testRound } from '../test-round.ts';
import { type Phase, standingOf } from './progress.ts';

/**
 * The key is the number of an image within its link.
 */
const waits = { 1: { state: 'waiting' } } as const;

/**
 * A case without open expects an empty list. For paused images this matters: one is still missing,
 * yet nothing may begin beside the paused work.
 */
const CASES: { name: string; links: TestLink[]; phase: Phase; open?: string[] }[] = [
  { name: 'all is there', links: [{}, {}], phase: 'complete' },
  {
    name: 'a link that is switched off lacks something',
    links: [{}, { active: false, missing: waits }],
    phase: 'complete',
  },
  { name: 'all links are switched off', links: [{ active: false }], phase: 'off' },
  {
    name: 'the first click has not reached the program',
    links: [{ title: 'waiting', sku: 'waiting', missing: waits }],
    phase: 'waiting',
    open: ['title', 'images', 'sku'],
  },
  { name: 'images are being made', links: [{ missing: waits, flow: 'running' }, {}], phase: 'generating' },
  {
    name: 'it is being asked what has become of an image',
    links: [{ missing: { 2: { state: 'querying' } } }],
    phase: 'generating',
  },
  { name: 'images are paused', links: [{ missing: waits, flow: 'paused' }], phase: 'paused' },
  {
    name: 'an image has failed and others were stopped',
    links: [{ missing: { 1: { state: 'failed' }, 2: { state: 'stopped' } } }],
    phase: 'faulty',
    open: ['images'],
  },
];

for (const { name, links, phase, open = [] } of CASES) {
  test(`${name}: the round is ${phase}`, () => {
    const standing = standingOf(testRound(links));
    assert.deepEqual([standing.phase, standing.open], [phase, open]);
  });
}

test('what was stopped or has failed can begin again, but no image that may be paid already', () => {
  const { openImages, isRetry } = standingOf(
    testRound([
      { missing: { 1: { state: 'failed' }, 2: { state: 'unknown' } } },
      { missing: { 1: { state: 'not_found' } } },
      { active: false, missing: { 1: { state: 'failed' } } },
    ]),
  );
  // The unknown image of link-1 isn't counted, link-2 has nothing left to count, and link-3 is
  // off. One missing image equals one failed image, so isRetry is true.
  assert.deepEqual([[...openImages], isRetry], [[['link-1', 1]], true]);
});
