/*
 * Pins how a first brief is derived from a planned product and how saved fields merge with shared
 * ones, using one made-up job for the defaults and plain objects for the merge.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BriefJob, imageBriefForMode, mergeSavedBrief } from './brief-defaults.ts';

const image = (kind: string, waits = false) => ({ kind, ...(waits && { needs_input: '缺少尺寸' }) });
/**
 * The two plans differ on purpose: counting the adopted one would give 2 main images.
 */
const job = {
  form: {},
  preparation: {
    name: '玻璃保鲜盒',
    operation_plan: {
      adopted: { images: ['main', 'main', 'detail', 'detail'].map(kind => image(kind)) },
      proposed: { images: [image('main'), image('main', true), image('detail'), image('detail')] },
    },
  },
} as unknown as BriefJob;

test('a first brief asks for the planned images that can be made', () => {
  const { main_count, detail_height } = imageBriefForMode(job, 'all');
  // Of two proposed main images one waits for input, which leaves 1. Two detail images of 1000
  // pixels each make 2000.
  assert.deepEqual([main_count, detail_height], [1, 2000]);
  const sku = imageBriefForMode(job, 'sku', { color: '标题蓝色' });
  assert.deepEqual([sku.main_count, sku.sku_count, sku.sku_color], [0, 1, '标题蓝色']);
});

test('what is said of the SKUs for their own images stays there', () => {
  const saved = { specifications: '自己的', usage: '旧的' };
  const shared = { specifications: '共用的', usage: '新的' };
  assert.deepEqual(mergeSavedBrief(saved, shared, 'sku'), { specifications: '自己的', usage: '新的' });
  assert.deepEqual(mergeSavedBrief(saved, shared, 'all'), shared);
});
