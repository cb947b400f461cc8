import type {
  OneclickCode,
  OneclickLabel,
  OneclickSettlement,
  OneclickSlot,
  OneclickStatus,
  OneclickVersion,
} from '../../contract/images/oneclick-set.ts';
import type { TextMessage } from '../providers/multi-link-image-provider/order-types.ts';
import type { OneclickInput } from './product-input.ts';

/** All that is kept of a set of main images. It is one file. All paths in it are below the project root, so that the folder can be moved. */
export interface SetRecord {
  set_id: string;
  job_id: string;
  /** What the set is made from, and its digest. */
  input: OneclickInput;
  input_digest: string;
  /** The image channel that pays for new requests. */
  channel_id?: string;
  budget_cny: number;
  budget_history?: { from: number; to: number; at: string; source: 'seller' }[];
  sample_requested: boolean;
  status: Exclude<OneclickStatus, 'not_started'>;
  stage_text: string;
  /** Why the last work has stopped. */
  error?: string;
  error_code?: OneclickCode;
  /** Empty until they are planned, then ten. */
  slots: SlotRecord[];
  /** Each request to a model, in the order in which they were begun. */
  attempts: Attempt[];
  plan?: PlanRecord;
  copy_confirmed: boolean;
  /** Nothing new is asked for. */
  paused: boolean;
  cancelled: boolean;
  sample_done?: boolean;
  sample_confirmed?: boolean;
  /** A change of one image that isn't settled yet. */
  pending_local_edit?: PendingEdit;
  begun_at: string;
  created_at: string;
  updated_at: string;
}

/** An image as a model has planned it. */
export interface PlannedSlot {
  id: string;
  order: number;
  /** What the image is for, such as "材质细节". */
  role: string;
  layout: string;
  /** What the image shows. */
  scene: string;
  title: string;
  subtitle: string;
  labels: PlannedLabel[];
  fact_ids: string[];
  sku_ids: string[];
  /** The product is shown in use: on what, how, and which facts say that it can be used like that. */
  usage_scene: boolean;
  usage_object: string;
  usage_status: string;
  usage_fact_ids: string[];
  /** Only of an image that shows the product alone. */
  product_only: boolean;
  angle: string;
  background: string;
  quantity: number;
  /** What is known about the sizes that the image compares. */
  size_evidence_ids: string[];
  size_relation: string;
  size_proportions: SizeProportions | null;
  relations: unknown[];
}

/** What stands on an image. */
export type ImageCopy = Pick<PlannedSlot, 'id' | 'title' | 'subtitle' | 'labels'>;

export interface PlannedLabel extends OneclickLabel {
  action_verb?: string;
}

export interface SizeProportions {
  axis: 'length' | 'volume_same_shape' | 'depth_by_capacity';
  unit: 'ml' | 'mm';
  values: number[];
  sku_ids: string[];
  /** Each value divided by the first one. */
  ratios: number[];
  basis_ids: string[];
}

export interface SlotRecord extends PlannedSlot {
  state: OneclickSlot['state'];
  blocking_reason?: string;
  /** What was still wrong when the image was finished. */
  review_warning?: string;
  selected: boolean;
  /** Counts how often the image was begun anew or changed. */
  generation: number;
  /** The current image. Empty when there is none. */
  image_path: string;
  sha256: string;
  active_version_id: string | null;
  versions: SlotVersion[];
  /** What the last checks have found wrong. */
  last_qa_issues?: string[];
}

type SlotVersion = Required<Pick<OneclickVersion, 'version_id' | 'image_path' | 'sha256'>> &
  Pick<OneclickVersion, 'cost_cny'> & {
    /** The key of the change that made it. */
    request_id?: string;
  };

/** What holds for all images of a set, and which of them break a rule. */
export interface PlanRecord {
  /** The ids of the rules that hold for the product. */
  rules: string[];
  plan_issues: PlanIssue[];
}

export interface PlanIssue {
  slot_id: string;
  reason: string;
  /** What is wrong in a text of the image, and the internal word in it. */
  text?: string;
  word?: string;
}

export interface TextPayload {
  messages: TextMessage[];
  max_tokens: number;
}

export interface ImagePayload {
  model: 'flash' | 'pro';
  prompt: string;
  references: FileRef[];
}

export interface FileRef {
  path: string;
  sha256: string;
}

/** A request to a model. Its id is also that of the request at the sender and in the ledger. */
export type Attempt = {
  id: string;
  /** What it is for. When several have the same key, the last one counts. */
  key: string;
  /** The same for the seller, such as "第3张图片". */
  label: string;
  /**
   * "submitting" may have been sent, or is answered and not used yet. "rejected" has cost nothing. "unknown" may have cost
   * something for nothing: only the seller ends it.
   */
  state: 'planned' | 'submitting' | 'completed' | 'rejected' | 'unknown';
  at: string;
  /** The image channel whose key was sent. */
  channel_id?: string;
  /** The attempts before and after it, for whoever looks into what was paid. */
  retry_of?: string;
  superseded_by?: string;
  /** The seller wants a request that was refused sent once more. */
  retry_authorized?: boolean;
  result?: Answer;
  error?: { code: string; message: string; http_status?: number; provider_message?: string };
  /** What the seller says of it when its result is unknown, and when they have said it. */
  settlement?: OneclickSettlement;
  settled?: { at: string; settlement: OneclickSettlement };
  /** The seller agrees to another request when the answer that is on disk gives nothing again. */
  replaceable?: boolean;
} & ({ kind: 'text'; payload: TextPayload } | { kind: 'image'; payload: ImagePayload });

/** What a model has answered. */
export interface Answer {
  /** Missing when the service doesn't say what it charges for. */
  cost_cny?: number;
  usage: unknown;
  /** The service's own id. */
  request_id: string;
  text?: string;
  image?: FileRef & { width: number; height: number };
}

/** What the seller wants changed in an image. */
export interface EditWish {
  instruction: string;
  /** In parts of the image, from 0 to 1. */
  region?: { x: number; y: number; width: number; height: number };
}

export interface PendingEdit extends EditWish {
  /** The key of its request. */
  request_id: string;
  slot_id: string;
  at: string;
}
