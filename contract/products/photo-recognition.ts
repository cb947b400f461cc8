import type { ImageDimensions } from '../images/source-images.ts';
import { LONGEST_UNIT } from '../limits.ts';
import type { DraftSku } from '../listings/drafts.ts';
import { isFilled } from '../payload.ts';
import type { JobView } from './listing-jobs.ts';
import type { PhotoRole } from './photo-roles.ts';

/** What the seller says or a model recognises about a product's photos and SKUs before they become facts. */

/** What the seller hands in for one product. */
export interface IntakeRequest {
  request_id: string;
  images: {
    ref_key?: string;
    name: string;
    /** Base64. Without it, `sha256` names a photo that was handed over before. */
    data?: string;
    sha256?: string;
    role?: PhotoRole;
    sku_ids?: string[];
    /** The seller has chosen the role. */
    manual_override?: boolean;
    /** The seller has chosen the SKUs. */
    sku_manual_override?: boolean;
  }[];
  skus?: Partial<IntakeSku>[];
  text?: string;
}

/** A SKU as its recognition gets it. */
export interface IntakeSku {
  ref_key: string;
  id: DraftSku['id'] | null;
  /** The row of the seller's template. */
  source_template_row: string;
  /** "reference" when its values come from another product. */
  source_origin: string;
  source_specification: string;
  source_quantity: number | null;
  source_unit: string;
  title_context: string;
}

export interface IntakePhoto {
  ref_key: string;
  name: string;
  /** Base64. */
  data: string;
  sha256: string;
  mime: string;
  dimensions: ImageDimensions;
}

/** Asks a model what a photo shows. */
export interface PhotoOrder {
  mode: 'image';
  image: IntakePhoto;
  text: string;
  skus: IntakeSku[];
}

/** Asks a model what the seller's text says about the SKUs. */
export interface SkuTextOrder {
  mode: 'text';
  text: string;
  skus: IntakeSku[];
  images: { ref_key: string; sha256: string; role: string; sku_ids: string[] }[];
}

/** What a model's answer has cost. A missing value is unknown. */
export interface ModelCosts {
  usage?: unknown;
  /** In yuan. */
  cost?: number | null;
  known_cost?: number | null;
  usage_complete?: boolean | null;
  /** One that is "pending" may still be charged. */
  request_records?: { id: string; status: string }[];
  model_info?: unknown;
}

export interface RecognizedPhoto extends ModelCosts {
  role_candidate?: string;
  /** From 0 to 1, as the next one. */
  confidence?: number | null;
  primary_score?: number | null;
  reason?: string;
  /** The SKUs that the photo shows, by `ref_key` or `id`. */
  sku_ref_keys?: string[];
  /** False when the model has withdrawn what it said about the photo. */
  accepted?: boolean;
  /** The photo can't be the main one. */
  not_primary?: boolean;
  metadata?: Record<string, unknown>;
  error?: unknown;
  status?: string;
}

export interface RecognizedSkus extends ModelCosts {
  sku_candidates?: {
    ref_key: string;
    source_specification?: string | null;
    source_quantity?: number | null;
    source_unit?: string | null;
  }[];
  common_unit?: string;
  error?: unknown;
  status?: string;
}

/**
 * What was recognised in one request. The seller looks at it and hands it back with the product. It counts only as it
 * was issued.
 */
export interface IntakeReceipt {
  schema_version: 1;
  status: 'preview';
  request_id: string;
  /** Of everything that was asked. */
  request_digest: string;
  images: ReceiptPhoto[];
  /** The `ref_key` of the main photo. */
  primary_candidates: string[];
  /** By the `ref_key` of the photo. */
  image_metadata_candidates: Record<string, PhotoMetadata>;
  sku_candidates: ReceiptSku[];
  appearance: Finding<string>;
  relations: Finding<string[]>;
  model_info: unknown;
  /** For the seller. */
  warnings: string[];
  /** How often the model was asked, and how often it answered. */
  attempts: number;
  model_calls: number;
  usage: unknown;
  billing: IntakeBilling;
  usage_status: 'reported' | 'incomplete';
  /** After a photo without an answer, the model wasn't asked about the others. */
  batch_stopped: boolean;
  /** A part wasn't recognised. */
  failed: boolean;
  retry_required: boolean;
}

