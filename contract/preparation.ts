import type { Attachment, ReferenceBinding } from './attachments.ts';
import type { PlatformRules } from './category-rules.ts';
import type { CopySkills } from './copy-skills.ts';
import type { DraftSku } from './drafts.ts';
import type { ImageDraft, NamedImagePlan, PlannedImages, ProductionHistory } from './image-plans.ts';
import type { Audience, FactStructure, SellingPoint } from './image-suite.ts';
import type { ArchivedIntake, ImageIntake, PendingIntake, StoredIntake } from './intake.ts';
import type { Packed } from './packed.ts';
import type { BenchmarkReference, ProductClassification } from './product-basics.ts';
import type { AcceptedReceipt, ProductionRequest } from './production.ts';
import type {
  AcceptedClaim,
  AppliedSkuCopy,
  ImportedClaim,
  SentSkuCopy,
  SkuCopyPreview,
} from './sku-copy.ts';
import type { PricingRule, SingleSpuMapping, SingleSpuMatrix, SkuMapping, SkuMatrix } from './sku-matrix.ts';
import type { SourceImage } from './source-images.ts';
import type { LiveTable, MatchedSku } from './source-tables.ts';
import type { QualificationControl, StoreObservation } from './store-observation.ts';

/**
 * What is known about a product before it becomes a listing. It is a part of the product's job and is stored with it.
 * A field that only one subsystem reads and writes has its type in that subsystem.
 */
export interface PreparationRecord<Plan = NamedImagePlan> {
  /** Counts the accepted changes. */
  revision?: number;
  /** What the seller calls the product. */
  name?: string;
  /** Where the product comes from: a link, an offer, or a description. */
  source?: string;
  /** What the listing shall be about, as the seller confirms it. */
  direction?: string;
  direction_fields?: Partial<Record<DirectionField, string[]>>;
  status?: PreparationStatus;
  facts?: ProductFact[];
  attachments?: Attachment[];
  /** How SKUs without a stock get one, in words. */
  inventory_source?: string;
  options?: ProductOptions;
  pricing?: PricingRule;
  qualification?: Qualification;
  /** How closely the plan follows a reference product. */
  reference_strategy?: 'optimized' | 'mirror';
  /** The marketplace's rules for the draft's store and category. */
  category_rules?: FrozenCategoryRules | null;
  /** The last answer to whether the plan can be carried out. Every change clears it. */
  execution_readiness?: object | null;
  workflow?: Workflow;
  matrix_preview?: MatrixPreview;
  /** What the seller's template says about the photos that came with it. */
  material_template?: { reference_bindings?: ReferenceBinding[] };
  /** The source that the listing's SKUs were made from. */
  matrix?: (SkuMatrix | SingleSpuMatrix) & { applied_rows?: DraftSku[] };
  source_refresh?: SourceRefresh;
  /** The SKUs that the seller has removed. */
  excluded_sku_ids?: string[];
  deleted_skus?: DeletedSku[];
  sku_copy?: AppliedSkuCopy;
  sku_copy_sent?: SentSkuCopy;
  /** Texts that wait for the seller's decision. */
  sku_copy_preview?: SkuCopyPreview;
  copy_claims?: AcceptedClaim[];
  imported_copy_claims?: ImportedClaim[];
  copy_skills?: CopySkills;
  platform_qualification?: PlatformQualification;
  product_classification?: ProductClassification | null;
  benchmark_reference?: BenchmarkReference | null;
  store_verification_attempt?: StoreVerificationAttempt;
  /** What the seller has last confirmed. Every change of the product clears it. */
  confirmed?: Confirmed | null;
  operation_plan?: ProductPlanRecord;
  /** The versions of the image plan that the seller has saved. */
  image_plans?: Plan[];
  /** The version that the seller works on. */
  active_image_plan_id?: string;
  /** How the product's images shall look, as its store wants it. */
  store_style?: Record<string, unknown>;
  /** What was ordered for the product, by the order's id. */
  requests?: Record<string, ProductionRequest>;
  /** What was delivered and accepted, by the receipt's id. */
  receipts?: Record<string, AcceptedReceipt>;
  /** An image delivery whose outcome was in doubt. The next read of the job finishes it. */
  pending_receipt?: { input: Record<string, unknown> } | null;
  /** Only in a job that was read: whether its draft may be published. It is never stored. */
  listing_handoff?: { ready: boolean; publish_ready?: boolean; reason?: string };
  /** Only in a job that was read: what is missing before it can be published. */
  issues?: ReadinessIssue[];
  /** Only in a job that was read. */
  image_layers?: ImageLayers;
  [key: string]: unknown;
}

/** A product as its client shows it. An action is refused when the product or its draft has changed since. */
export interface ShownProduct {
  /** Of the product's job. */
  id: string;
  /** Of the draft. */
  revision: number;
  preparation_revision: number;
}

/** What a client can change in a product's record. */
export interface ProductData
  extends Pick<
    PreparationRecord,
    | 'name'
    | 'source'
    | 'direction'
    | 'direction_fields'
    | 'workflow'
    | 'facts'
    | 'options'
    | 'pricing'
    | 'qualification'
  > {
  /** SKUs that were removed, as the client last had them. */
  removed_skus?: RemovedSku[];
}

