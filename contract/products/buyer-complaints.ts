/** Labels under which the marketplace collects complaints. A tag with another label is none. */
export const COMPLAINTS = new Set([
  ...['差评', '中差评', '负面评价', '不满意', '质量差', '破损', '漏水', '有异味', '太薄'],
  ...['尺寸不符', '容量不足', '发错货', '少件', '缺件', '不耐用', '不好用'],
]);

/** Labels that choose reviews by something else than what they say. */
export const REVIEW_FILTERS = ['最新', '追加', '有图', '视频'];

/** What buyers complain about, as far as the page showed it. */
export interface ReviewEvidence {
  product_id: string;
  /** In words, for the seller. */
  status: string;
  tags: ReviewTag[];
  items: ReviewItem[];
  sample_count: number;
  /** What the sample covers, in words. */
  coverage?: string;
  /** The page showed all tags. */
  expanded?: boolean;
  current_visible_only?: true;
  /** The label of the complaint that the page was showing. */
  selected_filter?: string | null;
  all_reviews_read?: false;
  /** Why the reviews could not be read. */
  error?: string;
}

export interface ReviewTag {
  label: string;
  /** As shown, such as 1.2万 or 99+. */
  count_text: string | null;
  /** The label with its count. */
  text: string;
}

export interface ReviewItem {
  id: string;
  local_id: string;
  platform_review_id: string | null;
  text: string;
  sku: string | null;
  time: string | null;
  source_product_id: string;
  source_page: string;
  filter: string;
}

export function isComplaint({ label }: Pick<ReviewTag, 'label'>): boolean {
  return COMPLAINTS.has(label);
}
