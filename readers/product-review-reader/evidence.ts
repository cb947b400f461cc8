/*
 * Decides which of the reviews on a page count as complaints about the product. A snapshot passes
 * three gates: the right product, recognised review tags, and a selected complaint tag. Failing
 * one of the first two gives an empty result, while failing the third keeps the tags but takes no
 * reviews. The status tells how far it came.
 */
import {
  isComplaint,
  REVIEW_FILTERS,
  type ReviewEvidence,
  type ReviewItem,
} from '../../contract/products/buyer-complaints.ts';
import { textDigest } from '../../platform/digest.ts';
import type { ReviewSnapshot } from './snapshot.ts';

/**
 * The reader compares the status with this text to decide whether it still has to click a
 * complaint tag, so both must use this constant.
 */
export const NOT_SELECTED = '已显示负面标签，筛选状态未确认';
const COVERAGE = '只包含读取时页面上显示的评价，不是全部评价';

/** What the reviews of a product say against it, as far as the page shows it and no further. */
export function evidence(
  { product_id, url, tags, selected, cards, ...list }: ReviewSnapshot,
  goodsId: string,
  expanded = false,
): ReviewEvidence {
  if (product_id !== goodsId) return nothingRead(goodsId, '评价商品身份未核实');
  // For a repeated label the last tag wins but keeps the place of the first.
  const merged = [...new Map(tags.map(tag => [tag.label, tag])).values()];
  const has = (label: string) => merged.some(tag => tag.label === label);
  if (!has('全部') || !REVIEW_FILTERS.some(has)) return nothingRead(goodsId, '没有认出评价标签');

  const complaints = merged.filter(isComplaint);
  // Compares the whole text with its count, so 差评(12) doesn't match 差评（12）.
  const filter = complaints.find(({ text }) => selected.includes(text))?.label ?? null;
  // Without a selected complaint the cards may hold praise, so none are taken.
  const items = filter === null ? [] : cards.map(card => itemOf(card, { goodsId, url, filter }));
  const different = [...new Map(items.map(item => [item.local_id, item])).values()];
  return {
    product_id: goodsId,
    status: statusOf(complaints.length > 0, filter, different.length, list.expander_collapsed),
    tags: merged,
    expanded: expanded || list.expanded,
    current_visible_only: true,
    selected_filter: filter,
    items: different,
    sample_count: different.length,
    all_reviews_read: false,
    coverage: COVERAGE,
  };
}

/** The same when the reviews couldn't be read at all. */
export function reviewsNotRead(goodsId: string, error: string): ReviewEvidence {
  return { ...nothingRead(goodsId, '没能读到评价'), error };
}

function nothingRead(product_id: string, status: string): ReviewEvidence {
  return { product_id, status, tags: [], items: [], sample_count: 0, all_reviews_read: false };
}

function itemOf(
  { text, platform_review_id, sku, time }: ReviewSnapshot['cards'][number],
  { goodsId, url, filter }: { goodsId: string; url: string; filter: string },
): ReviewItem {
  // The platform's id is left out: the same text at the same time under ids a and c gives one
  // digest, and so one item.
  const local_id = textDigest([goodsId, text, time ?? ''].join('|'));
  return {
    id: `review-${local_id}`,
    local_id,
    platform_review_id,
    text,
    sku,
    time,
    source_product_id: goodsId,
    source_page: url,
    filter,
  };
}

function statusOf(hasComplaints: boolean, filter: string | null, items: number, collapsed: boolean): string {
  if (!hasComplaints) return collapsed ? '评价标签没有全部展开，未看到负面标签' : '没有认出负面标签';
  if (filter === null) return NOT_SELECTED;
  return items > 0 ? '已读取当前负面标签可见样本' : '已选负面标签，但没有看到评价';
}
