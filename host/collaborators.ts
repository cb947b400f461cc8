import type { AppInfo } from '../contract/app.ts';
import type { DisplayCommand, DisplayState, Palette } from '../contract/appearance.ts';
import type { AnswersOf, Payload, ResultOf } from '../contract/commands/index.ts';
import type { Draft, DraftAsset, DraftForm } from '../contract/drafts.ts';
import type { SidecarEvent } from '../contract/events.ts';
import type { CheckAnswer, ExecutionAnswer, JobView, ListingJob } from '../contract/jobs.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import type { Router } from './router/index.ts';
import type { ScreenRequests } from './router/screen-requests.ts';
import type { Jobs } from './sop-api/jobs.ts';
import type { HostUpdates } from './updates/index.ts';

/** What the functions work with that answer the host's commands. */
export interface Host {
  /** The project root. */
  root: string;
  /** What ships beside the program. */
  resources: string;
  appInfo: AppInfo;
  invoke: Router['invoke'];
  /** Straight to the sidecar, past the router. */
  invokeSidecar(type: string, payload: Payload): Promise<unknown>;
  /** Posts to the page; false when there is no window to post to. */
  postEvent(message: SidecarEvent): boolean;
  startupLog(message: string): void;
  /** Fails until the window stands. */
  display(command: DisplayCommand): Promise<DisplayState>;
  /** Colours the window, then announces its display state again. */
  theme(name: Palette): Promise<{ theme: Palette }>;
  openHelp(): Promise<ResultOf<'help.feishu_pdf'>>;
  desktop: Pick<Desktop, 'chooseFiles' | 'chooseFolder' | 'chooseSaveTarget'>;
  updates: Pick<HostUpdates, 'invoke' | 'installing'>;
  screens: Pick<ScreenRequests, 'settle'>;
  /** Settles once the workbench is open, with nothing when it could not be opened. */
  workbench(): Promise<Workbench | undefined>;
  productReader: ProductReader;
  createSharedSku(round: SharedSkuRound): (payload: Payload) => Promise<unknown>;
}

/** Each subsystem of the host declares its own part of it with `satisfies Partial<HostAnswers>`. */
export type HostAnswers = AnswersOf<'host', Host>;

/** What is opened after the first page stands, and keeps its state from one command to the next. */
export interface Workbench {
  jobs: ListingJobService;
}

/** The same for commands that work with the workbench. */
export type WorkbenchAnswers = AnswersOf<'host', Host & Workbench>;

/** The one owner of the listing jobs. Everybody else reads and changes them through it. */
export interface ListingJobService extends Pick<Jobs, 'get' | 'inTurn' | 'openWork'> {
  /** For what belongs to a job: its requests have a time limit. */
  invoke: Router['invoke'];
  list(): Promise<readonly JobView[]>;
  /** Reads a job, and first finishes an image delivery of it that broke off. */
  open(id: string): Promise<JobView>;
  check(id: string, body: Payload): Promise<CheckAnswer>;
  execute(id: string, body: Payload): Promise<ExecutionAnswer | JobView>;
  /** Whether a draft may be published from its page. */
  checkPublish(body: Payload): Promise<{ linked: false } | { linked: true; publish_ready: true }>;
  /** The same operations, and those for other programs, by method and path: for local clients. */
  route(method: string, path: string, body?: Payload): Promise<unknown>;
  /** Makes the job of a source, such as a manifest, and fills its materials and its draft, once. */
  prepare(source: string, filling: Filling): Promise<JobView>;
  freezeSource(id: string): Promise<unknown>;
  previewSkuCopy(id: string, rules: unknown): Promise<unknown>;
  prepareValidationSource(id: string, payload: Payload): Promise<unknown>;
  validationSourceStatus(id: string, payload: Payload): Promise<unknown>;
}

export interface Filling {
  /** Puts the images into the job's materials folder. When it fails the folder is emptied, and it may be tried again. */
  collect(materials: string): Promise<void>;
  /** Fills the draft. When it fails nobody knows how far it came: a person has to look. */
  fill(job: ListingJob, draft: Draft): Promise<void>;
}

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

/** A publication that waits for its time, or for a word to begin, is to be changed or started. */
export interface PendingActionConfirmation {
  mode: 'pending-action';
  action: string;
  task_id: string;
  snapshot_digest: string;
  participating_link_ids: string[];
  store_names: string[];
  /** "立即" or "定时" */
  mode_value: string;
  scheduled_at: string | null;
  revision: number;
  execution_id?: string;
}

/** How the listing jobs meet what prepares a product. Only jobs with a `preparation` need it. */
export interface Preparation {
  /** Serves the paths below `PREPARATION_PATH` and the start of a product plan. It takes the turns of its jobs itself. */
  handle(method: string, path: string, body: Payload): Promise<unknown>;
  /** Fails with everything that still keeps the product from being published. */
  gate(job: ListingJob): Promise<void>;
  view(job: ListingJob): Promise<ListingJob>;
}

export const PREPARATION_PATH = '/api/v1/preparation-jobs';
export const PLANS_PATH = '/api/v1/product-plans';

/** How the listing jobs meet the texts of SKUs, and the frozen source that multi-link rounds are made from. */
export interface SkuSources {
  copySku(body: Payload): Promise<unknown>;
  freeze(job: ListingJob, draft: Draft): Promise<unknown>;
  previewPrefixSuffix(job: ListingJob, draft: Draft, rules: unknown): Promise<unknown>;
  prepareValidation(id: string, payload: Payload): Promise<unknown>;
  validationStatus(id: string, payload: Payload): Promise<unknown>;
}

/** Reads a marketplace's product page in a browser window. */
export interface ProductReader {
  read(url: string): Promise<unknown>;
  logout(): Promise<unknown>;
}

/** One link of a multi-link round, as the shared SKU texts read and change it. */
export interface SharedSkuRound {
  state(): Promise<unknown>;
  action(payload: Payload): Promise<unknown>;
  commit(payload: Payload, result: unknown): Promise<unknown>;
  /** What the user chose in a dialog of the host, and no payload can bring along. */
  trusted: { import_record?: unknown };
}
