import type { SkuCopyCandidates } from '../skus/texts.ts';
import type { SkuRulesPreview, SourceCapture } from './frozen-source.ts';
import type { RoundImageProgress, RoundImageResult } from './images.ts';
import type {
  CleanupSummary,
  MultiLinkSettlement,
  MultiLinkStart,
  MultiLinkStartReply,
  MultiLinkTaskRow,
  PendingReview,
  PendingTask,
  PendingTaskContent,
} from './publishing.ts';
import type {
  LinkState,
  ReplacedLinkState,
  SharedSkuResult,
  SharedSkuWork,
  ShownRevisions,
  SkuRequestResult,
} from './sku-texts.ts';
import type { RoundSource } from './source.ts';
import type { MultiLinkPlanState, MultiLinkRound, RoundComponent } from './state.ts';

/** What can be done with rounds. Each action is a `tasks.multi_link` command with its name as `action`. */
export interface RoundActions {
  v2_round_list: Action<OfProduct, { rounds: MultiLinkRound[] }>;
  v2_source: Action<ForStores, RoundSource>;
  v2_source_reextract: Action<ForStores & { source_digest: string; force_reextract: true }, RoundSource>;
  v2_source_confirm: Action<
    ForStores & { source_digest: string; selling_points: string[] },
    { blockers: string[] }
  >;
  /** The same key never makes a second round. */
  v2_create: Action<ForStores & { link_count: number; request_key: string; job_id?: string }, NewRound>;
  v2_clone_editable: Action<{ source_plan_id: string; request_key: string }, NewRound>;
  v2_state: Action<OfRound, Changed>;
  /** Begins what still waits, or one component of a link once more. */
  v2_generate: Action<
    OfRound &
      ({ components?: RoundComponent[] } | { link_id: string; component: RoundComponent; retry: true }),
    Changed
  >;
  v2_title: Action<OfLink & TitleWork, Changed>;
  v2_image: Action<(OfLink & ImageWork) | (OfRound & ImageFlow), Changed>;
  /** The host asks for the file. Null when the seller has chosen none. */
  v2_image_manual_replace: Action<OfSlot, Changed | null>;
  v2_manual_changes: Action<OfLink & ManualWork, Changed>;
  v2_sku_shared: Action<OfLink & SharedSkuWork, LinkState | ReplacedLinkState | SkuCopyCandidates>;
  /** Of a main image, or of another one that a published link has. */
  v2_thumbnail: Action<
    (OfSlot & { version_id: string }) | (OfLink & { source_path: string }),
    { data_url: string }
  >;
  v2_link_disable: Action<OfLink, Changed>;
  v2_link_restore: Action<OfLink, Changed>;
  /** The rounds whose products are to be published on this day, and those that were planned for it. */
  v2_task_list: Action<
    { publish_date: string },
    { rows: MultiLinkTaskRow[]; cleanup_summary?: CleanupSummary }
  >;
  /** The seller has read the summary. */
  v2_cleanup_ack: Action<object, null>;
  v2_task_start: Action<MultiLinkStart, MultiLinkStartReply>;
  /** Only what has failed. */
  v2_task_retry: Action<OfExecution, null>;
  v2_task_pause: Action<OfTask, null>;
  v2_task_resume: Action<OfTask, null>;
  v2_task_cancel: Action<OfTask, null>;
  /** Only where nobody knows whether the store has it. */
  v2_task_reconcile: Action<MultiLinkSettlement, null>;
}

