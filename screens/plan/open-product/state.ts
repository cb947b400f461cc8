import type { AcceptanceTexts, RejectedSlot } from '../../../contract/images/decisions.ts';
import type { ListedImagePlan } from '../../../contract/images/saved-plans.ts';
import type { StoreStyleVisual } from '../../../contract/images/store-styles.ts';
import type { DraftAsset, DraftAttribute, DraftForm } from '../../../contract/listings/drafts.ts';
import { EDITABLE_JOB_STATES, type JobView } from '../../../contract/products/listing-jobs.ts';
import type { CopyValues } from '../../../contract/products/listing-texts.ts';
import type { ExecutionPolicy } from '../../../contract/products/plan.ts';
import type { PreparationRecord, ProductFact } from '../../../contract/products/preparation.ts';
import { followedState } from '../../kit/followed-state.ts';
import type { DraftEdits } from '../images/edit-planned-images.ts';
import type { DetailWish } from '../plan-editor/images/detail-images.ts';
import type { T1Form } from '../plan-editor/images/marketing-form.ts';
import { type Content, contentOf } from './editable-fields.ts';

/** A product's job as the plan's pages show it. The two revisions belong to its draft and to its preparation. */
export interface PlannedJob extends JobView {
  form: DraftForm;
  revision: number;
  assets: DraftAsset[];
  preparation: PreparationRecord<ListedImagePlan> & { revision: number };
}

/** Work that takes long, such as a model's. Until it ends, the seller can't change the product. */
export interface LongWork {
  /** What runs, for the seller: “正在生成商品方案”. */
  label: string;
  /** Milliseconds since the epoch. */
  since: number;
  /**
   * Only a model can be asked to stop. When it has refused or doesn't stop, or when it isn't a model's work, it goes on all
   * the same, and the seller need not wait for it. Once they don't any more, it is `left`, and no longer shown.
   */
  stop?: 'asked' | 'refused' | 'impossible' | 'left';
}

/** How the last action at a place on the page has ended. */
export interface Outcome {
  kind: 'success' | 'warning' | 'error';
  text: string;
}

/**
 * What the seller has typed or chosen and not saved yet, where a button saves it. It stays when another section or drawer is
 * opened.
 */
export interface UnsavedInput extends Partial<CopyValues> {
  attributes?: UnsavedAttributes;
  /** It becomes a fact as soon as it has a name and a content. */
  new_fact?: Pick<ProductFact, 'field' | 'value'>;
  /** Planned images. */
  image_draft?: DraftEdits;
  /** Finished images that the seller wants made again. */
  rejected_images?: RejectedSlot[];
  acceptance?: Partial<AcceptanceTexts>;
  /** The next ones belong to the plan editor. */
  instruction?: string;
  final_title?: string;
  execution_policy?: ExecutionPolicy;
  /** The forbidden words that the seller has confirmed. They hold for this revision of the plan. */
  rule_hits?: { plan_revision: number; ids: string[] };
  /** By the SKU's id. */
  sale_contents?: Record<string, string>;
  spec_names?: string[];
  detail_images?: DetailWish;
  marketing_image?: T1Form;
  /** By the store's id. */
  store_styles?: Record<string, StoreStyleVisual>;
}

export interface UnsavedAttributes {
  edited: DraftAttribute[];
  /** Those that the seller saw when they began. When others are stored now, somebody else has changed them. */
  before: DraftAttribute[];
  /** They were sent. A read can show them before the answer comes. */
  isSaving?: boolean;
}

/** All that is known. What the pages show is computed from it. */
export interface Facts {
  /** As it was last answered. */
  stored: PlannedJob | null;
  /** The same content with the seller's edits, as long as they aren't stored. */
  edited: Content | null;
  /** Why the last read has failed; empty when it worked. */
  readFailure: string;
  saving: boolean;
  /** Why the last save has failed; empty when it worked, and when a later answer has the edits after all. */
  saveFailure: string;
  work: LongWork | null;
  /** By their place on the page, such as "copy.title". */
  outcomes: Readonly<Record<string, Outcome>>;
  unsaved: Readonly<UnsavedInput>;
}

/** What the pages show. Each change makes a new state, in which the unchanged parts are the same objects as before. */
export interface ProductState extends Omit<Facts, 'stored' | 'edited'> {
  /** With the edits that aren't stored yet. Null until it was read. */
  job: PlannedJob | null;
  /** The seller can change the product now. */
  editable: boolean;
}

const INITIAL: Facts = {
  stored: null,
  edited: null,
  readFailure: '',
  saving: false,
  saveFailure: '',
  work: null,
  outcomes: {},
  unsaved: {},
};

export type FactStore = ReturnType<typeof createFactStore>;

/** Holds the facts. `change` is the only way to change one. */
export function createFactStore() {
  let facts = INITIAL;
  const shown = followedState(stateOf(facts));
  return {
    facts: () => facts,
    state: shown.state,
    subscribe: shown.subscribe,
    change(part: Partial<Facts>): void {
      const before = facts;
      facts = { ...facts, ...part };
      const same = facts.stored === before.stored && facts.edited === before.edited;
      shown.change(stateOf(facts, same ? shown.state().job : undefined));
    },
  };
}

function stateOf({ stored, edited, ...facts }: Facts, job = withContent(stored, edited)): ProductState {
  // A listing that has a product record, or is getting one now, is published as it was checked.
  const isOpen =
    job !== null && EDITABLE_JOB_STATES.includes(job.state) && !job.record_id && !isBeingCreated(job);
  const editable = isOpen && !facts.work;
  const saveFailure = edited ? facts.saveFailure : '';
  return { ...facts, saveFailure, job, editable };
}

/** Whether the product record of the listing is being created. Nobody can save the product until that has ended. */
export function isBeingCreated({ in_work, commit_started, state }: PlannedJob): boolean {
  return in_work === true && (commit_started === true || state === 'bind_pending');
}

function withContent(stored: PlannedJob | null, edited: Content | null): PlannedJob | null {
  if (!stored || !edited) return stored;
  const { form, ...data } = edited;
  return { ...stored, form, preparation: { ...stored.preparation, ...data } };
}

/** The content as the seller sees it. Fails when no product was read. */
export function shownContent({ stored, edited }: Facts): Content {
  if (!stored) throw new Error('商品资料还没有读取，请稍候');
  return edited ?? contentOf(stored);
}
