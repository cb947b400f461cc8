import type { SourcingStatus } from './offers.ts';
import type { ImageMode, SourcingImage, SourcingPreview, TemplateRow } from './preview.ts';

/** How far an offer is on its way to a product plan. */
export const RECORD_STATES = [
  'queued',
  'preparing',
  'generating',
  'generated',
  'failed',
  'skipped',
  'needs_review',
] as const;
export type RecordState = (typeof RECORD_STATES)[number];

/** The steps of a run, in this order. `read`: there is no run, because the offer's page couldn't be read. */
export type RunPhase =
  | 'read'
  | 'lookup'
  | 'confirmation'
  | 'template_create'
  | 'template_check'
  | 'plan_create'
  | 'form_save'
  | 'sku_check'
  | 'model';

/** What the queue notes in a record. */
export interface QueueNotes {
  queue_status: RecordState;
  /** What is being done, in words. */
  generation_stage: string;
  /** The step of a run that goes on, or in which it has failed. Empty when the model has failed. */
  prepare_error_phase: RunPhase | '';
  /** Records are taken in this order. */
  queued_at: string;
  /** Only the run with this id may change the record. */
  queue_run_id: string;
  /** Why the last run has failed that had the model asked, and how many in a row for this reason. */
  queue_error_key: string;
  queue_error_count: number;
  /** The rows with which the plan was created. */
  queue_template_rows?: TemplateRow[];
  /** Of the plan's form as the queue has left it. A seller who has changed it is asked before anything is written there. */
  queue_signature?: string;
  /** Of the form that was to be written. A run that was cut off there has left one of the two. */
  queue_written?: string;
  /** The plan may have been paid. The seller is asked before it is generated again. */
  queue_doubtful?: boolean;
  /** The seller knows that there is a plan of this offer already, and wants another one. */
  queue_duplicate_checked?: boolean;
  /** The plan's job is found by it. */
  external_request_id: string;
}

/** A preview in a record. */
export type QueuedPreview = SourcingPreview & QueueNotes;

/** An offer whose page couldn't be read. It has no rows. */
export interface UnreadOffer extends Partial<QueueNotes> {
  record_id: string;
  title: string;
  source: { id: string; url: string };
  skus?: undefined;
}

/** An offer that was decided on, with its preview as the seller has last seen it. */
export interface SourcingRecord {
  /** The `record_id` of its preview. */
  id: string;
  offer_id: string;
  source_url: string;
  title: string;
  payload: QueuedPreview | UnreadOffer;
  /** Where its pictures are, as an absolute path. */
  image_dir: string;
  status: RecordState;
  /** The job of its plan; empty when there is none. */
  plan_id: string;
  /** For the seller. A generated plan may have a notice here. */
  failure_reason: string;
  created_at: string;
  updated_at: string;
}

export interface RecordToSave extends Omit<SourcingRecord, 'created_at' | 'updated_at'> {
  force_new: true;
  /** The record is only saved while it is still like this. */
  expected_queue?: { status: RecordState; run_id: string };
}

/** What lists show of a record. */
export interface ListedRecord extends Omit<SourcingRecord, 'payload' | 'image_dir' | 'updated_at'> {
  thumbnail: SourcingImage | null;
  /** Of its rows, such as "2.50" or "2.50–4.00"; empty when nobody knows. */
  cost: string;
  price: string;
  /** Only while it waits, from 1. */
  queue_position?: number;
  generation_stage: string;
  prepare_error_phase: QueueNotes['prepare_error_phase'];
}

export interface RecordQuery {
  /** From 1. */
  page?: number;
  page_size?: number;
  status?: RecordState;
  offer_id?: string;
}

export interface RecordPage {
  /** The newest first. */
  items: ListedRecord[];
  /** Of all pages. */
  total: number;
  page: number;
  page_size: number;
  /** How many there are in each state, whatever was asked for. */
  queue_summary: Partial<Record<RecordState, number>>;
}

/** Asks for a filled product template, with which the plan of an offer begins. */
export interface TemplateOrder {
  offer_id: string;
  source_url: string;
  title: string;
  name: string;
  brand: string;
  brand_adopted: boolean;
  facts: { field: string; value: string; adopted: boolean }[];
  skus: TemplateRow[];
  /** The pictures that come along. A row's picture is named only when it is among them. */
  images: { name: string; kind: SourcingImage['kind'] | ImageMode }[];
  category_path: string;
}

/** How the seller's decision to have a plan generated was taken. */
export interface GenerationAnswer {
  /** The record is in the queue, or on its way already. */
  queued?: true;
  /** The plan exists already. */
  reused?: true;
  /** The seller wants to look at the plan first. */
  needs_review?: true;
  /** Empty when there is no plan yet. */
  plan_id: string;
}

/** What the page is told without having asked. */
export type SourcingEvent =
  | ({ type: 'sourcing1688.status' } & Partial<SourcingStatus> & SourcingTrouble)
  | { type: 'sourcing1688.preview'; preview: SourcingPreview }
  | { type: 'sourcing1688.records_changed' }
  /** The seller wants to see this plan. */
  | { type: 'sourcing1688.plan_open'; plan_id: string };

/** Something has failed that no command of the page has asked for. */
interface SourcingTrouble {
  needs_review?: true;
  message?: string;
}
