import type { PhotoRole } from '../products/photo-roles.ts';

/** A photo as it was when images were planned from it. Later changes of the upload don't reach it. */
export interface SourceImage {
  asset_id: string;
  /** The same value as `asset_id`. */
  id: string;
  /** Absolute. */
  path: string;
  role: SourceImageRole;
  /** The kind of image that a style reference is meant for. */
  style_domain?: StyleDomain;
  /** The SKUs in the photo. Without them, it shows the product in general. */
  sku_ids?: string[];
  /** How many pieces the photo shows, and in which unit. */
  depicted_quantity?: number;
  depicted_unit?: string;
  confirmed: boolean;
  name: string;
  sha256: string;
  dimensions: ImageDimensions;
  /** The photo that every image of the product follows. */
  planning_primary?: boolean;
  /** Why the photo can't be used any more. */
  error?: string;
}

export type SourceImageRole =
  Exclude<PhotoRole, 'qualification'> | 'reference' | 'white_bg' | 'detail' | 'sku';

/** The kinds of images that can have a style of their own. */
export const STYLE_DOMAINS = ['hero', 'detail', 'sku'] as const;
export type StyleDomain = (typeof STYLE_DOMAINS)[number];

export interface ImageDimensions {
  width: number;
  height: number;
}

/** What the seller says about a photo. */
export interface StatedPhoto
  extends Pick<SourceImage, 'style_domain' | 'depicted_quantity' | 'depicted_unit'> {
  attachment_id: string;
  role: SourceImageRole;
  /** Empty when the photo shows the product in general. */
  sku_ids: string[];
  /** How many pieces the photo shows isn't known any more. */
  clear_depicted?: boolean;
}

/** Which photos an order for images uses, and why it leaves out the others. */
export interface ImageDiagnostics {
  job_id: string;
  builder_image_count: number;
  /** Null when the seller has confirmed no photos. */
  confirmed_version_image_count: number | null;
  product_anchor_image_count: number;
  style_reference_image_count: number;
  /** The version that the seller has confirmed, and the one that the order was made from. */
  confirmed_version_id: string | null;
  execution_bound_version_id: string | null;
  execution_request_id: string | null;
  request_state: string | null;
  eligible_image_count: number;
  filtered_out_images: { asset_id?: string; reason: string }[];
}

/** The photos of an order as the seller looks at them. */
export interface SourcePhotos {
  source_images: (SourceImage & { thumbnail: string | null })[];
  diagnostics: ImageDiagnostics;
}
