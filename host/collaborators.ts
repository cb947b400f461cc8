import type { AppInfo } from '../contract/app.ts';
import type { DisplayCommand, DisplayState, Palette } from '../contract/appearance.ts';
import type { AnswersOf, CommandsTo, Payload, PayloadOf, ResultOf } from '../contract/commands/index.ts';
import type { AnswerTo, ContentOf, ProductAction } from '../contract/commands/on-products.ts';
import type { SidecarEvent } from '../contract/events.ts';
import type { Draft, DraftAsset, DraftForm } from '../contract/listings/drafts.ts';
import type {
  CheckAnswer,
  ExecutionAnswer,
  JobView,
  ListingJob,
  ProductView,
  ProductWithFiles,
} from '../contract/products/listing-jobs.ts';
import type { IntakeReceipt, IntakeRequest } from '../contract/products/photo-recognition.ts';
import type { PreparationRecord } from '../contract/products/preparation.ts';
import type { ConfirmedAction } from '../contract/rounds/actions.ts';
import type { SkuRulesPreview, SourceCapture } from '../contract/rounds/frozen-source.ts';
import type { PendingReview } from '../contract/rounds/publishing.ts';
import type { BuilderSkuCopyRequest } from '../contract/skus/texts.ts';
import type { ImageConnector } from '../images/connector/index.ts';
import type { ImageInstructions } from '../images/designer-briefs/sop-image-prompt/index.ts';
import type { OneclickSets } from '../images/oneclick/index.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import type { Approve } from '../workbench/preparation/work.ts';
import type { ImageServices } from './image-services.ts';
import type { HostReader } from './product-reader.ts';
import type { Router } from './router/index.ts';
import type { ScreenRequests } from './router/screen-requests.ts';
import type { Jobs } from './sop-api/jobs.ts';
import type { PublishStep } from './sop-api/publish-from-page.ts';
import type { openProductEntry } from './sop-workbench/product-entry.ts';
import type { HostSourcing } from './sourcing.ts';
import type { HostUpdates } from './updates/index.ts';

/** What every function that answers a command of the host can use. */
export interface Host {
  /** The project root. */
  root: string;
  /** The folder with the files that are delivered with the program. */
  resources: string;
  appInfo: AppInfo;
  invoke: Router['invoke'];
  /** Sends a command directly to the sidecar, without the router and its checks. */
  invokeSidecar(type: CommandsTo<'sidecar'>, payload: Payload): Promise<unknown>;
  /** Posts a message to the page. False when there is no window. */
  postEvent(message: SidecarEvent): boolean;
  startupLog(message: string): void;
  /** Waits until the window is open. */
  display(command: DisplayCommand): Promise<DisplayState>;
  /** Changes the colours of the window, and then tells the page its display state again. */
  theme(name: Palette): Promise<{ theme: Palette }>;
  openHelp(): Promise<ResultOf<'help.feishu_pdf'>>;
  desktop: Pick<Desktop, 'chooseFiles' | 'chooseFolder' | 'chooseSaveTarget'>;
  updates: Pick<HostUpdates, 'invoke' | 'installing'>;
  screens: Pick<ScreenRequests, 'settle'>;
  /** Waits until the workbench is open. Undefined when it couldn't be opened. */
  workbench(): Promise<Workbench | undefined>;
  productReader: HostReader;
  sourcing: HostSourcing;
}

/** A function for each command of the host. Each subsystem writes its own with `satisfies Partial<HostAnswers>`. */
export type HostAnswers = AnswersOf<'host', Host>;

/** Objects with a state that lasts between commands. `host/workbench.ts` creates them after the first page is shown. */
export interface Workbench {
  jobs: ListingJobService;
  images: ImageServices;
  /** The planned images of listings. */
  suites: ImageConnector;
  /** The main images that are made with one click. */
  oneclick: OneclickSets;
  /** What somebody else has to draw. */
  instructions: ImageInstructions;
  entry: ReturnType<typeof openProductEntry>;
}

/** The same for commands that also use the workbench. */
export type WorkbenchAnswers = AnswersOf<'host', Host & Workbench>;

