import type { SourcingSettings } from '../../contract/sourcing/preview.ts';

/** What the seller can have done with a button of the toolbar. */
export type ToolbarAction = 'collect' | 'batch' | 'stop' | 'resume' | 'logout';

export type Filters = SourcingSettings['filters'];

/** The part of the overlay that lives in a page, where only our own scripts reach it. */
export interface OverlayInPage {
  /** Shows the news, and answers what the seller has done since the last time. */
  look(news: OverlayNews): SellerRequest;
  /** Labels for all offers that the page shows. */
  label(labels: OfferLabel[]): void;
}

export interface OverlayNews {
  /** An offer is being read. */
  isCollecting: boolean;
  notice: Notice | null;
}

/** One line beside the toolbar. */
export interface Notice {
  text: string;
  /** The seller has to do something. */
  isUrgent: boolean;
}

export interface SellerRequest {
  address: string;
  action: ToolbarAction | null;
  /** Of the offers that are ticked. */
  links: string[];
  /** Null where there are no results. */
  filters: Filters | null;
}

export interface OfferLabel {
  id: string;
  link: string;
  facts: { text: string; kind?: 'generated' | 'price' }[];
  /** By these, the filters decide. */
  dropship: boolean;
  estimated_price: number | null;
  shipping_hours: number | null;
}
