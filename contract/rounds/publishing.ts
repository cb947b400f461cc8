import type { TaskPhase } from '../task-phases.ts';

/** How far a round is, or one of its links, or a link in a store. */
export type RoundPhase =
  | TaskPhase
  /** Its planned start didn't begin, and `blocker` says why. */
  | 'pending'
  /** All of its links are switched off. */
  | 'inactive'
  | 'generating';

/** A round in the day's table. */
export interface MultiLinkTaskRow {
  plan_id: string;
  /** The record of its product. */
  record_id: string;
  product_code: string;
  title: string;
  created_at: string;
  /** It began with the content of an earlier round, and can look like it. */
  copied: boolean;
  state: RoundPhase;
  /** Whether something in it can be started now. */
  startable: boolean;
  /** What its content lacks, for the seller. Empty when nothing does. */
  content_blocker: string;
  /** Why its last planned start didn't begin, or won't as things are now. */
  blocker: string;
  /** When its planned start begins, as an ISO time. Empty when nothing is planned. */
  scheduled_at: string;
  /** Whether its latest start can be paused or continued. */
  controllable: boolean;
  /** Whether it can be cancelled. */
  cancellable: boolean;
  /** Null before the first one. */
  latest_task: MultiLinkTask | null;
  /** What its latest start has come to, once that has ended. */
  last_run: { at: string; result: string } | null;
  /** Those that it was made for. */
  stores: RoundStore[];
  links: MultiLinkLink[];
}

export interface RoundStore {
  store_record_id: string;
  code: string;
  store_name: string;
}

/** Links that were started together, now or for later. */
export interface MultiLinkTask {
  task_id: string;
  start_request_id: string;
  started_at: string;
  /** How many links in stores it has begun with, and how many of them have ended. */
  total: number;
  handled: number;
}

export interface MultiLinkLink {
  link_id: string;
  display_index: number;
  /** Empty until there is one. */
  title: string;
  /** False when the seller has switched it off. */
  active: boolean;
  /** Whether its content is complete. */
  startable: boolean;
  content_blocker: string;
  /** The latest in each store in which it was started, or is to be started at a set time. */
  executions: MultiLinkExecution[];
}

/** A link on its way into a store. */
export interface MultiLinkExecution {
  task_id: string;
  execution_id: string;
  store_record_id: string;
  state: RoundPhase;
  /** The store's own number; empty until it is known. */
  goods_id: string;
  /** Why it has failed, or what is unclear. */
  error: string;
}

/** Links that were on their way when the program ended, and what has become of them. */
export interface CleanupSummary {
  count: number;
  entries: { label: string; old_state: RoundPhase; new_state: RoundPhase; reason: string }[];
}

export type StartMode = '立即' | '定时';

/** Where links are published, and when. */
interface StartPlan {
  store_record_ids: string[];
  mode: StartMode;
  /** An ISO time, for a planned start. */
  scheduled_at: string | null;
}

export interface MultiLinkStart extends StartPlan {
  selections: { plan_id: string; link_ids: string[] }[];
  /** The same id never starts anything twice. */
  start_request_id: string;
  restart_confirmed: boolean;
  duplicate_confirmed: boolean;
}

/** It comes as soon as the start stands, not when it has ended. */
export interface MultiLinkStartReply {
  start_confirmed: boolean;
  /** The question, or why nothing was started. */
  message: string;
  /** The seller has to agree first. Then the same start is sent again with what they have agreed to. */
  confirmation_required: boolean;
  confirmation_kinds: { restart: boolean; duplicate: boolean };
  /** The rounds whose titles no store takes as they are. */
  title_adjustments: { plan_id: string }[];
}

/** What the seller has found in the store, where nobody else knows. */
export interface MultiLinkSettlement {
  task_id: string;
  execution_id: string;
  outcome: '成功' | '失败';
  /** The store's own number of the product; empty when the store doesn't have it. */
  goods_id: string;
  note: string;
}

/** A start as local programs see it. They can also leave it for later, without a time. */
export interface PendingTask extends Omit<PendingTaskContent, 'store_record_ids'> {
  task_id: string;
  plan_id: string;
  /** Of everything that it publishes. */
  snapshot_digest: string;
  stores: RoundStore[];
  /** Counts its changes. */
  revision: number;
  state: RoundPhase;
  /** Why its planned start didn't begin. */
  blocker: string;
  /** Once it has begun. The seller may have started some of its links again since. */
  executions: (MultiLinkExecution & { link_id: string })[];
}

export interface PendingTaskContent extends StartPlan {
  participating_link_ids: string[];
}

/** What a request of a local program comes to, for the question to the seller. */
export interface PendingReview {
  /** Whether it publishes something, now or later, or takes away a time that the seller relies on. */
  needs_consent: boolean;
  /** Of the task as it is now. */
  revision: number;
  /** Of everything that would be published. */
  snapshot_digest: string;
  /** The title of the product. */
  product: string;
  /**
   * Only what the stores don't have yet. Each store's name has its prices, and all links that go to the same stores stand
   * together.
   */
  parts: { store_names: string[]; links: { display_index: number; title: string }[] }[];
  /** An ISO time. Null for a start at once, and when a change takes the time away. */
  scheduled_at: string | null;
}
