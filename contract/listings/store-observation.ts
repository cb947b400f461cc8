import { MARKETPLACE } from '../service-addresses.ts';

/** What a store's own page for new products shows: whether it takes a category, and what it demands for it. */
export interface StoreObservation {
  complete: boolean;
  /** It was read from the marketplace. */
  platform: boolean;
  store_id: string;
  store_name: string;
  /** The three levels. */
  category: string[];
  /** The names that the two values of a SKU may have. */
  specs: string[];
  page_url: string;
  /** Unix seconds. */
  captured_at: number;
  warnings: string[];
  qualification?: QualificationBlock;
}

export interface StoreObservationRequest {
  store_id: string;
  categories: string[];
  /** The page to read; without it, the usual one. */
  editor_url?: string;
}

/** The part of the page where a store uploads certificates. */
export interface QualificationBlock {
  complete: boolean;
  store_id: string;
  category: string[];
  source: 'store_browser';
  page_url: string;
  /** 64 hexadecimal digits. */
  rule_hash: string;
  controls: QualificationControl[];
}

export interface QualificationControl {
  control_id: string;
  label: string;
  visible: boolean;
  required: boolean;
  /** The store has the certificate already. */
  satisfied: boolean;
  /** Why it is required, or not. */
  required_basis: string;
}

/** Whether an address is a store's page for new products. Its parameters may name a product. */
export function isNewProductPage(address: string): boolean {
  const page = new URL(MARKETPLACE.newProductPage);
  const url = URL.parse(address);
  return url?.origin === page.origin && url.pathname === page.pathname;
}