/** The costs of an answer as they were reported. */
export type ReportedCosts = Required<Omit<ModelCosts, 'model_info'>>;

export interface ReceiptPhoto extends ReportedCosts {
  ref_key: string;
  sha256: string;
  dimensions: ImageDimensions;
  /** The seller has chosen the role. */
  manual_override: boolean;
  /** The seller has chosen the SKUs. */
  sku_manual_override: boolean;
  role_candidate: PhotoRole;
  /** From 0 to 1, as the next one. */
  confidence: number | null;
  primary_score: number | null;
  reason: string;
  /** The SKUs that the photo shows, by `ref_key` or `id`. */
  sku_ref_keys: string[];
  /** Why the photo wasn't recognised, for the seller. */
  error: string | null;
  /** False when the answer was known already and has cost nothing. */
  usage_counted: boolean;
}

export interface ReceiptSku extends Required<IntakeCandidate> {
  provenance: Record<IntakeField | 'depicted_unit', SourcedValue>;
}

/** What a photo tells about the product. What else the model has said stays beside it. */
export interface PhotoMetadata {
  appearance: Finding<string>;
  /** How the sizes of the product's parts compare. */
  relations: Finding<string[]>;
  blur_dimensions: Finding<string>;
  is_blurry: boolean;
  depicted_quantity: number | null;
  depicted_unit: string | null;
  matched_image_ref: unknown;
}

export interface Finding<T> {
  status: 'pending' | 'confirmed';
  value: T;
  /** Why there is no value. */
  reason?: string;
  /** Set when the statements were found in the text about the appearance. */
  source?: 'appearance';
  /** The next two are set when the seller has looked at the value. */
  confirmed?: boolean;
  confirmed_by?: 'user' | null;
}

/** What a recognition has cost. Answers that were known already aren't in it. */
export interface IntakeBilling {
  images: (ReportedCosts & { ref_key: string })[];
  text: ReportedCosts & { counted: boolean };
  request_records: ReportedCosts['request_records'];
  /** In yuan. */
  cost_cny_known: number;
  cost_cny_unknown: boolean;
}

/** A recognition that was started. Without a result, nobody knows what it has cost. */
export interface PendingIntake {
  /** Of the photos and SKUs that are recognised. */
  source_digest: string;
  request_id: string;
  started_at: string;
  retry: boolean;
  /** The next two are set when it has failed. */
  status?: 'unknown';
  error?: string;
}

/** The last result that a product's recognition had. It holds for photos and SKUs with the same digest. */
export interface StoredIntake {
  source_digest: string;
  /** The same when the SKUs have what the seller has confirmed. The program may end before the result is put away. */
  confirmed_digest?: string;
  request_id: string;
  receipt: IntakeReceipt;
  failed: boolean;
  retry_required: boolean;
  saved_at: string;
}

/** What a result has cost that was replaced because the seller wanted a new one. */
export interface ArchivedIntake extends Pick<StoredIntake, 'source_digest' | 'request_id' | 'saved_at'> {
  billing: IntakeBilling;
  archived_at: string;
  archived_reason: 'retry';
}

/** The last result, as the seller gets it to confirm it. */
export interface RecognizedIntake extends IntakeReceipt {
  source_digest: string;
  /** It was known already and has cost nothing. */
  reused: boolean;
  /** Small versions of the photos as data URLs, by their `ref_key`. A photo that can't be drawn has none. */
  previews: Record<string, string>;
  job: JobView;
}

