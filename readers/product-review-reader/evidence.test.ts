/*
 * Feeds hand-made snapshots to evidence and checks which reviews it accepts. The snapshots differ
 * in the selected tag and in repeated tags and cards, and one is asked for under another product's
 * id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReviewTag } from '../../contract/products/buyer-complaints.ts';
import { evidence } from './evidence.ts';
import type { ReviewCard, ReviewSnapshot } from './snapshot.ts';

const tag = (label: string, count_text: string | null = null, text = label): ReviewTag => ({
  label,
  count_text,
  text,
});
/**
 * The time is the same for all cards, so two with equal text count as one review even when their
 * platform ids differ.
 */
const card = (text: string, platform_review_id: string): ReviewCard => ({
  text,
  platform_review_id,
  sku: null,
  time: '2026-12-18',
});
const SHOWN: ReviewSnapshot = {
  product_id: '1',
  url: 'https://mobile.yangkeduo.com/goods.html',
  expanded: false,
  expander_collapsed: false,
  tags: [tag('全部'), tag('最新'), tag('没有差评', '9', '没有差评(9)'), tag('差评', '12', '差评(12)')],
  selected: ['差评（12）'],
  cards: [card('盖子裂了', 'a'), card('味道很大', 'b'), card('盖子裂了', 'c')],
};

test('only reviews behind the selected complaint are evidence, each of them once', () => {
  // The second 差评 replaces the first, as the label is the same: five tags become four. Its text
  // has the wide brackets of the selected one, which is what makes them match.
  const twice = { ...SHOWN, tags: [...SHOWN.tags, tag('差评', '12', '差评（12）')] };
  const { tags, selected_filter, items } = evidence(twice, '1');
  assert.deepEqual([tags.length, selected_filter], [4, '差评']);
  assert.deepEqual(
    items.map(({ text, platform_review_id }) => [text, platform_review_id]),
    [
      ['盖子裂了', 'c'],
      ['味道很大', 'b'],
    ],
  );
  assert.equal(new Set(items.map(({ id }) => id)).size, 2);

  // This label contains 差评 but is praise, so selecting it must yield no evidence.
  const praised = evidence({ ...SHOWN, selected: ['没有差评(9)'] }, '1');
  assert.deepEqual([praised.items, praised.status], [[], '已显示负面标签，筛选状态未确认']);
  const other = evidence(SHOWN, '2');
  assert.deepEqual([other.tags, other.items, other.status], [[], [], '评价商品身份未核实']);
});
