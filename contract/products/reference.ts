import { typedPrice } from '../money.ts';
import { asText } from '../payload.ts';

/** A product page of the marketplace as it was read. Its values are as the page gives them. */
export interface Goods {
  goodsID: string;
  goodsName: string;
  /** Empty when the SKUs were read from the page's own choice of specifications. */
  shareDesc?: string;
  categoryIds?: string[];
  topGallery?: GoodsImage[];
  detailGallery?: GoodsImage[];
  skus?: GoodsSku[];
  goodsProperty?: GoodsProperty[];
  reviewEvidence?: ReviewEvidence;
}

export interface GoodsImage {
  url: string;
}

export interface GoodsSku {
  skuId?: string;
  thumbUrl?: string;
  /** In yuan, for buyers who order together. */
  groupPrice?: unknown;
  isOnsale?: unknown;
  specs?: { spec_key?: string; spec_value?: string }[];
}

export interface GoodsProperty {
  key: string;
  values: string[];
}

/** The price of a SKU, in yuan. Null when its page doesn't name exactly one, but "9.9-12" or "面议". */
export function priceOf({ groupPrice }: GoodsSku): number | null {
  try {
    return typedPrice(asText(groupPrice));
  } catch {
    return null;
  }
}

/** Labels under which the marketplace collects complaints. A tag with another label is none. */
const COMPLAINTS = new Set([
  ...['差评', '中差评', '负面评价', '不满意', '质量差', '破损', '漏水', '有异味', '太薄'],
  ...['尺寸不符', '容量不足', '发错货', '少件', '缺件', '不耐用', '不好用'],
]);

/** Labels that choose reviews by something else than what they say. */
export const REVIEW_FILTERS = ['最新', '追加', '有图', '视频'];

export function isComplaint({ label }: Pick<ReviewTag, 'label'>): boolean {
  return COMPLAINTS.has(label);
}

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

/** Somebody else's product, from which the seller wants to learn. Nothing of it is true of the seller's own. */
export interface ProductReference {
  version: 1;
  kind: 'reference_product';
  source: { platform: string; url: string; product_id: string; captured_at: string };
  negative_reviews: ReviewEvidence;
  title: string;
  description: string;
  specifications: ReferenceSpecification[];
  reference_images: { main: GoodsImage[]; detail: GoodsImage[] };
  reference_attributes: GoodsProperty[];
  /** For everybody who reads the record. */
  warning: string;
  coverage: ReferenceCoverage;
}

export interface ReferenceSpecification {
  /** Empty when the page didn't tell it. */
  source_sku_id: string;
  values: { name: string; value: string }[];
  /** As the page gave it. */
  raw_group_price: unknown;
  reference_price_yuan: number | null;
  image_url: string;
}

/** How much of the product could be read. */
export interface ReferenceCoverage {
  stage: string;
  sku_count: number;
  priced_sku_count: number;
  main_images: number;
  detail_images: number;
  attribute_count: number;
  sku_ids_observed: number;
  /** SKUs with the same values as an earlier one. */
  duplicate_combinations: number;
  images_analyzed: 0;
  limitations: string[];
  /** The parts that the page should have had, in words. */
  missing: string[];
}

/** A reference as the seller sees it. The token starts a plan with exactly this one. */
export interface ReferencePreview {
  token: string;
  valid: true;
  reference: ProductReference;
  coverage: ReferenceCoverage;
  source: { name: string };
  issues: { field: string; level: string; message: string }[];
}
