import type { ImageProfile } from '../../contract/images/channels.ts';
import type { ExtraRetryAuthorization, LocalReplacement, Settled } from '../../contract/images/decisions.ts';
import type {
  ConnectorAttempt,
  FailureReason,
  ImageAsset,
  ImagePlanState,
  ImageSlotState,
  ModelInfo,
  PlanQualification,
  PlanReceipt,
  PlanReference,
  ReusedImage,
} from '../../contract/images/making.ts';
import type { PromptBundle } from '../../contract/images/model-prompts.ts';
import type { WithParts } from '../../contract/images/painted-parts.ts';
import type { ImageInProduction } from '../../contract/images/planned-image.ts';
import type { ProviderDiagnostic } from '../../contract/images/provider-diagnostic.ts';
import type { ReviewJournal, SetReview, SlotReview } from '../../contract/images/reviews.ts';
import type { RightsBinding } from '../../contract/images/rights.ts';
import type { ProductionInput } from '../../contract/products/orders.ts';

/** How the images of an order are made, and how far each of them is. Nothing else knows it after a restart. */
export interface ConnectorPlan extends Pick<ProductionInput, 'visual_dna' | 'style_profiles'> {
  id: string;
  /** The product, and its listing draft. */
  job_id: string;
  builder_id: string;
  /** The order, and the product as it was ordered for. */
  request_id: string;
  input_revision: number;
  input_digest: string;
  /** The channel as it was when the plan was made. */
  profile: ImageProfile;
  model_info: ModelInfo;
  /** Of the plan that the images were ordered with. */
  image_system_version: number | null;
  image_content_version: number | null;
  /** The images were designed together, and are checked together. */
  v2: boolean;
  count_contract: NonNullable<ProductionInput['count_contract']> | null;
  design_qa_version: number | null;
  prompt_orchestrator_version: string;
  references: PlanReference[];
  qualifications: PlanQualification[];
  reference_rights_required: false;
  license_registry_binding: RightsBinding;
  producer: string;
  created_at: string;
  state: ImagePlanState;
  slots: ConnectorSlot[];
  cost_notice: string;
  /** Of the order and the channel: the same choice leads to the same plan. */
  selection_digest: string;
  approval_digest: string;

  /** Why it has stopped. */
  error?: string;
  pause_requested?: boolean;
  approved_at?: string;
  /** The plan that goes on with the images, because the product has changed. */
  replaced_by?: string;
  set_qa?: SetReview;
  set_qa_attempt?: ReviewJournal;
  set_qa_attempt_history?: ReviewJournal[];
  /** How a person has settled the last check of the set that needed it. */
  settled?: Settled;
  /** Noted before the images are delivered. The plan is accepted when the product has them. */
  receipt?: PlanReceipt;
  /** As they were decided. `extraRetries` says what has become of them. */
  extra_retry_authorizations?: ExtraRetryAuthorization[];
  local_replacements?: StoredReplacement[];
}

/** A replaced image, with all that was known of the one before. */
export interface StoredReplacement extends LocalReplacement {
  old_slot: ConnectorSlot;
}

/** One image: as it was planned, and what has become of it. */
export interface ConnectorSlot
  extends Omit<ImageInProduction, 'state' | 'prompt_bundle' | 'production' | keyof WithParts<unknown>>,
    /** What a model paints for it. Each part is made and checked like an image of its own. */
    WithParts<ConnectorSlot> {
  plan_image_id: string;
  state: ImageSlotState;
  failure_reasons: Pick<FailureReason, 'code' | 'reason'>[];
  production: { method: string; source_asset_id?: string };
  /** Missing when no model makes the image. */
  prompt_bundle?: PromptBundle;
  /** Of the first attempt. Later prompts only add to it. */
  base_prompt_bundle?: PromptBundle;
  /** Equal digests are the same picture. */
  content_digest: string;

  error?: string;
  attempt?: ConnectorAttempt;
  http_status?: number;
  provider_request_id?: string;
  provider_diagnostic?: ProviderDiagnostic;
  /** Some services make an image by a task of this number, and draw their own mark in this corner. */
  task_id?: string;
  provider_label_position?: number;
  asset?: ImageAsset;
  /** Of an image with painted parts: it was drawn without them, before any of them was paid. */
  scene_preflight?: true;
  /** Of a painted part: those that weren't good enough. */
  made_before?: PaintedPicture[];
  quality_retries?: number;
  /** The seller has paid for these further tries. */
  extra_tries?: number;
  /** How a person has settled the last call that needed it. */
  settled?: Settled;
  settled_history?: Settled[];
  reused_from?: ReusedImage;
  /** A person has brought the answer to the last request. */
  recovery?: { at: string; evidence: string; record_hash: string };
  /** What a picture shows that was made elsewhere. It isn't exactly the planned one. */
  replacement?: Pick<LocalReplacement, 'copy' | 'scene' | 'ai_label_evidence'>;
  /** The whole set has passed with this picture. It is only made again when the seller agrees to that. */
  fits_set?: boolean;
  review?: SlotReview;
  quality_review_attempt?: ReviewJournal;
  quality_review_attempt_history?: ReviewJournal[];
}

/** One whose image is there. */
export type MadeSlot = ConnectorSlot & { asset: ImageAsset };

/** What the receipt of an image says of each picture that was painted for it. */
export type PaintedPicture = Pick<MadeSlot, 'attempt' | 'asset' | 'quality_review_attempt'>;

export type AttemptedSlot = ConnectorSlot & { attempt: ConnectorAttempt };
