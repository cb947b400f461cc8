import type { DeliveredAsset } from '../products/orders.ts';
import type { ImageProfile } from './channels.ts';
import type { ExpectedCosts } from './costs.ts';
import type {
  AuxiliaryLabel,
  ExtraRetryAuthorization,
  LocalReplacement,
  Settled,
  Unsettled,
} from './decisions.ts';
import type { VisualDna } from './designs.ts';
import type { WithParts } from './painted-parts.ts';
import type { CountContract, ImageKind, ImageSlot, SlotRecipe } from './planned-image.ts';
import type { ProviderDiagnostic } from './provider-diagnostic.ts';
import type { ContentReview, ReviewJournal, SetReview, SlotReview } from './reviews.ts';
import type { RightsBinding } from './rights.ts';
import type { SourceImage } from './source-images.ts';

/** The planned images of a listing while they are made. A model checks each of them. */

export type ImagePlanState =
  | 'planned'
  | 'working'
  /** Stopped, and a click goes on. */
  | 'paused'
  /** Something was sent, and nobody knows what has become of it. */
  | 'uncertain'
  /** An image can't be made from what is known of the product. */
  | 'needs_review'
  /** An image is still wrong after all its tries. */
  | 'manual_review'
  /** All images and the whole set have passed. The seller accepts them. */
  | 'ready'
  | 'accepted';

export type ImageSlotState =
  | 'queued'
  /** The request is recorded, and may have been sent. As long as that is all that is known, it is never sent again. */
  | 'submitting'
  /** The service works on it. */
  | 'submitted'
  /** Paid, but the picture isn't here yet. The next run fetches it and pays nothing. */
  | 'received'
  /** The image is here, and waits for its check. */
  | 'downloaded'
  | 'completed'
  /** The service refused, and charged nothing. The next run asks again. */
  | 'rejected'
  | 'paused'
  | 'needs_review'
  /** Paid, but no usable picture will ever come of it. Nothing is sent for it before the seller has decided. */
  | 'expired'
  /** The image is here, but nobody knows how its check has ended. */
  | 'qa_unknown';

/** An image of the plan, as pages see it. */
export interface ConnectorSlotView
  extends Pick<
      ImageSlot,
      | 'role'
      | 'role_label'
      | 'image_type'
      | 'persuasion_stage'
      | 'main_decision_task'
      | 'visual_dna_id'
      | 'needs_processing'
      | 'manual_theme'
    >,
    WithParts<ConnectorSlotView> {
  id: string;
  /** The image in the product's plan. */
  plan_image_id: string;
  kind: ImageKind;
  /** From 1, in its kind. */
  order: number;
  label: string;
  copy: string;
  width: number;
  height: number;
  sku_ids: string[];
  recipe: SlotRecipe | null;
  production: { method: string };
  state: ImageSlotState;
  /** Why it has stopped; empty when it hasn't. */
  error: string;
  failure_reasons: FailureReason[];
  /** The last request to the service. */
  attempt: Pick<ConnectorAttempt, 'id' | 'at' | 'body_hash' | 'prompt_digest' | 'provider' | 'model'> | null;
  http_status: number | null;
  /** The service's own number for it. */
  provider_request_id: string;
  /** The service's task that has made the image, and the corner of its own mark. Only when there was one. */
  task_id?: string;
  provider_label_position?: number;
  provider_diagnostic: ProviderDiagnostic | null;
  asset: ImageAsset | null;
  /** How often the image was made again. */
  quality_retries: number;
  /** The seller has paid for these further tries. */
  extra_tries: number;
  /** The whole set has passed with this picture. */
  fits_set: boolean;
  review: SlotReview | null;
  unsettled: Unsettled | null;
  settled: Settled | null;
  /** The image was made for an earlier plan. */
  reused_from: ReusedImage | null;
  /** The image as a small data URL. Null in a list of plans, and when the file is gone or was changed. */
  thumbnail: string | null;
  /** The image's path below the project root, for the page's own address. */
  src: string | null;
}

