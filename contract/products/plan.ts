import type { ImageDraft, PlannedImages, ProductionHistory } from '../images/plan-draft.ts';
import type { Audience, SellingPoint, StyleReferences } from '../images/planned-image.ts';
import type { SourceImage } from '../images/source-images.ts';
import type { StoreStyleProfile } from '../images/store-styles.ts';
import type { DraftForm } from '../listings/drafts.ts';
import type { Packed } from '../packed.ts';
import type { SkuPlan } from '../skus/spec-names.ts';
import type { SkuValues } from '../skus/texts.ts';
import type { RuleHit, RuleWords } from './forbidden-words.ts';
import type { ExecutionReadyPlan, ReadinessPreview } from './plan-readiness.ts';

/** A whole listing as it is proposed for a product: its texts, its SKUs and its images. */
export interface ProductPlan extends PlannedImages {
  schema_version?: 1;
  /** What the listing is about. */
  direction?: string;
  title?: string;
  title_decision?: TitleDecision;
  description?: string;
  /** Each of them rests on confirmed facts. */
  selling_points?: SellingPoint[];
  audiences?: Audience[];
  /** One row for each SKU of the draft. */
  sku_copy?: PlannedSkuText[];
  /** Why the SKUs keep the seller's texts. */
  sku_copy_review?: { status: 'manual_required'; reason: string };
  sku_plan?: SkuPlan;
  execution_policy?: ExecutionPolicy | null;
  /** How images look in the product's stores. */
  style_profiles?: StoreStyleProfile[];
  /** The photos that the images are made from. Only in an adopted plan, as are the next two. */
  source_images?: SourceImage[];
  product_anchor_images?: SourceImage[];
  style_reference_images?: SourceImage[];
}

export interface TitleDecision {
  /** The title before there was a plan. */
  original_title: string;
  /** The last proposal of a model. */
  ai_suggested_title: string;
  /** The same value as the plan's `title`. */
  final_title: string;
  source: TitleSource | 'current_builder';
}

export const TITLE_SOURCES = ['manual', 'ai', 'restore_original'] as const;
export type TitleSource = (typeof TITLE_SOURCES)[number];

/** The texts of one SKU. */
export interface PlannedSkuText extends SkuValues {
  /** The facts that support them. */
  fact_ids: string[];
}

/** The kinds of images that the seller can have made. A marketing image is a main image, too. */
export const ORDERED_IMAGE_TYPES = ['main', 'marketing_main', 'detail', 'sku'] as const;
export type OrderedImageType = (typeof ORDERED_IMAGE_TYPES)[number];

/** What happens after a plan was adopted. Local clients may leave out or misspell parts: a check names them. */
export interface ExecutionPolicy {
  ai_image_generation?: boolean;
  /**
   * The product's photos are the listing's images. Only pages say so, together with `ai_image_generation: false`: without it,
   * the listing keeps the images that are in its draft. False when the seller wants images to be made.
   */
  uses_photos?: boolean;
  /** The image channel that the seller has chosen. */
  image_profile_id?: string;
  image_types?: OrderedImageType[];
  publish_mode?: 'manual_review' | 'auto';
  /** Whether the publish tasks are created, too. */
  auto_task_generation?: boolean;
  retry_policy?: { max_attempts: number };
  /** With "source", the stock follows the source that is named. */
  inventory_policy?: { mode: 'frozen' | 'source'; source?: string };
  exception_policy?: { mode: 'pause_for_review' };
}

/** Whether a plan's listing keeps the images that are in its draft. Then none are made for it. */
export function keepsImages(plan: Pick<ProductPlan, 'execution_policy'> | undefined): boolean {
  return plan?.execution_policy?.ai_image_generation === false;
}

/** How a plan was proposed. */
export interface ProposalNotes {
  scope: PlanScope;
  instruction: string;
  reference_strategy: ReferenceStrategy;
  /** Of everything that the proposal was made from. The same request again gets the same plan. */
  request_digest: string;
  model: string | undefined;
  created_at: string;
  /** What a person has to look at, in words. */
  review_issues: string[];
  rule_words: RuleWords;
  rule_hits: RuleHit[];
  visual_reference_ids: string[];
  image_analysis: ImageAnalysis | null;
  reference_review: object | null;
  /** What was still missing when the product was created. */
  remaining: string[];
}

/** All that is known about the plan of a product. */
export interface ProductPlanRecord extends Partial<ProposalNotes> {
  /** Counts the changes. */
  revision?: number;
  state?: PlanState;
  /** The plan that the seller looks at. Once it is adopted, only its texts stay here: the rest is in `adopted`. */
  proposed?: ProductPlan;
  adopted?: ProductPlan;
  adopted_at?: string;
  adopted_rule_hits?: (RuleHit & { confirmed_at: string })[];
  /** Its presence links the job's draft to the plan. */
  adopted_version?: AdoptedVersion;
  /** Only while a plan is proposed or adopted: the draft before it got the texts, and how it is recognised after that. */
  filled_draft?: { before: DraftForm; filled_digest: string; preparation_revision: number };
  /** The plan was adopted without its stores and without the steps after it. */
  product_plan_only?: boolean;
  execution_ready_plan?: ExecutionReadyPlan;
  /** The last check that the seller has asked for. A change of the plan removes it. */
  readiness_preview?: ReadinessPreview | null;

