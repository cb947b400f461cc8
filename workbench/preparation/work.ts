import type { Invoke, Payload } from '../../contract/commands/index.ts';
import type { AnswerTo, ContentOf, ProductAction, Sent } from '../../contract/commands/on-products.ts';
import type { ApprovedDraft } from '../../contract/listings/drafts.ts';
import {
  EDITABLE_JOB_STATES,
  type ListingCheck,
  type ListingJob,
} from '../../contract/products/listing-jobs.ts';
import type { ImageChannels } from '../../images/channels/index.ts';
import { copyRecord } from '../../platform/copy-record.ts';
import type { KnownDigests } from '../../platform/digest.ts';
import { refuse } from '../../platform/refusal.ts';
import type { createRepeats } from '../../platform/simultaneous-requests.ts';
import { recordLostSave } from '../../skus/texts/sop-sku-copy/index.ts';
import type { OneclickEngine } from './oneclick/engine.ts';
import type { ProposedTitles } from './orders/ordered-title.ts';
import { normalizedDraft, type ProductDraft, type ProductJob, requireProduct } from './record.ts';
import type { ShownRefresh } from './skus/refresh-source.ts';
import type { ProductIntake } from './sop-product-intake/index.ts';
import { followListing } from './texts-typed-in-listing.ts';

/** What the actions on products need of the program. */
export interface Surroundings {
  /** The project root. */
  root: string;
  invoke: Invoke;
  jobs: {
    /** The job as it was last stored. `get` fails when there is none. */
    get(id: string): ListingJob;
    find(id: string): ListingJob | undefined;
    /** Works on a job while nobody else can change it. The job doesn't have to exist yet. */
    inTurn<T>(id: string, work: (save: SaveJob) => Promise<T>): Promise<T>;
  };
  channels: Pick<ImageChannels, 'list' | 'findUsable' | 'hasKey'>;
  /** Makes main images with one click. */
  oneclick: OneclickEngine;
  /** Checks the listing of a job whose turn the caller has, and returns what the job has to store. */
  checkListing(job: ListingJob, revision: number): Promise<ListingCheck>;
  /** The digest of a listing's materials. Its check computes the same from their folder. */
  materialsDigest(materials: { path: string; sha256: string }[]): string;
}

/**
 * Asks the seller before a product's listing leaves the computer, and returns the draft exactly as it was shown. Fails when
 * the seller doesn't agree.
 */
export type Approve = (
  job: ProductJob,
  listing: { creates_tasks: boolean; warnings: string[] },
) => Promise<ApprovedDraft>;

/** The same, with what is remembered until the program ends. */
export interface Services extends Surroundings {
  /** The digests of all attachments that were read since the program's start. */
  known: KnownDigests;
  intake: ProductIntake;
  /** The photos and SKUs that a model is looking at now, by their digest. */
  recognizing: Set<string>;
  /** Refreshes of source tables that the seller has seen, by the token that confirms them. */
  shownRefreshes: Map<unknown, ShownRefresh>;
  /** Titles that a model is writing, or that aren't stored yet, by the id of their order. */
  titlesInWork: Map<string, Promise<Pick<ProposedTitles, 'titles' | 'model'>>>;
  /** Lets a repeated request wait for the first one. */
  joinRepeats: ReturnType<typeof createRepeats>;
  /** Only for requests of other programs. What the seller does in the window, they have decided. */
  approve?: Approve;
}

/** Waits until the changes are safely on disk. */
export type SaveJob = (changes: Partial<ListingJob>) => Promise<ListingJob>;

/** What a client sends with every action that needs the latest product. */
type ShownVersions = { revision?: unknown; preparation_revision?: unknown };

/** A product in the hands of an action. */
export interface Work<Body = Payload> {
  /** A copy that the action may change. What isn't stored with `persist` is dropped. */
  job: ProductJob;
  /** The draft as it was when the action began. */
  draft: ProductDraft;
  body: Body;
  persist(): Promise<void>;
}

/** A part of an action. */
export type Step<Result = unknown, Body = Payload> = (
  work: Work<Body>,
  services: Services,
) => Promise<Result>;