export interface ConnectorPlanView {
  id: string;
  job_id: string;
  request_id: string;
  profile: ImageProfile;
  model_info: ModelInfo;
  license_registry_binding: RightsBinding;
  reference_rights_required: false;
  /** Of what the seller agrees to. A run has to repeat it. */
  approval_digest: string;
  state: ImagePlanState;
  error: string;
  failure_reasons: FailureReason[];
  /** Each of them keeps all images from being made. */
  readiness_blockers: PlanIssue[];
  /** There are none of these. */
  generation_ready: boolean;
  /** What the seller has noted about the price of an image. */
  cost_notice: string;
  created_at: string;
  /** When the last run began. */
  approved_at: string | null;
  /** The seller has asked for a pause that hasn't begun yet. */
  pause_requested: boolean;
  total: number;
  /** Images that aren't there yet. */
  remaining: number;
  provider_slots: number;
  source_passthrough_slots: number;
  /** How many images were paid so far. One that was made again counts again. */
  paid_images: number;
  next_run: ExpectedCosts;
  references: Pick<PlanReference, 'id' | 'name' | 'role' | 'sku_ids' | 'sha256'>[];
  qualifications: Pick<PlanQualification, 'id' | 'name'>[];
  slots: ConnectorSlotView[];
  content_review: ContentReview | null;
  set_qa: SetReview | null;
  set_qa_attempt: Omit<ReviewJournal, 'result'> | null;
  /** The same for the check of the whole set. */
  unsettled: Unsettled | null;
  settled: Settled | null;
  /** Set when the images stand in the listing. */
  receipt: PlanReceipt | null;
  /** Only when there are any. */
  extra_retry_authorizations?: ExtraRetryAuthorization[];
  local_replacements?: LocalReplacement[];
  count_contract: CountContract | null;
  design_qa_version: number | null;
  visual_dna: VisualDna | null;
  prompt_orchestrator_version: string;
  /** Of the plan that the images were ordered with; null when it says nothing. */
  image_system_version: number | null;
  image_content_version: number | null;
  /** The images were designed together. All others are drawn here by templates, or painted one by one. */
  v2: boolean;
  /** Another plan goes on with these images, because the product has changed. */
  replaced_by: string | null;
  /** Only in the answer to a run: the seller has declined it, or should know something. */
  cancelled?: true;
  notice?: string;
}

export interface ModelInfo {
  model_name: string;
  model_version: string;
  connector_version: string;
  capability_version: string;
}

/** A photo that images of the plan are made from. */
export interface PlanReference extends Pick<SourceImage, 'id' | 'name' | 'sha256' | 'planning_primary'> {
  /** "product_primary" for the photo that all images follow, whatever its own role is. */
  role: string;
  source_role?: string;
  sku_ids: string[];
  /** Where it lay when the plan was made. */
  path: string;
}

/** A certificate that goes with the images. */
export interface PlanQualification {
  id: string;
  name: string;
  sha256: string;
  path: string;
}

/** A request to the image service. Its id is the one by which the request is paid once. */
export interface ConnectorAttempt {
  id: string;
  at: string;
  body_hash: string;
  prompt_digest: string;
  orchestrator_version: string;
  provider: string;
  model: string;
  input_images: { asset_id: string; role: string }[];
  input_image_count: number;
}

/** An image as it is delivered, with all that its receipt says of how it was made. */
export interface ImageAsset
  extends Omit<
    DeliveredAsset,
    | 'kind'
    | 'material_relative'
    | 'visual_checked'
    | 'visual_evidence'
    | 'original_document'
    | 'source_evidence'
  > {
  kind: ImageKind;
  /** Of the picture as a service gave it. */
  original_sha256?: string;
  /** The mark that was drawn on it here. */
  auxiliary_label?: AuxiliaryLabel;
}

/** Where an image was made that a plan has taken over. */
export interface ReusedImage {
  plan_id: string;
  slot_id: string;
  /** The call that it was paid with; null when it was drawn here. */
  attempt_id: string | null;
}

/** The delivery that the product has accepted. */
export interface PlanReceipt {
  id: string;
  at: string;
}

/** Something that keeps an image, or the whole plan, from being made. */
export interface PlanIssue {
  slot_id?: string;
  sku_id?: string;
  /** One that begins with "sku_" concerns only its own image. */
  code: string;
  reason: string;
  missing_fields?: string[];
}

/** A problem of a plan, with what the seller can do. */
export interface FailureReason extends PlanIssue {
  /** Empty for the plan as a whole. */
  slot_id: string;
  category: 'fact_or_reference' | 'quality' | 'review' | 'provider' | 'unknown' | 'general';
  next_action: string;
  automatic_retry_allowed: false;
  provider_diagnostic?: ProviderDiagnostic;
}