export interface RemovedSku {
  id: string;
  /** The SKU was added after the last save, so the draft has never had it. */
  draft_added?: boolean;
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

export const DIRECTION_FIELDS = [
  'scenes',
  'selling',
  'effects',
  'style',
  'focus',
  'other',
  'audience',
  'material',
  'taboo',
] as const;
export type DirectionField = (typeof DIRECTION_FIELDS)[number];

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
  /** A "product_detail" is a part of the product that a photo shows. */
  type?: string;
  /** What the fact says beside its text, such as the photo that shows it. */
  structured?: FactStructure | null;
  /** The fact is about a SKU of the source table. It was made with the SKU, not written by the seller. */
  matrix?: boolean;
}

/** Whether the store takes the category and the names of the SKUs' two texts. */
export interface ProductOptions {
  verified?: boolean;
  /** Who has checked it: the seller, or the program on the store's own page. */
  mode?: 'operator' | 'platform' | 'manual';
  store_id?: string;
  /** The digest of what was checked. It holds only for the same store, category and names. */
  signature?: string;
  /** How it was checked, in words. */
  source?: string;
  checked_at?: string;
  error?: string;
  image_intake?: ImageIntake;
  /** The next three belong to the recognition of photos and SKUs. They say nothing about the product. */
  oneclick_intake_pending?: PendingIntake | null;
  oneclick_intake_receipt?: StoredIntake | null;
  oneclick_intake_receipt_history?: ArchivedIntake[];
  [key: string]: unknown;
}

/** Whether the category needs a certificate, and who says so. */
export interface Qualification {
  status: 'unknown' | 'required' | 'not_applicable';
  source: string;
}

/** The certificates that the store's own page demands. */
export interface PlatformQualification {
  /** An observation that can't be trusted says nothing. */
  status: 'clear' | 'blocked' | 'untrusted';
  issues: string[];
  items: QualificationControl[];
  rule_hash: string;
  /** The digest of what was checked. */
  signature: string;
  [key: string]: unknown;
}

export interface StoreVerificationAttempt {
  matched: boolean;
  error: string;
  at: string;
  observation: StoreObservation | null;
}

/** The marketplace's rules as they were read for one store and category. */
export interface FrozenCategoryRules extends PlatformRules {
  /** Of category and fields. */
  hash: string;
}

/** Which source table the SKUs come from, and how far the seller has come with it. */
export interface Workflow {
  step?: number;
  /** The id of the table's attachment. */
  snapshot?: string;
  spu_codes?: string[];
  /** The only SPU; empty when there are several. */
  spu?: string;
  mapping?: SkuMapping | SingleSpuMapping;
}

/** SKUs as they would be made from a source table. Only with its token can they be applied, while nothing else changes. */
export type MatrixPreview = (SkuMatrix | SingleSpuMatrix) & {
  token: string;
  preparation_revision: number;
  builder_revision: number;
  /** How many SKUs the seller has removed from the product. */
  excluded_count: number;
};

/** The last time that the costs were read again from the live table. */
export interface SourceRefresh {
  at: string;
  /** The ids of the two attachments. */
  from: string;
  to: string;
  source: LiveTable['source'];
  matched: MatchedSku[];
  needs_pricing_review: boolean;
}

/** A SKU that the seller has removed, and can bring back. */
export interface DeletedSku {
  row: DraftSku;
  /** Its place among the SKUs, from 0. */
  position: number;
  facts: ProductFact[];
  deleted_at: string;
}

export interface Confirmed {
  revision: number;
  /** The form as it was confirmed. */
  builder_digest?: string;
  at?: string;
  source_images?: SourceImage[];
  [key: string]: unknown;
}

/** What has to be settled before a product can be published. */
export interface ReadinessIssue {
  /** A field of the record or of the form, such as "skus.0.price". */
  field: string;
  message: string;
}

/** How many images a product has at each stage. */
export interface ImageLayers {
  input: { state: 'confirmed' | 'empty'; count: number };
  plan: { state: 'planned' | 'missing'; count: number };
  output: { state: 'accepted' | 'pending'; count: number };
}

/** The plan of a product, as it is proposed to the seller and as the seller adopted it. */
export interface ProductPlanRecord {
  /** Counts the changes. */
  revision?: number;
  state?: '待审核方案' | '已采用方案' | '对标模式已更改，待重新生成';
  proposed?: ProductPlan;
  adopted?: ProductPlan;
  /** Its presence links the job's draft to the plan. */
  adopted_version?: { image_profile?: { id: string; protocol: string; model: string } };
  image_request_id?: string;
  execution_status?: string;
  /** The images that the seller works on. */
  image_draft?: ImageDraft;
  /** What had been planned, ordered and delivered before that draft became the plan. */
  image_draft_archive?: ProductionHistory;
  /** This record before that, without its draft and without the archives that it had. */
  operation_archive?: Packed<ProductPlanRecord>;
  [key: string]: unknown;
}

export interface ProductPlan extends PlannedImages {
  schema_version?: 1;
  title?: string;
  description?: string;
  selling_points?: SellingPoint[];
  audiences?: Audience[];
  source_images?: SourceImage[];
  execution_policy?: { ai_image_generation?: boolean };
  [key: string]: unknown;
}
