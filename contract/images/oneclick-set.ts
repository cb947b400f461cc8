import type { ImageProfile } from './channels.ts';

/** A set of ten main images that are made with one click, as the seller sees it. */
export interface OneclickSet extends OneclickBudget {
  /** Missing as long as there is no set. */
  set_id?: string;
  status: OneclickStatus;
  /** What happens now, in words. */
  stage_text: string;
  /** Why the last work has stopped. */
  error?: string;
  error_code?: OneclickCode;
  slots: OneclickSlot[];
  /** What the seller has to settle before anything is made. */
  missing: MissingInput[];
  /** What the set has cost. */
  spent_cny: number;
  /** Reserved for calls whose costs aren't known. `unclear_cny` is the part that nobody will ever know. */
  reserved_cny: number;
  unclear_cny: number;
  paused?: boolean;
  cancelled?: boolean;
  copy_confirmed?: boolean;
  /** The seller wants to judge one image before the others are made. */
  sample_requested?: boolean;
  sample_done?: boolean;
  sample_confirmed?: boolean;
  /** Something is being made or asked for at this moment. */
  working?: boolean;
  /** When the planning, the run or the edit has begun that is under way, or was the last one. */
  begun_at?: string;
  can_retry?: boolean;
  can_accept?: boolean;
  /** Calls that may have been paid and whose result nobody knows. Null as long as something is under way. */
  recovery_check?: UnclearCalls | null;
  /** Of what the set was made from. */
  input_digest?: string;
  /** The product has changed since. */
  input_changed?: boolean;
}

/** "not_started" as long as there is no set. */
export type OneclickStatus = 'not_started' | '准备中' | '等你确认' | '生成中' | 'paused' | '已完成';

/** The listing has the images. From then on, the set stays as it is. */
export function isAccepted({ status }: Pick<OneclickSet, 'status'>): boolean {
  return status === '已完成';
}

/** Those that a page shows in a way of their own. */
export type OneclickCode = 'BUDGET_LIMIT' | 'UNKNOWN_OUTCOME' | (string & {});

/** What images are expected to cost, and what may be spent, in yuan. */
export interface OneclickBudget {
  /** Of a whole set. */
  estimate_cny: number;
  estimate_minutes: number;
  /** To make one image again, and to change a part of one. */
  redo_cny: number;
  edit_cny: number;
  /** The most that the set may cost, or the next one. */
  budget_cny: number;
  /** The most that any set may cost. */
  set_cap_cny: number;
  /** Spent and reserved, of all sets together. */
  total_cny: number;
  total_cap_cny: number;
  /** The image channel whose key pays. Missing when no channel has one. */
  channel?: Pick<ImageProfile, 'id' | 'name' | 'price_note'>;
}

/** One of the ten images. */
export interface OneclickSlot extends OneclickImage {
  id: string;
  /** From 1. */
  order: number;
  title: string;
  subtitle: string;
  /** Short texts beside the steps that the image shows. */
  labels: OneclickLabel[];
  /** "checking" has an image that isn't checked yet. One that is "blocked" isn't made, for its `blocking_reason`. */
  state: 'planned' | 'checking' | 'completed' | 'sample_completed' | 'blocked';
  blocking_reason?: string;
  /** What was still wrong with the finished image. */
  review_warning?: string;
  /** The seller wants it in the listing. False as long as there is no image. */
  selected: boolean;
  /** It is being made or checked at this moment. */
  working?: boolean;
  /** Nobody knows how its last check has ended. */
  check_unclear?: boolean;
  active_version_id?: string | null;
  versions?: OneclickVersion[];
}

/** An image file. All fields are empty or missing until it is made. */
export interface OneclickImage {
  image_path?: string;
  sha256?: string;
  /** A small version as a data URL. */
  preview?: string;
}

export interface OneclickVersion extends OneclickImage {
  version_id: string;
  /** Missing when the service hasn't said it. */
  cost_cny?: number;
}

/** They are settled together, with one question. */
export interface UnclearCalls {
  /** The last one. */
  attempt_id: string;
  calls: {
    attempt_id: string;
    label: string;
    settlement: OneclickSettlement;
    reserve_cny: number;
  }[];
  reserve_cny: number;
  /** The button that leads to the question, and the question itself. */
  prompt: { action: string; title: string; content: string; okText: string; cancelText: string };
}

/**
 * What the seller says of a call whose result nobody knows: it gave no answer, its answer gives no image or text, or the check
 * is made again.
 */
export type OneclickSettlement = 'not_executed' | 'discard_result' | 'review_again';

/** Stands at the end of the message that all sets together have reached their limit. It is for whoever looks after the program. */
export const RAISE_LIMIT =
  '可在 sop-image-oneclick.config.json 中调高 live_budget_cny 和 task_budget_cny，重启后生效';

export interface MissingInput {
  label: string;
  /** The page where the seller settles it. On that of the images, the set itself asks, after the photos were recognised. */
  target: 'plan-basic' | 'plan-copy' | 'plan-images';
}

export interface OneclickLabel {
  text: string;
  action: string;
}

/** The texts on one image, as the seller confirms them. */
export interface OneclickCopy {
  id: string;
  title: string;
  subtitle: string;
  labels?: OneclickLabel[];
}
