import type { Rect } from './store-styles.ts';

/** What a person decides about images while they are made, and before they go into the listing. */

/** How a person settles a call that the program can't go on with. */
export type Settlement =
  /** The service's own records show that the request never ran. */
  | 'not_executed'
  /** It was paid, and no usable image will come of it. */
  | 'discard_result'
  /** A check may be asked for once more. */
  | 'review_again';

/** A call that a person has to settle. */
export interface Unsettled {
  /** A choice holds for exactly this call. */
  call_id: string;
  /** Those that are possible now. */
  settlements: Settlement[];
  at: string;
  /** The service's own number for the call. Empty for a check. */
  provider_request_id: string;
}

/** How the last call was settled that needed it. */
export interface Settled {
  call_id: string;
  settlement: Settlement;
  at: string;
}

/** An image that the seller wants made again. */
export interface RejectedSlot {
  id: string;
  /** Of the image that the seller has seen. */
  asset_sha256: string;
  reason: string;
}

/** The seller agrees to one more try for an image that has none left. */
export interface ExtraRetry {
  /** The same decision is only carried out once. */
  decision_id: string;
  slot_id: string;
  /** Of the image that the seller has seen. */
  asset_sha256: string;
  extra_attempts: 1;
  cost_confirmed: true;
  /** Why it may help. */
  evidence: string;
}

/** Such a decision, and what has become of it. */
export interface ExtraRetryAuthorization
  extends Pick<ExtraRetry, 'decision_id' | 'slot_id' | 'asset_sha256' | 'evidence'> {
  retry_count_before: number;
  status: 'reserved' | 'submitted' | 'completed' | 'failed';
  reserved_at: string;
  /** The one request that it was used for. */
  generation_attempt_id?: string;
  result_asset_sha256?: string;
}

/** A detail image that was made elsewhere takes the place of one of a plan. Local programs can send it. */
export interface ImageReplacement {
  decision_id: string;
  slot_id: string;
  expected_old_sha256: string;
  new_sha256: string;
  /** A PNG below the project root. */
  source_path: string;
  /** The texts on the image, and what it shows. */
  copy: string;
  scene: string;
  /** Why it is right, and how it says that it was made with AI. */
  evidence: string;
  ai_label_evidence: string;
}

export interface LocalReplacement extends Omit<ImageReplacement, 'expected_old_sha256'> {
  old_sha256: string;
  status: 'reviewing' | 'completed' | 'manual_review' | 'error';
  at: string;
  completed_at?: string;
  error?: string;
}

/** What the seller says of finished images when they accept them. The listing keeps it. */
export interface AcceptanceTexts {
  /** What was looked at. */
  evidence: string;
  /** How the images say that they were made with AI. */
  ai_label_evidence: string;
}

/** Where a mark is drawn on an image, in its pixels. */
export interface LabelRect extends Rect {
  font_size?: number;
  padding?: number;
}

/** A mark that says that an image was made with AI. */
export interface AuxiliaryLabel {
  text: string;
  source: string;
  /** Of the image without it. */
  base_sha256: string;
  provider_original_sha256: string;
  provider_task_id: string;
  rect: Required<LabelRect>;
  colors: { text: string; background: string; background_opacity: 1 };
  at: string;
}