  /** Only in a plan that was read: the same as `rule_hits`. */
  prohibited_term_hits?: RuleHit[];

  /** The next ones say how far an adopted plan has come. */
  image_request_id?: string;
  execution_status?: string;
  /** Why the last step failed. */
  error?: string;
  builder_handoff?: BuilderHandoff;
  task_handoff?: TaskHandoff;
  /** The seller has said something else about the photos since the plan was adopted. */
  image_anchor_reclassification?: boolean;
  /** When the plan took over the photos as they are now. */
  source_images_refrozen_at?: string;

  /** The images that the seller works on. */
  image_draft?: ImageDraft;
  /** The styles that its first images begin with. Other versions have them here, and not in the proposal. */
  style_references?: StyleReferences;
  /** What had been planned, ordered and delivered before that draft became the plan. */
  image_draft_archive?: ProductionHistory;
  /** This record before that, without its draft and without the archives that it had. */
  operation_archive?: Packed<ProductPlanRecord>;
}

export type PlanState = '待审核方案' | '已采用方案' | '对标模式已更改，待重新生成';

/** How closely a plan follows a reference product. */
export const REFERENCE_STRATEGIES = ['optimized', 'mirror'] as const;
export type ReferenceStrategy = (typeof REFERENCE_STRATEGIES)[number];

/** What is proposed anew. */
export const PLAN_SCOPES = ['full', 'sku_copy', 'title', 'images', 'spec_names'] as const;
export type PlanScope = (typeof PLAN_SCOPES)[number];

/** What a model has seen in the product's photos. */
export interface ImageAnalysis {
  /** The photos that were sent. Those of the seller have the origin "upload". */
  inventory: { id: string; sha256: string; origin: string }[];
  images: { id: string; reading: string; claims: string[] }[];
  total: number;
  read_source_count: number;
  status: string;
  segments: number;
  summary: string;
}

/** A plan as it was adopted, with the draft that it belongs to. */
export interface AdoptedVersion {
  id: string;
  revision: number;
  adopted_at: string;
  /** Of the adopted plan. */
  plan_hash: string;
  builder_id: string;
  /** The next three are only in a version without its stores. */
  product_plan_only?: true;
  freeze_mode?: 'product_plan_only' | 'image_only';
  /** The version was made for a listing that the seller completes by hand. */
  listing_draft?: true;
  /** The image channel that was chosen. It has to be the same when images are made. */
  image_profile?: AdoptedImageProfile;
  builder_snapshot: BuilderSnapshot;
}

export interface AdoptedImageProfile {
  id: string;
  name: string;
  provider: string;
  protocol: string;
  model: string;
  revision: number;
  key_revision: number;
}

/** The draft as it was when the plan was adopted. Without stores, the first four are empty. */
export interface BuilderSnapshot {
  store_id: string;
  store_ids: string[];
  publish_date: string;
  category: string[];
  title: string;
  attributes: { name: string; value: string }[];
  sku_ids: string[];
  sku_facts_hash: string;
  image_plan_hash: string;
}

/** What became of the listing's product record. It is noted before anything is sent, and nothing is sent twice. */
export type BuilderHandoff = RecordOutcome & { adopted_version_id: string; builder_id: string };

export type RecordOutcome = {
  /** For the seller. */
  reason?: string;
  errors?: string[];
  warnings?: string[];
  checked_at?: string;
  product_record_id?: string;
  phase?: string;
} & (
  | { status: 'snapshot_drift' | 'commit_uncertain'; reason: string }
  | { status: 'check_blocked' | 'manual_confirmation_required'; errors: string[]; warnings: string[] }
  | { status: 'commit_requested'; checked_at: string }
  | { status: 'committed'; product_record_id: string | undefined }
);

/** The same for the publish tasks. */
export type TaskHandoff = TasksOutcome & { adopted_version_id: string; product_record_id: string };

export type TasksOutcome = {
  reason?: string;
  store_ids?: string[];
  publish_date?: string;
  task_id?: string;
  task_keys?: string[];
  sku_count?: number;
  image_plan_hash?: string;
} & (
  | { status: 'authorize_requested' }
  | { status: 'authorize_failed' | 'authorize_uncertain'; reason: string }
  | ({ store_ids: string[]; publish_date: string } & (
      | { status: 'sync_requested' }
      | { status: 'sync_blocked'; task_keys: string[]; reason: string }
      | {
          status: 'synced';
          task_id: string | undefined;
          task_keys: string[];
          sku_count: number;
          image_plan_hash: string;
        }
    ))
);

export type PlanStage = '未开始' | '处理中' | '已完成' | '需要处理';

/** How far the parts of a plan are. */
export interface PlanCompletion {
  basic: PlanStage;
  copy: PlanStage;
  image: PlanStage;
  /** Enough for a listing that the seller completes by hand. */
  can_create_task: boolean;
  can_complete: boolean;
  /** One reason for each part that isn't complete. */
  blocking_items: string[];
}

/** Whether an adopted plan can go to the listing builder, and whether its listing can be published. */
export type ListingHandoff =
  | { ready: false; publish_ready?: false; reason: string }
  | {
      ready: true;
      publish_ready: boolean;
      readiness: 'publish_ready' | 'listing_ready';
      frozen_version_id: string;
      /** What is missing before it can be published. */
      reason?: string;
    };