/** Owns the listing jobs. All other modules read and change them only through it. */
export interface ListingJobService extends Pick<Jobs, 'get' | 'inTurn' | 'openWork'> {
  /** Sends a command that belongs to a job. It fails when the answer doesn't come in time. */
  invoke: Router['invoke'];
  list(): Promise<readonly JobView[]>;
  /** The same with what a page's list shows of each job. */
  rows(): Promise<readonly JobView[]>;
  /** Reads a job. If a delivery of its images was interrupted, it is finished first. */
  open(id: string): Promise<JobView>;
  check(id: string, body: { revision?: unknown }): Promise<CheckAnswer>;
  execute(id: string, body: { revision?: unknown }): Promise<ExecutionAnswer | JobView>;
  /** Whether a draft may be published from its page. */
  checkPublish(body: Payload): Promise<{ linked: false } | { linked: true; publish_ready: true }>;
  /** Publishes a draft from its page, if it may be. */
  publishDraft(step: PublishStep, draft: string): Promise<Draft>;
  /** The same operations and some more, by method and path. It reads the list job by job. */
  route(method: string, path: string, body?: Payload): Promise<unknown>;
  /** The same for other programs on this computer. The seller is asked before anything leaves it. */
  answerProgram: ListingJobService['route'];
  /** What the seller does with a product that is being prepared. Other programs do it by `answerProgram`. */
  act: Preparation['act'];
  createProduct: Preparation['createProduct'];
  recognizePhotos: Preparation['recognizePhotos'];
  /** Adds files to a product that is being prepared. The seller has chosen them in a dialog of the program. */
  attach: Preparation['attach'];
  /** Creates a product from what the seller has looked at and chosen. */
  startPlan: Preparation['startPlan'];
  /** Reads or changes the SKU texts of a draft. */
  copySku(request: BuilderSkuCopyRequest): Promise<ResultOf<'sop.builder_sku_copy'>>;
  /** Creates the job of a source, such as a manifest, and fills its materials and its draft. It is filled only once. */
  prepare(source: string, filling: Filling): Promise<JobView>;
  /** The last call before the program ends. */
  close(): Promise<void>;
  freezeSource(id: string): Promise<SourceCapture>;
  previewSkuCopy(id: string, rules: unknown): Promise<SkuRulesPreview>;
  prepareValidationSource(id: string, payload: Payload): Promise<unknown>;
  validationSourceStatus(id: string): Promise<unknown>;
}

export interface Filling {
  /** Copies the images to the job's materials folder. When this fails, none of them stays there. It can be repeated. */
  collect(materials: string): Promise<void>;
  /** Fills the draft. When this fails, a person has to check how much was filled in. */
  fill(job: ListingJob, draft: Draft): Promise<void>;
}

/** Asks the seller. True only when the seller agrees. */
export type Confirm = (request: Confirmation) => Promise<boolean>;

export type Confirmation = ListingConfirmation | PendingActionConfirmation | RepeatConfirmation;

/** A manifest was imported before, and its listing may have been published. */
export interface RepeatConfirmation {
  mode: 'import_again';
  /** The code of the earlier draft. */
  code: string;
}

/**
 * A listing will be published. In the mode `prepare_bind`, only its product record will be created. The other two are for
 * the plan of a product that another program lets go on: it gets its record, or its publish tasks, too.
 */
export interface ListingConfirmation {
  mode: 'execute' | 'prepare_bind' | 'plan_record' | 'plan_tasks';
  title: string;
  store_ids: string[];
  store_name: string;
  form: DraftForm;
  assets: DraftAsset[];
  warnings: string[];
  revision: number;
}

/** Another program wants to start links of a round, or to change when and where they start. */
export interface PendingActionConfirmation extends Pick<PendingReview, 'product' | 'parts' | 'scheduled_at'> {
  mode: 'pending-action';
  action: ConfirmedAction;
}

/** What the listing jobs need of the module that prepares products. Only jobs with a `preparation` use it. */
export interface Preparation {
  /** The jobs with all that is known about their products. Stored jobs lack the large parts. */
  jobs: Pick<Jobs, 'get' | 'inTurn'>;
  /**
   * Answers requests to /api/v1/product-plans, to /api/v1/preparation-jobs and to the actions below it. Those of other
   * programs come with `approve`, which asks the seller.
   */
  handle(method: string, path: string, body: Payload, approve?: Approve): Promise<unknown>;
  /** An action on a product, such as "save". It takes and answers what its command declares. */
  act<A extends ProductAction>(name: A, id: string, content: ContentOf<A>): Promise<AnswerTo<A>>;
  createProduct(product: PayloadOf<'sop.preparation_create'>): Promise<ProductView>;
  /** Recognises photos before there is a product of them. */
  recognizePhotos(request: IntakeRequest): Promise<IntakeReceipt>;
  /** Adds files to a product. A client can't name them, so no route leads here. */
  attach(id: string, body: Payload, files: string[]): Promise<ProductWithFiles>;
  /** Creates a product and its plan. A client can't name the files for it, so no route leads here. */
  startPlan(body: Payload): Promise<ProductView>;
  /** Fails with all reasons why the product can't be published yet. */
  gate(job: ListingJob): Promise<void>;
  /** Reads the draft when the caller doesn't have it. Null when it was deleted: then the product is shown without it. */
  view(job: ListingJob, draft?: Draft | null): Promise<JobView>;
  /** The product's preparation as it is once the seller has confirmed it. Nothing is stored. */
  confirmed(job: ListingJob, draft: Draft): PreparationRecord;
  /** Finishes a delivery of images that was interrupted. When it can't, the job's `error` says why. */
  finishDelivery(id: string): Promise<void>;
}