/** These come only from the host itself, or through its local API. */
export interface HostRoundActions {
  /** A person has looked at all images: what they resemble is no question any more. */
  v2_review: Action<OfRound, Changed>;
  v2_confirm_images: Action<OfRound, Changed>;
  v2_next_gate: Action<OfRound, Changed>;
  /** Gives a round the present facts of the product that it was made from. */
  v2_bind: Action<OfRound & { job_id?: string } & Partial<Trusted>, Changed>;
  /** A preview comes from the host, and is only kept. */
  v2_sku: Action<
    OfLink & { operation: 'generate' | 'get' | 'query' | 'preview' } & Partial<Trusted>,
    Changed & { preview?: SkuRulesPreview }
  >;
  /** A round of another product, with the images of this one. */
  v2_clone_frozen: Action<
    { source_plan_id: string; target_parent_record_id: string; target_job_id: string } & Trusted,
    NewRound
  >;
  /** What local programs do with starts. The host has asked the seller before. */
  v2_pending_create: Action<OfRound & PendingTaskContent, PendingTask>;
  v2_pending_list: Action<object, PendingTask[]>;
  v2_pending_state: Action<OfTask, PendingTask>;
  v2_pending_clone: Action<OfTask, PendingTask>;
  v2_pending_update: Action<OfTask & { revision: number } & Partial<PendingTaskContent>, PendingTask>;
  v2_pending_start: Action<OfTask & { revision: number }, PendingTask>;
  v2_pending_retry: Action<OfTask & { revision: number; execution_id?: string }, PendingTask>;
  /** Fails as the request itself would, and changes nothing. So the seller is only asked what can be done. */
  v2_pending_review: Action<
    OfTask & { request: ConfirmedAction; execution_id?: string } & Partial<PendingTaskContent>,
    PendingReview
  >;
  /** Whether a round has only its content, and no product that is still being prepared. */
  v2_binding_identity: Action<OfRound, { content_only: boolean; source_job_id: string }>;
  v2_provider_progress: Action<Requested & { progress: RoundImageProgress }, null>;
  v2_image_result: Action<Requested & { result: RoundImageResult }, null>;
  v2_provider_result: Action<Requested & { result: SkuRequestResult }, null>;
}

/** The seller may have to agree to these. */
export type ConfirmedAction = 'v2_pending_start' | 'v2_pending_retry' | 'v2_pending_update';

export type RoundAction = keyof RoundActions;
export type AnyAction = RoundActions & HostRoundActions;

export type RoundContent<A extends keyof AnyAction> = AnyAction[A]['content'];
export type RoundAnswer<A extends keyof AnyAction> = AnyAction[A]['answer'];

/** What the sidecar gets in place of the content that a page has sent. */
interface SentOn {
  v2_image_manual_replace: OfSlot & { asset: { path: string; sha256: string; mime: string } };
  v2_sku_shared: OfLink & (SharedSkuWork | SharedSkuCommit);
}

export interface SharedSkuCommit extends ShownRevisions {
  operation: 'shared_commit';
  _trusted_shared_result: SharedSkuResult;
  /** From the host itself, which answers this request with it. */
  _sku_bridge_token?: string;
  _sku_bridge_request_id?: string;
}

/** A function of the sidecar for each action. */
export type RoundAnswers<Surroundings> = {
  [A in keyof AnyAction]: (
    content: A extends keyof SentOn ? SentOn[A] : RoundContent<A>,
    surroundings: Surroundings,
  ) => RoundAnswer<A> | Promise<RoundAnswer<A>>;
};

interface Action<Content extends object, Answer> {
  content: Content;
  answer: Answer;
}

export interface OfProduct {
  /** The record of the product. */
  parent_record_id: string;
}
export interface ForStores extends OfProduct {
  /** One to five. */
  store_record_ids: string[];
}
export interface OfRound {
  plan_id: string;
}
export interface OfLink extends OfRound {
  link_id: string;
}
export interface OfSlot extends OfLink {
  slot_id: string;
}
export interface OfTask {
  task_id: string;
}
interface OfExecution extends OfTask {
  execution_id: string;
}
interface Changed {
  state: MultiLinkPlanState;
}
/** From the host alone: it removes these keys from everything that others send. */
export interface Trusted {
  _trusted_electron_capture: SourceCapture;
  _trusted_electron_sku_preview?: SkuRulesPreview;
}
export interface NewRound extends Changed, OfRound {}

/** Names the line of the sidecar that is answered. */
interface Requested {
  token: string;
  request_id: string;
}

export type TitleWork =
  | { operation: 'regenerate' }
  | { operation: 'switch'; version_id: string }
  | { operation: 'query_origin'; request_id: string };

/** For one link, or for all of them. `generate` makes the images that are still missing. */
export type ImageFlow = { operation: 'generate' | 'pause' | 'resume' | 'stop'; link_id?: string };

export type ImageWork =
  /** Makes another image. `again`: the seller knows that an earlier one may be paid, too. */
  | { operation: 'redraw'; slot_id: string; again?: true }
  | { operation: 'query_origin' | 'query_redraw'; slot_id: string }
  | { operation: 'switch'; slot_id: string; version_id: string }
  | { operation: 'restore_ai' | 'set_first'; slot_id: string }
  | { operation: 'reorder'; slot_order: string[] };

export type ManualWork =
  | { component: 'title'; operation: 'stage'; title: string }
  | { component: 'title'; operation: 'save_and_adopt' | 'discard' }
  /** Of several new images, each is decided by itself. */
  | { component: 'images'; operation: 'save_and_adopt' | 'discard'; slot_id: string };
