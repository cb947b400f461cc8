import type { ReviewTag } from '../../contract/products/buyer-complaints.ts';

/** What the reviews of a product page show at one moment. */
export interface ReviewSnapshot {
  product_id: string | null;
  /** The page, without what may tell who has opened it. */
  url: string;
  /** The page shows all tags. */
  expanded: boolean;
  /** There are more tags than the page has place for. */
  expander_collapsed: boolean;
  tags: ReviewTag[];
  /** The texts of what is selected. */
  selected: string[];
  cards: ReviewCard[];
}

export interface ReviewCard {
  text: string;
  platform_review_id: string | null;
  sku: string | null;
  time: string | null;
}

/** In CSS pixels, with the length of the page at that moment. */
export interface ClickPoint {
  x: number;
  y: number;
  pageLength: number;
}

/** The one element to click: by what is written on it, or the arrow behind the tags. */
export interface ClickTarget {
  labels: string[];
  /** The number of the product. On the page of another one, nothing is clicked. */
  id: string;
}

/** Stands among the labels for the arrow behind the tags. */
export const EXPAND_ARROW = '__review_expand';
