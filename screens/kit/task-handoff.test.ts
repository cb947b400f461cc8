/*
 * Takes a ready draft through the life of a hand-off in sessionStorage: written, taken over,
 * updated, archived, and read back from either key. The tests share that storage, so those that
 * need it empty clear it first. The refused cases each spoil one part of READY.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Draft, DraftForm } from '../../contract/listings/drafts.ts';
import { testDraft } from '../../contract/listings/test-draft.ts';
import {
  archiveTaskHandoff,
  consumeTaskHandoff,
  readLatestTaskHandoff,
  readTaskHandoff,
  type TakenHandoff,
  updateTaskHandoff,
  writeTaskHandoff,
} from './task-handoff.ts';

/**
 * With store_ids empty, the one store comes from store_id, so the hand-off names ['s1'].
 */
const FORM: DraftForm = { publish_date: '2026-08-01', store_ids: [], store_id: 's1' };
const READY = testDraft({ state: 'ready', form: FORM, steps: { product: { id: 'rec1' } } });

test('a hand-off names the product and its stores, and replaces the one before', () => {
  sessionStorage.setItem('publish.handoff', 'older');
  const handoff = writeTaskHandoff(READY);
  assert.deepEqual(JSON.parse(sessionStorage.getItem('publish.handoff') ?? ''), handoff);
  const { created_at, ...rest } = handoff;
  assert.ok(Date.now() - created_at < 1000);
  assert.deepEqual(rest, {
    version: 1,
    item_id: 'd1',
    product_record_id: 'rec1',
    publish_date: '2026-08-01',
    store_ids: ['s1'],
    auto_start: true,
    state: 'prepared',
  });
});

test('after the clock was set back, the stores have not answered before the hand-off', () => {
  // A time one hour ahead makes the first read set it back to today's midnight and store that, so
  // the second read finds the same time.
  const inAnHour = { ...writeTaskHandoff(READY), created_at: Date.now() + 3_600_000 };
  sessionStorage.setItem('publish.handoff', JSON.stringify(inAnHour));
  const created = readLatestTaskHandoff()?.created_at ?? Number.NaN;
  assert.ok(created <= Date.now());
  assert.equal(readLatestTaskHandoff()?.created_at, created);
});

test('an incomplete one is refused, and nothing is written', () => {
  sessionStorage.clear();
  const withForm = (form: DraftForm): Draft => ({ ...READY, form: { ...FORM, ...form } });
  const refused: [draft: Draft, told: RegExp][] = [
    [{ ...READY, state: 'created' }, /还没有加入上架列表/],
    [{ ...READY, steps: {} }, /^Error: 方案执行范围不完整，无法交接$/],
    [withForm({ store_id: '' }), /范围不完整/],
    [withForm({ store_ids: ['s1', ''] }), /范围不完整/],
    [withForm({ store_ids: ['s1', 's1'] }), /范围不完整/],
    [withForm({ publish_date: '2026-8-1' }), /范围不完整/],
  ];
  for (const [draft, told] of refused) assert.throws(() => writeTaskHandoff(draft), told);
  // The check runs before the write, so a refused draft leaves no key behind.
  assert.equal(sessionStorage.length, 0);
});

test('a hand-off is taken over once, and what comes of it never changes a later one', () => {
  sessionStorage.clear();
  writeTaskHandoff(READY);
  const first = consumeTaskHandoff() as TakenHandoff;
  assert.equal(consumeTaskHandoff(), null);
  updateTaskHandoff(first, 'consumed', { synced: true });
  archiveTaskHandoff(first);
  assert.equal(readTaskHandoff(), null);

  const second = writeTaskHandoff(READY);
  // The unsent key now holds the later hand-off, which has no request_id yet. The update passes
  // over it and lands on the archived one.
  assert.equal(updateTaskHandoff(first, 'uncertain', { reason: '没有回应' }), true);
  archiveTaskHandoff(first);
  assert.deepEqual(readTaskHandoff(), second);
  // Damaged JSON under the unsent key reads as null, so the archived hand-off is returned, with
  // both progress updates merged and auto_start off.
  sessionStorage.setItem('publish.handoff', '{');
  const { state, auto_start, progress } = readLatestTaskHandoff() as TakenHandoff;
  assert.deepEqual([state, auto_start, progress], ['uncertain', false, { synced: true, reason: '没有回应' }]);
  assert.equal(updateTaskHandoff({ ...first, request_id: 'gone' }, 'started'), false);
});
