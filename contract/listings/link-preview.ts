import type { Goods } from '../products/marketplace-product.ts';
import type { AssetCategory, DraftForm } from './drafts.ts';

/** What a draft would get from a product of the marketplace. It belongs to the draft, and outlives its edits. */
export interface BuilderLinkPreview {
  /** The seller's consent names exactly this preview. */
  token: string;
  /** That of the draft for which it was made. */
  revision: number;
  /** The number of the product, also when it has no title. */
  source_id: string;
  source_goods_id: string;
  form: Pick<
    DraftForm,
    | 'title'
    | 'description'
    | 'category1'
    | 'category2'
    | 'category3'
    | 'spec1'
    | 'spec2'
    | 'skus'
    | 'attributes'
  >;
  assets: { category: AssetCategory; url: string }[];
  /** In words, for the seller. */
  warnings: string[];
}

export interface LinkPreviewOrder {
  id: string;
  revision: number;
  goods: Goods;
}

/** The seller's consent to replace what the draft has. `revision` is that of the draft on screen. */
export interface LinkConsent {
  id: string;
  revision: number;
  token: string;
  confirm: true;
}

/** The account of the reading window was logged out. */
export interface LoggedOut {
  logged_out: true;
  /** In words, for the seller. */
  note: string;
}
