/*
 * Checks how `listingText` derives a text's state and proposals from a stored job, and how typed
 * audiences are split. The jobs are bare objects with just the fields that are read.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { adoptedCopy } from '../../../../contract/products/listing-texts.ts';
import type { PlannedJob } from '../../open-product/index.ts';
import { listingText, typedAudiences } from './listing-text.ts';

/**
 * Lies between the candidates' dates below, 2026-12-01 and 2026-12-03. They are compared as
 * strings, so all need the same format.
 */
const DECIDED = '2026-12-02';

/** A product whose title is `text`. */
function withTitle(entry: object, { reason = '', words = [] }: { reason?: string; words?: object[] } = {}) {
  // `entry` is spread after this one, so a case can replace the adopted text or remove it with
  // null.
  const adopted = { ...adoptedCopy('title', 'text', 'system_default'), created_at: DECIDED };
  const copy_info = { skills: { title: { reason } }, prohibited_term_hits: words, rule_warnings: [] };
  return listingText('title', {
    form: { title: 'text' },
    preparation: { copy_skills: { title: { adopted, ...entry } }, copy_info },
  } as unknown as PlannedJob);
}

test('a text says whether it is ready, can stay as it is, or has to be written anew', () => {
  const stale = { reason: '已变化' };
  // A blocking word makes the text pending even without a reason, and rules out keeping it.
  const forbidden = { words: [{ field: 'title', word: '最佳', severity: 'blocking' }] };
  const title_rule = { valid: false, title: 'text', reasons: ['太短'] };
  // The faults of the title rule replace the stale reason, and such a title can't stay either.
  const refused = { adopted: { ...adoptedCopy('title', 'text', 'manual'), title_rule } };
  const fresh = { candidate: { id: 'c', value: 'new', created_at: '2026-12-03' } };
  const cases = [
    [withTitle({}), '已就绪', false, ''],
    [withTitle({}, stale), '待处理', true, '已变化'],
    [withTitle({}, { ...stale, ...forbidden }), '待处理', false, '已变化'],
    [withTitle({}, forbidden), '待处理', false, ''],
    [withTitle(refused, stale), '待处理', false, '太短'],
    [withTitle({ adopted: null, ...fresh }), '待选择', false, ''],
    [withTitle({ adopted: null }), '待采用', false, ''],
  ] as const;
  for (const [{ state, canStay, reason }, ...expected] of cases)
    assert.deepEqual([state, canStay, reason], expected);
});

test('proposals are new until the seller decides, keep their places, and take turns at being written anew', () => {
  const options = ['a', 'a', 'b'];
  const candidate = (created_at: string, reruns?: object) => ({
    candidate: { id: 'c', value: 'a', options, created_at, reruns },
  });
  // The third option has no count, which means 0. The counts are 2, 1 and 0, so the third is next,
  // at index 2. The second “a” is dropped as a duplicate, and “b” keeps its stored index.
  const { proposals } = withTitle(candidate('2026-12-03', { 0: 2, 1: 1 }));
  assert.deepEqual([proposals.isNew, proposals.next], [true, 2]);
  assert.deepEqual(
    proposals.options.map(({ index }) => index),
    [0, 2],
  );
  assert.equal(withTitle(candidate('2026-12-01')).proposals.isNew, false);
});

// Both widths of semicolon and line breaks separate, and blank pieces disappear.
test('audiences are separated as the seller likes', () => {
  const status = 'hypothesis';
  assert.deepEqual(
    typedAudiences('租房；； 学生;\n上班族；'),
    ['租房', '学生', '上班族'].map(description => ({ description, status })),
  );
});