/** The step that answers a command on a product: `ActionStep<'save'>` answers `sop.preparation_save`. */
export type ActionStep<A extends ProductAction> = Step<AnswerTo<A>, Sent<A>>;

/** Something that a client can do with a product. */
export type Action<Answer, Body = Payload> = (services: Services, id: string, body: Body) => Promise<Answer>;

/** An action for each command on a product. It takes what the command sends, and gives the answer that it declares. */
export type ProductActions = {
  [A in ProductAction]: Action<AnswerTo<A>, ContentOf<A>>;
};

/**
 * What is checked before a step. "current": the client has seen the latest product. "editable": only that the product may
 * still change. "own": the step checks itself.
 */
export type Checks = 'current' | 'editable' | 'own';

/** An action that changes the product while nobody else can. */
export function change<Answer, Body extends ShownVersions>(
  step: Step<Answer, Body>,
  checks: Checks = 'current',
): Action<Answer, Body> {
  return (services, id, body) => takeTurn(services, id, body, step, checks);
}

/** An action that changes nothing. It waits for nobody, and nobody waits for it. */
export function look<Answer, Body extends ShownVersions>(
  step: Step<Answer, Body>,
  checks: Checks = 'current',
): Action<Answer, Body> {
  return async (services, id, body) => step(await open(services, id, body, checks), services);
}

/**
 * An action that first asks somebody: a store, a model, or a live table. This can take minutes, so the product isn't
 * kept from others meanwhile. Before the answer is used, everything is checked again, or only what `checks` names. With
 * "own", the question checks itself, too.
 */
export function ask<Found, Answer, Body extends ShownVersions>(
  question: Step<Found, Body>,
  use: (work: Work<Body>, services: Services, found: Found) => Promise<Answer>,
  checks: Checks = 'current',
): Action<Answer, Body> {
  return async (services, id, body) => {
    const first = checks === 'own' ? 'own' : 'current';
    const found = await question(await open(services, id, body, first), services);
    return takeTurn(services, id, body, work => use(work, services, found), checks);
  };
}

/** For actions that take the product's turn several times. */
export function takeTurn<Result, Body extends ShownVersions>(
  services: Services,
  id: string,
  body: Body,
  step: Step<Result, Body>,
  checks: Checks,
): Promise<Result> {
  return services.jobs.inTurn(id, async save => step(await open(services, id, body, checks, save), services));
}

/** Goes on with another step in the same turn. It gets a request of its own, and the draft as it is now. */
export async function nextStep<Result, Body extends ShownVersions>(
  work: Work,
  services: Services,
  step: Step<Result, Body>,
  body: Body,
): Promise<Result> {
  return step({ ...work, body, draft: await readDraft(services, work.job) }, services);
}

export function requireEditable({ state }: ListingJob): void {
  if (!EDITABLE_JOB_STATES.includes(state)) throw refuse('任务已锁定，先核对原记录');
}

/** Fails when the client has sent its request for an earlier state of the product or of its draft. */
export function assertEditVersions({ job, draft, body }: Work<ShownVersions>): void {
  requireEditable(job);
  const { revision, preparation_revision } = body;
  if (revision !== draft.revision || preparation_revision !== job.preparation.revision)
    throw refuse('资料版本冲突，请重新打开当前任务');
}

export async function readDraft({ invoke }: Services, { builder_id }: ProductJob): Promise<ProductDraft> {
  return normalizedDraft(await invoke('builder.get', { id: builder_id }));
}

/** Without `save`, nothing that is done with the product is stored. */
async function open<Body extends ShownVersions>(
  services: Services,
  id: string,
  body: Body,
  checks: Checks,
  save?: SaveJob,
): Promise<Work<Body>> {
  const job = copyRecord(services.jobs.get(id));
  requireProduct(job);
  const draft = await readDraft(services, job);
  recordLostSave(job, draft);
  await followListing(services, { job, draft });
  const work: Work<Body> = {
    job,
    draft,
    body,
    async persist() {
      await save?.(job);
    },
  };
  if (checks === 'editable') requireEditable(job);
  if (checks === 'current') assertEditVersions(work);
  return work;
}