/** What the seller has said about a receipt. */
export interface ConfirmedIntake {
  images?: ConfirmedPhoto[];
  /** They count more than `images`. */
  image_roles?: ConfirmedPhoto[];
  /** By the `ref_key` of the photo. */
  appearance_relations?: Record<string, ConfirmedMetadata>;
  product_metadata?: ConfirmedMetadata;
  /** The next two are only for a product that has SKUs already. */
  sku_candidates?: ConfirmedSku[];
  /** The seller has checked all of them. */
  sku_confirmed?: boolean;
}

/** What the seller says about a SKU, which has one of the first three as its name. */
export interface ConfirmedSku extends Partial<Record<IntakeValue, unknown>> {
  id?: string;
  ref_key?: string;
  source_template_row?: string | number;
}

/** The values of a SKU that are recognised. */
export type IntakeValue = (typeof INTAKE_VALUES)[number];
export const INTAKE_VALUES = [
  'source_specification',
  'source_quantity',
  'source_unit',
  'depicted_quantity',
  'depicted_unit',
] as const;

/** Whether the seller can confirm a value of a SKU. A model may have proposed another one. */
export const IS_CONFIRMABLE: Record<IntakeValue, (value: unknown) => value is string | number> = {
  source_specification: isFilled,
  source_quantity: isQuantity,
  source_unit: isUnit,
  depicted_quantity: isQuantity,
  depicted_unit: isUnit,
};

export function isQuantity(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

export function isUnit(value: unknown): value is string {
  return isFilled(value) && value.trim().length <= LONGEST_UNIT;
}

export interface ConfirmedPhoto {
  ref_key: string;
  role: PhotoRole;
  sku_ids?: string[];
  confirmed?: boolean;
  /** The seller has chosen the role. */
  manual_override?: boolean;
  /** The seller has chosen the SKUs. */
  sku_manual_override?: boolean;
}

export interface ConfirmedMetadata {
  appearance?: { value: string; confirmed?: boolean };
  relations?: { value: string[]; confirmed?: boolean };
}

/** What a product keeps of its receipt, with what the seller has confirmed. */
export interface ImageIntake
  extends Pick<
    IntakeReceipt,
    | 'schema_version'
    | 'request_digest'
    | 'image_metadata_candidates'
    | 'appearance'
    | 'relations'
    | 'warnings'
  > {
  images: IntakeImage[];
  sku_candidates: IntakeCandidate[];
  /** What the seller has confirmed about single photos, by their `ref_key`. */
  appearance_relations: Record<string, Partial<Pick<PhotoMetadata, 'appearance' | 'relations'>>>;
  status: 'pending';
  purposes_confirmed: boolean;
  metadata_confirmed: boolean;
}

export interface IntakeImage extends ReceiptPhoto {
  /** The next four are set when the photo is among the product's attachments. */
  asset_id?: string;
  asset_ref_key?: string;
  role?: PhotoRole;
  sku_ids?: string[];
  confirmed: boolean;
}

/** What was recognised about a SKU when the product was taken in. */
export interface IntakeCandidate {
  /** The seller has checked its values. */
  confirmed?: boolean;
  id?: string | null;
  ref_key?: string;
  source_template_row?: string | number | null;
  source_specification?: SourcedValue;
  source_quantity?: SourcedValue;
  source_unit?: SourcedValue;
  /** How many pieces its photo shows. */
  depicted_quantity?: SourcedValue | number;
  depicted_unit?: SourcedValue | string;
  /** The `ref_key` of the photo that shows the SKU. */
  matched_image_ref?: string | null;
  /** What that photo tells. */
  appearance?: Finding<string>;
  relations?: Finding<string[]>;
  provenance?: Partial<ReceiptSku['provenance']>;
}

export type IntakeField = 'specification' | 'quantity' | 'unit' | 'depicted_quantity';

export interface SourcedValue {
  value: string | number | null;
  /** excel, reference, model, default or manual; user when the seller has confirmed it. */
  source?: string;
  /** The seller hasn't confirmed it yet. */
  pending?: boolean;
}
