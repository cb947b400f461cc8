/** How the images of a store look. Each change is a new revision, and earlier ones stay as they are. */
export interface StoreStyleProfile {
  version: 1;
  store_id: string;
  /** The same for all revisions of a store. */
  profile_id: string;
  /** From 1. */
  revision: number;
  visual: StoreStyleVisual;
  visual_digest: string;
  digest: string;
  /** The seller's note on this style. */
  evidence: string;
  created_at: string;
}

export interface StoreStyleVisual {
  background: '#ffffff' | '#f5f5f5';
  lighting: 'preserve_source';
  alignment: 'center';
  /** The share of the picture that the product may fill. */
  subject_ratio: { min: number; max: number };
  /** The share that stays free at each side. */
  safe_margin_ratio: number;
  /** Always `FORBIDDEN`. */
  forbidden: string[];
}

/** What no image may add, whatever the store's style. */
export const FORBIDDEN = ['new_product', 'extra_sku', 'gift', 'unsupported_logo', 'unsupported_text'];

/** How the images of a store look as long as the seller has saved nothing for it. */
export const DEFAULT_VISUAL: StoreStyleVisual = {
  background: '#ffffff',
  lighting: 'preserve_source',
  alignment: 'center',
  subject_ratio: { min: 0.25, max: 0.95 },
  safe_margin_ratio: 0.04,
  forbidden: FORBIDDEN,
};

/** Names a revision of a store's style. */
export type StoreStyleBinding = Pick<StoreStyleProfile, 'store_id' | 'profile_id' | 'revision' | 'digest'>;

/** A part of an image, in its pixels. */
export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Whether an image that was drawn here looks as its stores want it. Whether it shows the truth is another question. */
export interface StyleQualityReport {
  version: 1;
  /** Of the styles that the image was drawn for. */
  profile_digest: string;
  asset_sha256: string;
  /** The way it was drawn, such as "local_standard_hero". */
  method: string;
  metrics: {
    width: number;
    height: number;
    /** Where the product is. */
    rect: Rect;
    background: StoreStyleVisual['background'] | 'mismatch';
  };
  checks: Record<
    'canvas_background' | 'subject_ratio' | 'safe_margin' | 'horizontal_center' | 'source_lighting',
    boolean
  >;
  passed: boolean;
  scope: 'canvas_and_primary_geometry; source_facts_require_existing_quality_review';
}
