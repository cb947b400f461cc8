import type { ListedImagePlan } from '../images/saved-plans.ts';
import {
  type Draft,
  type DraftAsset,
  type DraftCheck,
  type DraftForm,
  targetStores,
} from '../listings/drafts.ts';
import type { Packed } from '../packed.ts';
import { type RunReply, type TaskExecutionStatus, taskKey } from '../tasks.ts';
import type { WithFields } from '../with-fields.ts';
import type { FaultyFile } from './photo-fault.ts';
import type { AlwaysStored, PreparationRecord } from './preparation.ts';

/**
 * A request from another program or a manifest, with its draft and its publication. A step that may reach a store is
 * recorded here before it is sent. The program never repeats such a step by itself.
 */
export interface ListingJob {
  /** The digest of `external_request_id`. */
  id: string;
  /** The caller's own key: asked twice, it is still one job. */
  external_request_id: string;
  state: JobState;
  /** What the job is doing, in words. */
  stage?: string;
  error?: string | null;
  /** The id and the code of its draft. */
  builder_id?: string;
  code?: string;
  materials_directory?: string;
  /** The materials as they were imported. */
  source_digest?: string;
  /** True when a manifest was imported, false when its import got no answer. */
  prepared?: boolean;
  check?: DraftCheck;
  /** The draft as it was checked. */
  checked_digest?: string;
  /** Set before the draft is committed for a publication, and never cleared. */
  commit_started?: boolean;
  /** The same for a draft that its product plan lets the stores publish. */
  authorize_started?: boolean;
  /** Of the product record that the commit made. */
  record_id?: string;
  task_keys?: string[];
  bind_pending?: boolean;
  bind_ready?: boolean;
  /** Set before the tasks are run, and never cleared. */
  run_started?: boolean;
  result?: RunReply;
  validation_source?: boolean;
  validation_pending?: boolean;
  draft_code?: string;
  final_identity?: { code: string; builder_id: string; materials_directory: string };
  /** Only a product that is being prepared has it. */
  preparation?: PreparationRecord;
  /**
   * The large parts of the preparation, which aren't in it while it is stored. They are in a file that is named by their
   * digest. Only jobs that were stored earlier have them here.
   */
  packed_parts?: { digest: string; content?: Packed<object> };
}

export type JobState =
  | 'creating'
  | 'editing'
  | 'importing'
  | 'checked'
  | 'executing'
  | 'finished'
  | 'bind_pending'
  | 'bind_ready'
  | 'failed'
  | 'needs_reconcile';

/** The states in which a job's materials and its draft may still change. */
export const EDITABLE_JOB_STATES: readonly JobState[] = ['editing', 'checked'];

/** Whether a product record may exist for the job. Such a job must never create a second one or publish again. */
export function mayHaveRecord({ record_id, bind_pending, commit_started }: ListingJob): boolean {
  return Boolean(record_id || bind_pending || commit_started);
}

/**
 * What a job notes of its draft's product record. With this record, the product gets its final code. Its tasks are found by
 * this code.
 */
export function recordOf(job: ListingJob, committed: Draft): Partial<ListingJob> & { record_id?: string } {
  const record_id = committed.steps?.product?.id;
  if (!record_id) return {};
  const { code, draft_code = code, builder_id = '', materials_directory = '' } = job;
  return {
    record_id,
    task_keys: targetStores(committed.form).map(store => taskKey(record_id, store)),
    draft_code,
    code: committed.code,
    final_identity: { code: committed.code, builder_id, materials_directory },
  };
}

type ProductRecord = PreparationRecord<ListedImagePlan>;

/** A job as it is read: with its draft, and how its tasks go. */
export interface JobView extends Omit<ListingJob, 'preparation' | 'packed_parts'> {
  preparation?: ProductRecord;
  form?: DraftForm | null;
  revision?: Draft['revision'];
  assets?: DraftAsset[];
  runtime?: TaskExecutionStatus[];
  /** Somebody works on the job now. Others who want to change it have to wait. */
  in_work?: true;
  /** Rows of the list that could not be read. */
  missing_builder_record?: boolean;
  record_read_error?: boolean;
}

/** The job of a product that is being prepared, as every change of the product answers it. */
export interface ProductView extends JobView {
  preparation: WithFields<ProductRecord, AlwaysShown>;
  form: DraftForm;
  revision: Draft['revision'];
  assets: DraftAsset[];
}

/** The product after its plan was adopted. */
export interface AdoptedProduct extends ProductView {
  /** Only when the plan's images were to be started, too. */
  image_auto_start?: ImageStart;
}

/** The product after the seller has chosen files for it. */
export interface ProductWithFiles extends ProductView {
  /** Those that can't be used. */
  not_added: FaultyFile[];
}

type AlwaysShown =
  | AlwaysStored
  | 'confirmed'
  | 'image_plans'
  | 'copy_info'
  | 'product_plan_completion'
  | 'image_layers'
  | 'issues';

/** How far the images of a plan came right after its adoption, or why they were not started. */
export type ImageStart =
  { plan_id: string; profile_id: string; state: string } | { state: 'blocked'; error: string };

/** The execution is still running when this answer comes. */
export type ExecutionAnswer = Pick<ListingJob, 'id' | 'state' | 'stage'>;

/** What the check of a job's listing has come to, as the job stores it. */
export interface ListingCheck extends Pick<ListingJob, 'state' | 'checked_digest' | 'error'> {
  /** Of the draft. */
  revision: number;
  check: DraftCheck;
}

export type CheckAnswer = DraftCheck & { id: string; revision: number };
