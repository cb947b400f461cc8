import type { ReviewEvidence } from './buyer-complaints.ts';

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
