/*
 * Tests the search for forbidden words: which hits block, when the id of a hit changes and which
 * texts are searched. The ids matter because a seller's consent to a word hangs on them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { blockingRuleHits, ruleHits } from './find-forbidden-words.ts';

const image = (id: string, kind: string, copy: string) => ({ id, kind, copy }) as ImageSlot;

test('a word of the law blocks, other forbidden words only warn', () => {
  // 最佳 is a word of the law too, so its banned entry adds nothing. The two spellings of 防水 become
  // one after trimming, the 5 is dropped, and BEST matches the full-width ｂｅｓｔ.
  const words = { banned: ['最佳', '防水', ' 防水 ', 'BEST', 5], illegal: ['防水'] };
  const hits = ruleHits({ title: '最佳防水箱，防水又ｂｅｓｔ' }, words);
  assert.deepEqual(
    hits.map(({ word, kind, severity }) => [word, kind, severity]),
    [
      ['最佳', 'advertising_law', 'blocking'],
      ['防水', 'illegal', 'warning'],
      ['防水', 'banned', 'warning'],
      ['BEST', 'banned', 'warning'],
    ],
  );
  assert.deepEqual(blockingRuleHits(hits), hits.slice(0, 1));
  assert.ok(hits[0]?.rule_guidance);
});

test('the consent to a word ends when its text changes, also where it is not shown any more', () => {
  // 100 characters, of which 80 are shown. The one added at the end changes the id but not the
  // shown text.
  const long = `最佳${'长'.repeat(98)}`;
  const [before, after] = [long, `${long}了`].map(description => ruleHits({ description }, undefined)[0]);
  assert.equal(before?.text, `${long.slice(0, 80)}…`);
  assert.equal(after?.text, before?.text);
  assert.notEqual(after?.id, before?.id);
});

test('every text of a plan is searched, and a text that a SKU shares with its image only once', () => {
  const plan = {
    title: '最佳',
    selling_points: [
      { text: '好', fact_ids: [] },
      { text: '最佳', fact_ids: [] },
    ],
    description: '最佳',
    audiences: [{ description: '最佳', status: 'hypothesis' }],
    images: [image('i1', 'main', '最佳'), image('i2', 'sku', '最佳 / 大号'), image('i3', 'sku', '最佳')],
    sku_copy: [{ id: 's1', value1: '最佳', value2: '大号', fact_ids: [] }],
  };
  const places = (image_only: boolean) =>
    ruleHits(plan, undefined, { image_only }).map(({ field, ref }) => [field, ref]);
  // i2 is absent because its copy equals the joined values of s1; i3 has only the first value and
  // stays.
  assert.deepEqual(places(false), [
    ['title', ''],
    ['selling_points', '1'],
    ['description', ''],
    ['audiences', '0'],
    ['images', 'i1'],
    ['images', 'i3'],
    ['sku_copy', 's1'],
  ]);
  assert.deepEqual(places(true), [
    ['images', 'i1'],
    ['images', 'i2'],
    ['images', 'i3'],
  ]);
});
