import type { DraftSku } from './drafts.ts';
import type { ImageIntake } from './intake.ts';
import type {
  AcceptedClaim,
  AppliedSkuCopy,
  ImportedClaim,
  SentSkuCopy,
  SkuCopyPreview,
  SkuValues,
} from './sku-copy.ts';
import type { SingleSpuMatrix, SkuMatrix } from './sku-matrix.ts';
import type { ImageDimensions, SourceImage, StyleDomain } from './source-images.ts';

/**
 * What is known about a product before it becomes a listing. It is a part of the product's job and is stored with it.
 * A field that only one subsystem reads and writes has its type in that subsystem.
 */
export interface PreparationRecord {
  /** Counts the accepted changes. */
  revision?: number;
  /** What the seller calls the product. */
  name?: string;
  /** Where the product comes from: a link, an offer, or a description. */
  source?: string;
  status?: PreparationStatus;
  facts?: ProductFact[];
  options?: { image_intake?: ImageIntake };
  attachments?: Attachment[];
  /** The source that the listing's SKUs were made from. */
  matrix?: (SkuMatrix | SingleSpuMatrix) & { applied_rows?: DraftSku[] };
  sku_copy?: AppliedSkuCopy;
  sku_copy_sent?: SentSkuCopy;
  /** Texts that wait for the seller's decision. */
  sku_copy_preview?: SkuCopyPreview;
  copy_claims?: AcceptedClaim[];
  imported_copy_claims?: ImportedClaim[];
  copy_skills?: CopySkills;
  /** What the seller has last confirmed. Every change of the product clears it. */
  confirmed?: { revision: number; source_images?: SourceImage[]; [key: string]: unknown } | null;
  operation_plan?: ProductPlanRecord;
  /** What was ordered for the product, by the order's id. */
  requests?: Record<string, ProductionRequest>;
  /** An image delivery whose outcome was in doubt. The next read of the job finishes it. */
  pending_receipt?: object | null;
  /** Only in a job that was read: whether its draft may be published. It is never stored. */
  listing_handoff?: { ready: boolean; publish_ready?: boolean; reason?: string };
  [key: string]: unknown;
}

export type PreparationStatus =
  | '待资料'
  | '待确认'
  | '准备中'
  | '待人工核对'
  | '阻塞：生产失败'
  | '预检需处理'
  | '待重新确认当前图片版本'
  | '已发布';

/** Texts and images may only say what a confirmed fact says. */
export interface ProductFact {
  id: string;
  field: string;
  value: string;
  /** Where the fact comes from. */
  source: string;
  status: 'pending' | 'confirmed' | 'conflict';
  /** The fact holds only for these SKUs. */
  sku_ids?: string[];
  /** The fact holds only for SKUs whose texts contain this. */
  requires?: string;
}

/** Images, titles or SKUs that were ordered. An order is stale when the product has changed since. */
export interface ProductionRequest {
  id: string;
  state: 'pending' | 'claimed' | 'completed' | 'stale';
  /** The product's revision that the input was taken from. */
  input_revision: number;
  input: ProductionInput;
}

/** The product as it was when something was ordered for it. */
export interface ProductionInput {
  source_images?: Partial<SourceImage>[];
  /** They are the source images when there is no list of those. */
  attachments?: Attachment[];
  [key: string]: unknown;
}

/** The plan of a product, as it is proposed to the seller and as the seller adopted it. */
export interface ProductPlanRecord {
  state?: '待审核方案' | '已采用方案' | '对标模式已更改，待重新生成';
  proposed?: ProductPlan;
  adopted?: ProductPlan;
  /** Its presence links the job's draft to the plan. */
  adopted_version?: { image_profile?: { id: string; protocol: string; model: string } };
  image_request_id?: string;
  execution_status?: string;
  [key: string]: unknown;
}

export interface ProductPlan {
  source_images?: SourceImage[];
  execution_policy?: { ai_image_generation?: boolean };
  [key: string]: unknown;
}

/** The texts that were proposed for a listing, and those that the seller has adopted. */
export interface CopySkills {
  sku_copy?: { adopted: AdoptedSkuCopy | null; candidate: unknown };
  [skill: string]: unknown;
}

export interface AdoptedSkuCopy {
  id: string;
  skill: 'sku_copy';
  value: AdoptedSkuText[];
  source: string;
  status: 'adopted';
  created_at: string;
  /** The next three are set when the seller has changed the texts for display only. */
  manual_display?: boolean;
  /** Of the draft's own texts. */
  raw_digest?: string;
  /** Of the texts that are shown. */
  display_digest?: string;
}

export interface AdoptedSkuText extends SkuValues {
  /** The facts that support the texts. */
  fact_ids: string[];
}

/** A file that the seller has added to a product. */
export interface Attachment {
  id: string;
  asset_id?: string;
  name: string;
  sha256: string;
  /** Absolute. Only in the input of an order. */
  path?: string;
  /** Only in a picture that could be measured. */
  dimensions?: ImageDimensions;
  /** What a photo shows. */
  role?: string;
  kind?: string;
  sku_ids?: string[];
  style_domain?: StyleDomain;
  depicted_quantity?: number;
  depicted_unit?: string;
  [key: string]: unknown;
}

/** What a row of the seller's template says about a photo. Several rows can name the same one. */
export interface ReferenceBinding {
  /** The `id` of the attachment; empty when the photo wasn't found. */
  attachment_id: string;
  kind?: string;
  role?: string;
  sku_ids?: string[];
  sku_id?: string;
  [key: string]: unknown;
}

/** What was recognised about a SKU when the product was taken in. */
export interface IntakeCandidate {
  id?: string | null;
  ref_key?: string;
  source_template_row?: string | number | null;
  source_specification?: SourcedValue;
  source_quantity?: SourcedValue;
  source_unit?: SourcedValue;
  /** How many pieces its photo shows. */
  depicted_quantity?: SourcedValue | number;
  depicted_unit?: SourcedValue | string;
  provenance?: Partial<Record<IntakeField, SourcedValue>>;
}

export type IntakeField = 'specification' | 'quantity' | 'unit' | 'depicted_quantity';

export interface SourcedValue {
  value: string | number | null;
  /** excel, reference, model, default or manual. */
  source?: string;
  /** The seller hasn't confirmed it yet. */
  pending?: boolean;
}
