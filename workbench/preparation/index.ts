import type { Payload, PayloadOf } from '../../contract/commands/index.ts';
import type { AnswerTo, ContentOf, ProductAction } from '../../contract/commands/on-products.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import type {
  JobView,
  ListingJob,
  ProductView,
  ProductWithFiles,
} from '../../contract/products/listing-jobs.ts';
import type { IntakeReceipt, IntakeRequest } from '../../contract/products/photo-recognition.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { copyRecord } from '../../platform/copy-record.ts';
import { refuse } from '../../platform/refusal.ts';
import { createRepeats } from '../../platform/simultaneous-requests.ts';
import { ACTIONS, findAction } from './actions.ts';
import { markConfirmed } from './confirm-product.ts';
import { createProduct } from './create-product.ts';
import { attachFiles } from './files/add-chosen-files.ts';
import { createLastViews } from './last-views.ts';
import { finishDelivery } from './orders/results/index.ts';
import { withWholeProducts } from './packed-parts.ts';
import { startPlan } from './plan-stage/new-product/index.ts';
import { viewProduct } from './product-view.ts';
import { requirePublishable } from './publishable.ts';
import { normalizedDraft, requireProduct } from './record.ts';
import { create as createIntake } from './sop-product-intake/index.ts';
import { logged } from './sop-product-intake/log.ts';
import { withListing } from './texts-typed-in-listing.ts';
import {
  type Approve,
  type ProductActions,
  readDraft,
  type Services,
  type Surroundings,
  takeTurn,
} from './work.ts';

const PRODUCTS = '/api/v1/preparation-jobs';
/** Creates a product together with its plan. */
const PLANS = '/api/v1/product-plans';
/** A product is recognised before it has a job. */
const INTAKE = `${PRODUCTS}/intake_recognize`;
/** Files of this computer, and what was learned from them. A client can't name them. */
const OWN_FIELDS = ['source_path', 'reference_paths', 'intake_receipt'];
const PRODUCT = new RegExp(`^${PRODUCTS}/([0-9a-f]{64})/(\\w+)$`);

/** Owns what is known about products before they become listings. It is kept with their jobs. */
export function create(surroundings: Surroundings) {
  const { root, invoke } = surroundings;
  const intake = createIntake({ root, invoke: logged(root, invoke) });
  const jobs = withWholeProducts(root, surroundings.jobs);
  const lastView = createLastViews();
  const services: Services = {
    ...surroundings,
    jobs,
    intake,
    known: new Map(),
    recognizing: new Set(),
    shownRefreshes: new Map(),
    titlesInWork: new Map(),
    joinRepeats: createRepeats(),
  };
  return {
    /** For all who need the products' plans and orders, too. */
    jobs,

    /**
     * Answers requests to /api/v1/product-plans, to /api/v1/preparation-jobs and to the actions below it. Those of other
     * programs come with `approve`.
     */
    async handle(method: string, path: string, body: Payload, approve?: Approve): Promise<unknown> {
      if (method === 'POST' && path === PRODUCTS) return createProduct(services, body);
      if (method === 'POST' && path === INTAKE) return intake.recognize(body);
      if (method === 'POST' && path === PLANS) {
        if (OWN_FIELDS.some(field => body[field] !== undefined))
          throw refuse('来源文件和图片只能在软件里选择', 400);
        return startPlan(services, body);
      }
      const [, id, name = ''] = PRODUCT.exec(path) ?? [];
      const action = findAction(name);
      if (!id || !action) throw refuse('准备接口不存在', 404);
      if (method !== 'POST') throw refuse('准备接口方法不支持', 405);
      return action({ ...services, approve }, id, body);
    },

    /** What the seller does with a product in the window. */
    async act<A extends ProductAction>(name: A, id: string, content: ContentOf<A>): Promise<AnswerTo<A>> {
      const actions: ProductActions = ACTIONS;
      return actions[name](services, id, content);
    },

    createProduct: (product: PayloadOf<'sop.preparation_create'>): Promise<ProductView> =>
      createProduct(services, product),

    /** Recognises photos before there is a product of them. */
    recognizePhotos: (request: IntakeRequest): Promise<IntakeReceipt> => intake.recognize(request),

    /** Creates a product. Only the program's own modules can name the files for it. */
    startPlan: (body: Payload) => startPlan(services, body),

    /** Adds files to a product. The seller has chosen them in a dialog of the program: a client can't name them. */
    async attach(id: string, body: Payload, files: string[]): Promise<ProductWithFiles> {
      return takeTurn(services, id, body, work => attachFiles(work, services, files), 'own');
    },

    /** Fails with all reasons why the listing of a product can't be published yet. */
    async gate(stored: ListingJob): Promise<void> {
      if (!stored.preparation) return;
      const job = jobs.whole(stored);
      requireProduct(job);
      await requirePublishable(services, job);
    },

    /** The product's preparation as it is once the seller has confirmed it. Nothing is stored. */
    confirmed(stored: ListingJob, draft: Draft): PreparationRecord {
      const job = copyRecord(jobs.whole(stored));
      requireProduct(job);
      markConfirmed(services, job, normalizedDraft(draft));
      return job.preparation;
    },

    finishDelivery: (id: string) => finishDelivery(services, id),

    /** Without its draft when that was deleted. */
    async view(stored: ListingJob, given?: Draft | null): Promise<JobView> {
      const job = jobs.whole(stored);
      if (given === null) return job;
      requireProduct(job);
      const draft = given ? normalizedDraft(given) : await readDraft(services, job);
      return lastView(stored, draft, async () =>
        viewProduct(services, await withListing(services, job, draft), draft),
      );
    },
  };
}
