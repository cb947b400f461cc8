import type { OneclickReceipt, PendingOneclickImages } from '../images/oneclick-adoption.ts';
import type { FactStructure } from '../images/planned-image.ts';
import type { NamedImagePlan } from '../images/saved-plans.ts';
import type { SourceImage } from '../images/source-images.ts';
import type { PlatformRules } from '../listings/category-rules.ts';
import type { DraftSku } from '../listings/drafts.ts';
import type { QualificationControl, StoreObservation } from '../listings/store-observation.ts';
import type {
  PricingRule,
  SingleSpuMapping,
  SingleSpuMatrix,
  SkuMapping,
  SkuMatrix,
} from '../skus/skus-from-tables.ts';
import type { LiveTable, MatchedSku } from '../skus/source-tables.ts';
import type {
  AcceptedClaim,
  AppliedSkuCopy,
  ImportedClaim,
  SentSkuCopy,
  SkuCopyCandidate,
  SkuCopyEditorState,
  SkuCopyPreview,
  SkuDimension,
  SkuValues,
} from '../skus/texts.ts';
import type { Attachment, ReferenceBinding } from './attachments.ts';
import type { BenchmarkReference, ProductClassification } from './category-and-benchmark.ts';
import type { CopyInfo, CopySkills } from './listing-texts.ts';
import type { ProductReference } from './marketplace-product.ts';
import type { AcceptedReceipt, ProductionRequest } from './orders.ts';
import type { ArchivedIntake, ImageIntake, PendingIntake, StoredIntake } from './photo-recognition.ts';
import type { ListingHandoff, PlanCompletion, ProductPlanRecord, ReferenceStrategy } from './plan.ts';
import type { ExecutionReadyPlan, ReadinessResult } from './plan-readiness.ts';
import type { ImagePlanStart } from './plan-start.ts';
import type { ProductTemplate } from './template.ts';

/** Texts that a draft has. */
export interface ListedTexts {
  title: string;
  description: string;
  skus: SkuValues[];
}

/** These are there as soon as the product has a job. */
export type AlwaysStored =
  | 'revision'
  | 'name'
  | 'source'
  | 'direction'
  | 'facts'
  | 'attachments'
  | 'options'
  | 'pricing'
  | 'qualification'
  | 'requests'
  | 'receipts';

/** What is known about a product before it becomes a listing. It is a part of the product's job. */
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
  reference_strategy?: ReferenceStrategy;
  /** A product of somebody else that the plan may learn from. */
  product_reference?: (ProductReference & { status: 'active'; mode: 'active' }) | null;
  /** The marketplace's rules for the draft's store and category. */
  category_rules?: FrozenCategoryRules | null;
  /** The last answer to whether the plan can be carried out. Every change clears it. */
  execution_readiness?: ReadinessResult | null;
  workflow?: Workflow;
  matrix_preview?: MatrixPreview;
  /** What the seller has filled into a template, and what it says about the photos that came with it. */
  material_template?: Partial<ProductTemplate> & Partial<TemplatePhotos>;
  /** What the product was started from. */
  plan_source?: PlanSource;
  /** The same for a source table whose SKUs the seller has to make by hand. */
  source_fallback?: PlanSource;
  /** What the seller has written about the product when it was created. */
  directions?: ProductDirections;
  /** How the first image plan began. */
  image_plan_start?: ImagePlanStart;
  /** 2 when they were to be designed. */
  image_system_version?: 2;
  image_plan_origin?: { origin_product_id: string; origin_plan_id: string };
  /** The photos of the product that were put into its listing. */
  listed_photos?: ListedPhoto[];
  /** The adopted plan that the seller makes a listing of. */
  listing_task_draft?: ListingTaskDraft;
  /** The source that the listing's SKUs were made from. */
  matrix?: (SkuMatrix | SingleSpuMatrix) & Partial<PreviewState> & { applied_rows?: DraftSku[] };
  source_refresh?: SourceRefresh;
  /** The record of a Feishu table that facts were last taken from. */
  source_record?: { table_id: string; record_id: string; sha256: string; at: string };
  /** The SKUs that the seller has removed. */
  excluded_sku_ids?: string[];
  deleted_skus?: DeletedSku[];
  sku_copy?: AppliedSkuCopy;
  sku_copy_sent?: SentSkuCopy;
  /** Texts that wait for the seller's decision. */
  sku_copy_preview?: SkuCopyPreview;
  /** The next three are only on the links of a round. The first is what the seller has entered, but not applied. */
  sku_copy_editor_state?: SkuCopyEditorState;
  sku_copy_candidates?: Partial<Record<SkuDimension, SkuCopyCandidate[]>>;
  /** Changes when there are new proposals. */
  candidate_receipts?: Partial<Record<SkuDimension, { status: string; request_id: string }>>;
  copy_claims?: AcceptedClaim[];
  imported_copy_claims?: ImportedClaim[];
  copy_skills?: CopySkills;
  /** The texts of the listing's draft as the product has last seen them. */
  listed_texts?: ListedTexts;
  platform_qualification?: PlatformQualification;
  product_classification?: ProductClassification | null;
  benchmark_reference?: BenchmarkReference | null;
  store_verification_attempt?: StoreVerificationAttempt;
  /** What the seller has last confirmed. Every change of the product clears it. */
  confirmed?: Confirmed | null;
  operation_plan?: ProductPlanRecord;
  /** What models have answered, by what it is for, with the digest of the question. Only until it is used or refused. */
  unused_answers?: Record<string, { digest: string; answer: object }>;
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
  /** Sets of main images that were made with one click and whose images the listing took over, by their id. */
  oneclick_main_receipts?: Record<string, OneclickReceipt>;
  /** The last of them. */
  oneclick_main_receipt?: OneclickReceipt;
  /** Such images on their way into the listing. */
  oneclick_main_pending?: PendingOneclickImages;
  /** Where images came from, only in stored files of another version. Here, each delivered image says so itself. */
  lineage?: Record<string, { id?: string; digest?: string; revision?: number }>;
  /** An image delivery whose outcome was in doubt. The next read of the job finishes it. */
  pending_receipt?: { input: Record<string, unknown> } | null;
  /** The next ones are only in a job that was read. They are never stored. */
  copy_info?: CopyInfo;
  product_plan_completion?: PlanCompletion;
  /** Whether the job's draft may be published. */
  listing_handoff?: ListingHandoff;
  /** The plan's own record, with the result of all checks as they are now. */
  execution_ready_plan?: ExecutionReadyPlan;
  /** What is missing before the listing can be published. */
  issues?: ReadinessIssue[];
  image_layers?: ImageLayers;
}

