import type { ImageDimensions } from '../images/source-images.ts';
import type { ConfirmedIntake, IntakeReceipt } from './photo-recognition.ts';
import type { PhotoRole } from './photo-roles.ts';
import type { ReferenceStrategy } from './plan.ts';
import type { ProductDirections } from './preparation.ts';
import type { ProductTemplate } from './template.ts';

/** What the seller looks at before a product is created. Its token brings it into the product. */
export interface SourcePreview {
  token: string;
  name: string | undefined;
  sku_count: number | undefined;
  source_url: string | undefined;
  product_keys: string[] | undefined;
  warnings: string[] | undefined;
  /** The photos of the source, in Base64. */
  images: { name: string; kind: 'image'; source: true; data: string }[];
}

export type TemplatePreview = ProductTemplate & { token: string };

/** A new product as the seller has described it. */
export interface PlanStart {
  request_id: string;
  name?: string;
  /** The next three are tokens of previews. */
  source_token?: string;
  template_token?: string;
  reference_token?: string;
  /** How the first image plan begins. */
  image_plan_start?: ImagePlanStart;
  /** The next two name the image plan that "from_existing" begins with. */
  origin_product_id?: string;
  origin_plan_id?: string;
  /** The next four say that the plan is a whole listing whose images are designed. */
  product_plan_mode?: boolean;
  unified_image_system?: boolean;
  image_content_version?: 2;
  image_system_version?: 2;
  attachments?: EntryPhoto[];
  /** As much of it as the page has kept. */
  intake_receipt?: Partial<IntakeReceipt> | null;
  confirmed_params?: ConfirmedIntake;
  /** What the seller wants of the plan. */
  content?: string;
  materials?: string;
  directions?: ProductDirections;
  reference_strategy?: ReferenceStrategy;
}

export type ImagePlanStart = 'blank' | 'system_default' | 'from_existing';

/** What the seller says about a photo of a new product. */
export interface EntryPhotoNotes {
  name: string;
  ref_key?: string;
  role?: PhotoRole;
  sku_ids?: string[];
  /** The seller has chosen the role. */
  manual_override?: boolean;
  /** The seller has chosen the SKUs. */
  sku_manual_override?: boolean;
  /** How many pieces the photo shows, and in which unit. */
  depicted_quantity?: number;
  depicted_unit?: string;
}

export interface EntryPhoto extends EntryPhotoNotes {
  /** Base64. */
  data?: string;
  /** Names a photo that was handed over before. */
  sha256?: string;
}

/** A part of a photo. Photos are handed over in parts, because a large message would keep all others waiting. */
export interface PhotoPart {
  /** Of the product's start. */
  request_id: string;
  ref_key: string;
  /** Where the part begins, in bytes. */
  offset: number;
  /** Base64. */
  data: string;
  isLast: boolean;
}

/** A photo that was handed over. From then on, its digest is enough. */
export interface HandedPhoto {
  sha256: string;
  dimensions: ImageDimensions;
  /** A small version of it, as a data URL. */
  preview: string;
  path: string;
}
