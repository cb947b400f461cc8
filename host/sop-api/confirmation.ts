import type { DraftAsset, DraftForm } from '../../contract/drafts.ts';

/** Asks the seller; true only when the seller agrees. */
export type Confirm = (request: Confirmation) => Promise<boolean>;

export type Confirmation = ListingConfirmation | PendingActionConfirmation | RepeatConfirmation;

/** A manifest was imported before, and what became of its draft is not known for certain. */
export interface RepeatConfirmation {
  mode: 'import_again';
  /** Of the earlier draft. */
  code: string;
}

/** A listing is to be published, or only its record is to be made so that an identity can be bound to it. */
export interface ListingConfirmation {
  mode: 'execute' | 'prepare_bind';
  title: string;
  store_ids: string[];
  store_name: string;
  form: DraftForm;
  assets: DraftAsset[];
  warnings: string[];
  revision: number;
}

/** Says that a publication begins by itself at its time. */
export const SCHEDULED = '定时';

/** A publication that waits for its time, or for a word to begin, is to be changed or started. */
export interface PendingActionConfirmation {
  mode: 'pending-action';
  action: string;
  task_id: string;
  snapshot_digest: string;
  participating_link_ids: string[];
  store_names: string[];
  /** "立即", or `SCHEDULED`. */
  mode_value: string;
  scheduled_at: string | null;
  revision: number;
  execution_id?: string;
}
