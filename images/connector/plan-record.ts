import type { ImageProfile } from '../../contract/images/channels.ts';
import { isPaidFor, retriesLeft } from '../../contract/images/costs.ts';
import type { ExtraRetryAuthorization, LocalReplacement, Settled } from '../../contract/images/decisions.ts';
import { partsOf, type WithParts, withParts } from '../../contract/images/painted-parts.ts';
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
  ReviewJournal,
  SetReview,
  SlotReview,
} from '../../contract/images/production.ts';
import type { PromptBundle } from '../../contract/images/prompts.ts';
import type { ProviderDiagnostic } from '../../contract/images/provider-diagnostic.ts';
import type { RightsBinding } from '../../contract/images/rights.ts';
import type { ImageInProduction } from '../../contract/images/suite.ts';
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

/** All pictures that were painted for the same part, the last one at the end. */
export function paintedUntilNow({ made_before = [], attempt, asset, quality_review_attempt }: MadeSlot) {
  return [...made_before, { attempt, asset, quality_review_attempt }] satisfies PaintedPicture[];
}

/** The image as `images/design` takes it: as it was planned, without the prompt of its last attempt. */
export function plannedImage(slot: ConnectorSlot): ImageInProduction {
  return { ...slot, prompt_bundle: undefined };
}

/** An image of a plan, or a part of one. */
export function findPicture({ slots }: Pick<ConnectorPlan, 'slots'>, id: unknown): ConnectorSlot | undefined {
  return withParts(slots).find(slot => slot.id === id);
}

/** Whether a picture is only a part of an image. */
export function isPart({ scene_card, detail_background }: ConnectorSlot): boolean {
  return scene_card !== undefined || detail_background !== undefined;
}

/** Whether a picture is to be drawn when what it needs from a model is there. */
export function waitsForParts(slot: ConnectorSlot): boolean {
  return !partsOf(slot).every(hasPassed);
}

const WRONG_PRODUCT = '商品主体与产品锚点不一致';
const WRONG_SETTING = '画面不像所要的环境';

const UNDRAWN: Partial<ConnectorSlot> = {
  state: 'queued',
  asset: undefined,
  review: undefined,
  fits_set: undefined,
  error: undefined,
};

/**
 * Changes pictures, those that are parts as well. An image is drawn anew when one of its parts has to be painted anew. All others
 * stay the same objects, so that only what has changed is written to disk.
 */
export function changePictures(
  slots: readonly ConnectorSlot[],
  change: (slot: ConnectorSlot) => Partial<ConnectorSlot> | undefined,
): ConnectorSlot[] {
  return slots.map(slot => {
    const { scene_cards, detail_visual } = slot;
    const whole = {
      ...slot,
      ...(scene_cards && { scene_cards: changePictures(scene_cards, change) }),
      ...(detail_visual && { detail_visual: changePictures([detail_visual], change)[0] }),
    };
    const changes = change(whole);
    const parts = partsOf(slot);
    if (!changes && partsOf(whole).every((part, place) => part === parts[place])) return slot;
    const changed = { ...whole, ...changes };
    return changed.asset && waitsForParts(changed) ? { ...changed, ...UNDRAWN } : changed;
  });
}

/** Whether a request was sent whose result nobody knows. */
export function isUnanswered({ state }: Pick<ConnectorSlot, 'state'>): boolean {
  return state === 'submitting' || state === 'submitted';
}

/** Whether a person has said how the last call has ended. Its answer may still be found. */
export function isSettled({ asset, attempt, settled }: ConnectorSlot): boolean {
  return !asset && settled !== undefined && settled.call_id === attempt?.id;
}

/** Whether the image itself has passed. The seller may have found another fault since. */
export function hasPassed({ asset, review }: ConnectorSlot): boolean {
  return Boolean(asset && review?.passed && review.anchor_verified && review.asset_sha256 === asset.sha256);
}

/** Whether a model still has to look at the image. It doesn't look again at what the seller has sent back. */
export function isUnchecked(slot: ConnectorSlot): slot is MadeSlot {
  const { asset, review } = slot;
  return asset !== undefined && review?.asset_sha256 !== asset.sha256;
}

/** Whether a run makes another image in the place of one that has failed. */
export function canBeMadeAgain(slot: ConnectorSlot): boolean {
  return isPaidFor(slot.production) && retriesLeft(slot) > 0 && !slot.review?.repeats_faults;
}

/** Whether a part has failed and isn't painted again, unless a person gives up the last picture. */
export function isStuckPart(slot: ConnectorSlot): boolean {
  const isChecked = slot.asset !== undefined && slot.quality_review_attempt !== undefined;
  return isPart(slot) && isChecked && !hasPassed(slot) && !canBeMadeAgain(slot);
}

/** What was wrong with a picture, for the next try. A model doesn't always say it. */
export function faultsOf(slot: ConnectorSlot): string[] {
  const { issues = [] } = slot.review?.checks ?? {};
  return issues.length > 0 ? [...issues] : [isPart(slot) ? WRONG_SETTING : WRONG_PRODUCT];
}

/** Whether the image was paid with this plan. One that was taken over wasn't. */
export function isPaidHere({ attempt, reused_from }: ConnectorSlot): boolean {
  return attempt !== undefined && attempt.id !== reused_from?.attempt_id;
}

export function isPassthrough({ production }: Pick<ConnectorSlot, 'production'>): boolean {
  return production.method === 'source_passthrough';
}
