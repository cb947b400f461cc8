/*
 * Checks the order, the limit and the counts of main images on bare slots.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot, WorkState } from '../../contract/rounds/state.ts';
import { missingImages, movedOrder, shownSlots } from './main-images.ts';

/**
 * The cast allows a slot with only the fields needed here. Only a completed one has a version.
 */
const slot = (slot_id: string, state: WorkState = 'completed') =>
  ({ slot_id, current_version_id: state === 'completed' ? 'v' : '', request: { state } }) as ImageSlot;

test('the first ten images are shown in the order of the listing, and one moves among them', () => {
  const ids = Array.from({ length: 12 }, (_, index) => String(index));
  // Reversed, so that 11 comes first and the limit cuts off 1 and 0.
  const entry = { slots: ids.map(id => slot(id)), order: ids.toReversed() };
  assert.deepEqual(
    shownSlots(entry).map(({ slot_id }) => slot_id),
    ['11', '10', '9', '8', '7', '6', '5', '4', '3', '2'],
  );
  assert.deepEqual(movedOrder(entry, '10', -1).slice(0, 3), ['10', '11', '9']);
  // Image 2 is the last of the ten shown, so it has no neighbour below and stays.
  assert.deepEqual(movedOrder(entry, '2', 1).slice(-2), ['3', '2']);
});

test('images that come by themselves, or that may be paid already, are not made again', () => {
  const slots = (['completed', 'waiting', 'stopped', 'failed', 'unknown', 'generating'] as const).map(state =>
    slot(state, state),
  );
  const missingWhile = (state: 'idle' | 'running') => missingImages({ slots, scheduler: { state } });
  // Failed, stopped and waiting make 3; unknown and generating are left out.
  assert.deepEqual(missingWhile('idle'), { missing: 3, failed: 1, coming: 0 });
  assert.deepEqual(missingWhile('running'), { missing: 2, failed: 1, coming: 1 });
});
