/** An offer of the wholesale market as its page shows it. What the page doesn't tell is null or empty. */
export interface OfferExtract {
  /** Digits. */
  id: string | null;
  url: string;
  title: string | null;
  supplier: string | null;
  category: string | null;
  attributes: { name: string; value: string }[];
  skus: OfferSku[];
  /** Prices for buyers of many pieces. */
  tiers: (OfferTier & { label: string })[];
  /** For one piece that the supplier sends to the seller's own buyer. */
  dropship_price: number | null;
  dropship_label: string | null;
  /** 0 when it is free. Null also when the page only says from how much. */
  shipping_fee: number | null;
  shipping_label: string | null;
  origin: string | null;
  /** Addresses, without duplicates, in the order of the page. */
  images: { primary: string[]; detail: string[]; sku: string[] };
  /** Every SKU is listed with its specs. The seller can fill in a price that the page doesn't tell. */
  sku_matrix_complete: boolean;
  missing: OfferGap[];
  /** How the supplier counts pieces, where the page tells it. */
  unit?: string;
  unit_label?: string;
}

export interface OfferSku {
  id: string;
  specs: { name: string | null; value: string }[];
  price: number | null;
  dropship_price: number | null;
  tiers: OfferTier[];
  image: string | null;
  unit?: string;
}

export interface OfferTier {
  min: number;
  price: number;
}

/** Parts of an offer that its page can leave out. */
export const OFFER_GAPS = [
  'title',
  'supplier',
  'category',
  'shipping_fee',
  'skus',
  'sku_matrix',
  'primary_images',
  'detail_images',
  'attributes',
] as const;

export type OfferGap = (typeof OFFER_GAPS)[number];

/** An offer as the results of a search show it. */
export interface SearchCard {
  id: string;
  /** Of its page, without what may tell who has opened it. */
  url: string;
  title: string | null;
  list_price: number | null;
  shipping_fee: number | null;
  /** The supplier sends single pieces to the seller's own buyers. */
  dropship: true | null;
  sales: string | null;
  repurchase_rate: string | null;
  origin: string | null;
  /** How soon the supplier promises to send it. */
  shipping_hours: number | null;
  /** Where the window shows it, in CSS pixels. */
  rect: { x: number; y: number; width: number; height: number };
}

/** The window in which offers are searched and read. */
export interface OfferWindowStatus {
  logged_in: boolean;
  /** It wants to know whether a person is there. Only the seller can answer that. */
  needs_verification: boolean;
  /** What it shows. */
  url_kind: 'detail' | 'search' | 'other';
}

/** How the collection of offers goes. */
export interface SourcingStatus extends OfferWindowStatus {
  /** An offer is being read. */
  is_collecting: boolean;
  /** A batch waits until the seller has logged in, or has answered a check. */
  batch_paused: boolean;
  /** The offers of the batch that weren't read yet. */
  batch_remaining: number;
  /** An offer that was read waits for the seller's decision; else empty. */
  awaiting_record_id: string;
}