/** A photo of the product as an image of its listing. */
export interface ListedPhoto {
  category: 'main' | 'detail' | 'sku';
  sha256: string;
  /** The SKUs that it is the image of. */
  sku_ids: string[];
}

/** The file of a template, and the photos that came with it. */
export interface TemplatePhotos {
  attachment_id: string | undefined;
  reference_names: string[];
  reference_bindings: ReferenceBinding[];
  reference_warnings: string[];
}

/** What a product was started from, and what was missing then. */
export type PlanSource = { pending: string[] } & (
  | { kind: 'materials'; origin?: undefined; source?: undefined; url?: undefined }
  | { kind: 'materials'; origin: 'template'; source: ProductTemplate['source'] }
  /** The seller has to make the SKUs. */
  | ({ kind: 'materials'; origin: 'source_table' } & TableFile)
  | ({ kind: 'snapshot'; captured_at: string | undefined; source_hash: string } & TableFile)
);

/** A source table among the product's files. */
interface TableFile {
  url: string;
  attachment_id: string;
}

export const DIRECTION_SECTIONS = ['features', 'specs', 'other'] as const;
export type ProductDirections = Partial<
  Record<(typeof DIRECTION_SECTIONS)[number], { enabled: boolean; text: string }>
>;

export interface ListingTaskDraft {
  /** Of the product's job. */
  product_plan_id: string;
  frozen_version_id: string;
  builder_id: string;
  saved_at: string;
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

export interface RemovedSku extends Partial<DraftSku> {
  id: string;
  /** The SKU was added after the last save, so the draft has never had it. */
  draft_added?: boolean;
}

export type PreparationStatus =
  | '待资料'
  | '待确认'
  | '准备中'
  | '待人工核对'
  | '阻塞：生产失败'
  | '预检通过'
  | '预检需处理'
  | '预检未完成'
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
export interface ProductOptions extends Partial<OptionsCheck> {
  /** Only when the seller has checked it: the texts of store, category and names, and the revisions that had them. */
  selection?: string[];
  preparation_revision?: number;
  builder_revision?: number;
  /** Only when the program has checked it: what it has seen. Null when the page couldn't be read. */
  observation?: Pick<
    StoreObservation,
    'category' | 'specs' | 'store_name' | 'page_url' | 'captured_at' | 'warnings'
  > | null;
  image_intake?: ImageIntake;
  /** The next three belong to the recognition of photos and SKUs. They say nothing about the product. */
  oneclick_intake_pending?: PendingIntake | null;
  oneclick_intake_receipt?: StoredIntake | null;
  oneclick_intake_receipt_history?: ArchivedIntake[];
}

/** What the last check of them has come to. */
export interface OptionsCheck {
  verified: boolean;
  /** Who has checked it: the seller, or the program on the store's own page. */
  mode: 'operator' | 'platform' | 'manual';
  store_id: string;
  /** The digest of what was checked. It holds only for the same store, category and names. */
  signature: string;
  /** How it was checked, in words. */
  source: string;
  checked_at: string;
  error: string;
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
  /** What was checked, and where. */
  store_id: string;
  store_name: string;
  category: string[];
  editor_url: string;
  source: 'store_browser';
  /** Empty when the page didn't show what was asked. */
  checked_at: string;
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
export type MatrixPreview = (SkuMatrix | SingleSpuMatrix) & PreviewState & { token: string };

/** The product that SKUs were previewed for. */
interface PreviewState {
  preparation_revision: number;
  builder_revision: number;
  /** How many SKUs the seller has removed from the product. */
  excluded_count: number;
}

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
  builder_digest: string;
  at: string;
  /** What counts in place of the seller's own confirmation. */
  source?: string;
  source_images: SourceImage[];
  /** Those of them that show the product itself, and those that only show a style. */
  product_anchor_images: SourceImage[];
  style_reference_images: SourceImage[];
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
