/*
 * Starts the listing job service and leads its requests to the code that answers them.
 * `createService` opens the job store, corrects what the last run left behind, and only then
 * builds the operations, which the returned object and the route tables share. A request comes in
 * through `answerProgram` or `route`, which looks at the preparation prefix first, then at the
 * fixed paths, and last at the path of a single job. Reads of one job by either path end in
 * `openJob`, which settles an interrupted step before it builds the view.
 */
import { realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import type { ContentOf } from '../../contract/commands/on-products.ts';
import type { JobState, JobView, ListingJob } from '../../contract/products/listing-jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { createRepeats } from '../../platform/simultaneous-requests.ts';
import { waitAtMost } from '../../platform/wait.ts';
import { create as createSkuCopy } from '../../skus/texts/builder-sku-copy.ts';
import { deliveryFolder } from '../../workbench/preparation/files/job-files.ts';
import { JOBS_FILE, removeUnnamedParts } from '../../workbench/preparation/part-files.ts';
import { capture, requireBound } from '../../workbench/rounds/multi-link-freeze-source.ts';
import { previewPrefixSuffix } from '../../workbench/rounds/multi-link-sku-input.ts';
import type { ListingJobService } from '../collaborators.ts';
import { createRoundAccess } from '../local-api/rounds.ts';
import { approvePlans } from './approval.ts';
import { checkJob } from './check-listing.ts';
import { createJob } from './create-job.ts';
import { readDraft } from './draft.ts';
import { fillJob } from './import-manifest-once.ts';
import { importMaterials } from './import-materials.ts';
import { settleInterrupted } from './interrupted-jobs.ts';
import { openJobStore } from './job-store.ts';
import { changeJob, createJobs, type Jobs } from './jobs.ts';
import { materialsRoot } from './materials-folder.ts';
import { withPreparation } from './open-preparation.ts';
import { prepareBind } from './prepare-bind.ts';
import { executeJob } from './publish.ts';
import { checkPublish, type PublishStep, publishDraft } from './publish-from-page.ts';
import type { Service } from './service.ts';
import { listJobs, listRows, readJobs, viewJob } from './shown-jobs.ts';
import { withTimeLimit } from './time-limit.ts';
import { prepareValidationSource, validationSourceStatus } from './validation-source.ts';

/** A delivery that takes longer goes on while the seller sees the job as it is. */
const DELIVERY_WAIT_MS = 5000;
/**
 * Only chooses between the two refusals at the end of `route`: a method without a handler gets the
 * locked message in these states and a 405 in the others. It doesn't stop a handler that was
 * found.
 */
const LOCKED: readonly JobState[] = ['creating', 'executing', 'finished', 'failed'];
const PREPARATION_PATH = '/api/v1/preparation-jobs';
const PLAN_PATH = '/api/v1/product-plans';
const PRODUCT_PATH = /^\/api\/v1\/preparation-jobs\/([0-9a-f]{64})$/;
/**
 * A path that ends in `/check` gives the id and `check`, and a bare one leaves the second group
 * undefined. Ids are 64 lowercase hex digits, so anything else falls through to the 404 in
 * `route`.
 */
const JOB_PATH = /^\/api\/v1\/listing-jobs\/([0-9a-f]{64})(?:\/(materials|check|prepare-bind|execute))?$/;

/** Opens the listing jobs. Jobs that were interrupted by the last end of the program wait for a person. */
export async function createService(
  options: Omit<Service, 'jobs' | 'preparation'>,
): Promise<ListingJobService> {
  const root = await realpath(options.root);
  const store = await openJobStore(join(root, JOBS_FILE));
  const jobs = createJobs(store);
  await removeUnnamedParts(root, jobs.all());
  // `correctJob` swallows its own failures, so a job that can't be corrected doesn't keep the
  // service from starting.
  await Promise.all(jobs.all().map(job => correctJob(jobs, root, job)));
  const invoke = withTimeLimit(options.invoke);
  const service = withPreparation({ ...options, root, jobs, invoke }, options.invoke);
  const { preparation } = service;
  const skuCopy = createSkuCopy({
    root,
    invoke: withTimeLimit(options.invoke, ['builder.save']),
    linked: draft => jobs.all().find(({ builder_id, preparation }) => builder_id === draft && preparation),
    linkedAction: ({ id }, action, payload) =>
      action === 'get'
        ? openJob(service, id)
        : preparation.act(action, id, payload as ContentOf<typeof action>),
  });
  // When a client repeats a request, the seller isn't asked again.
  const joinRepeats = createRepeats();

  const operations = {
    list: () => listJobs(service),
    rows: () => listRows(service),
    open: async (id: string) => openJob(service, id),
    check: (id: string, body: Payload) => checkJob(service, id, body),
    // The key holds the id and the whole body as text. The same id with another body is therefore
    // a request of its own, and so is the same body with its fields in another order.
    execute: (id: string, body: Payload) =>
      joinRepeats(`execute ${id} ${JSON.stringify(body)}`, () => executeJob(service, id, body)),
    checkPublish: (body: Payload) => checkPublish(service, body),
    publishDraft: (step: PublishStep, draft: string) => publishDraft(service, step, draft),
  };
  const routes: Record<string, (body: Payload) => unknown> = {
    'POST /api/v1/multi-link': createRoundAccess(service),
    'POST /api/v1/builder-sku-copy': skuCopy.copySku,
    'POST /api/v1/builder-publish-check': operations.checkPublish,
    [`POST ${PLAN_PATH}`]: body => preparation.handle('POST', PLAN_PATH, body),
    'GET /api/v1/info': () => describeService(service),
    'GET /api/v1/listing-jobs': () => readJobs(service),
    'GET /api/v1/stores': () => invoke('stores.list'),
    'POST /api/v1/listing-jobs': body => createJob(service, body),
  };
  // The keys are method, space and action, so a PUT on `/materials` becomes `PUT materials`. The
  // read has no action, which is why its key ends in a space.
  const jobRoutes: Record<string, (id: string, body: Payload) => unknown> = {
    'GET ': operations.open,
    'POST execute': operations.execute,
    'POST prepare-bind': (id, body) =>
      joinRepeats(`bind ${id} ${JSON.stringify(body)}`, () => prepareBind(service, id, body)),
    'PUT materials': (id, body) => importMaterials(service, id, body),
    'POST check': operations.check,
  };

  // Only a POST below the preparation path joins repeats here and passes `approvePlans` on. The
  // same request through `route` reaches `preparation.handle` without that argument.
  async function answerProgram(method: string, path: string, body: Payload = {}): Promise<unknown> {
    if (method !== 'POST' || !path.startsWith(PREPARATION_PATH)) return route(method, path, body);
    return joinRepeats(`${path} ${JSON.stringify(body)}`, () =>
      preparation.handle(method, path, body, approvePlans(service)),
    );
  }

  async function route(method: string, path: string, body: Payload = {}): Promise<unknown> {
    if (path.startsWith(PREPARATION_PATH)) return answerForProduct(service, method, path, body);
    const answer = routes[`${method} ${path}`];
    if (answer) return answer(body);

    const [, id, action = ''] = JOB_PATH.exec(path) ?? [];
    if (!id) throw refuse('接口不存在', 404);
    // Throws a 404 for an unknown id, so the handlers below run just for stored jobs and
    // `job.state` can be read.
    const job = jobs.get(id);
    const jobAnswer = jobRoutes[`${method} ${action}`];
    if (jobAnswer) return jobAnswer(id, body);
    if (LOCKED.includes(job.state)) throw refuse('任务已锁定，先核对执行记录');
    throw refuse('方法不支持', 405);
  }

  const { get, inTurn } = preparation.jobs;
  return {
    ...operations,
    get,
    inTurn,
    openWork: jobs.openWork,
    async close() {
      await Promise.all([store.close(), skuCopy.close()]);
    },
    invoke,
    route,
    answerProgram,
    act: preparation.act,
    createProduct: preparation.createProduct,
    recognizePhotos: preparation.recognizePhotos,
    attach: preparation.attach,
    startPlan: preparation.startPlan,
    copySku: skuCopy.copySku,
    prepare: (source, filling) => fillJob(service, source, filling),
    // The job is read before the draft is awaited, so `capture` gets it as it stood then, and an
    // unknown id fails without a read of the draft.
    freezeSource: async id => capture(get(id), await readDraft(service, get(id))),
    async previewSkuCopy(id, rules) {
      const job = get(id);
      requireBound(job);
      return previewPrefixSuffix(job, await readDraft(service, job), rules);
    },
    prepareValidationSource: (id, body) => prepareValidationSource(service, id, body),
    validationSourceStatus: id => validationSourceStatus(service, id),
  };
}

/** When a change can't be stored, it is made later: by the next reader of the job or by the next start. */
async function correctJob(jobs: Jobs, root: string, job: ListingJob): Promise<void> {
  try {
    const { id, materials_directory: folder, preparation } = job;
    if (folder) {
      // Just the last part of the stored path is kept. A folder stored as `/old/x/red` is looked
      // for as `red` under the present root, in a place that depends on whether the job has
      // `preparation`.
      const name = basename(folder);
      const present = preparation ? deliveryFolder(root, id, name) : join(materialsRoot(root), name);
      // The seller may have moved the project folder.
      if (folder !== present) await changeJob(jobs, id, { materials_directory: present });
    }
    // At the start nobody works on the job, so one that is still in a step goes to
    // `needs_reconcile`. If storing the folder failed, this is skipped, and `openJob` does it at
    // the next read.
    await settleInterrupted(jobs, id);
  } catch {}
}

/** A read of a product is the read of its job. */
async function answerForProduct(
  service: Service,
  method: string,
  path: string,
  body: Payload,
): Promise<unknown> {
  // Matches the bare product path only. A GET with something after the id goes to
  // `preparation.handle`, as do the other methods.
  const [, id] = PRODUCT_PATH.exec(path) ?? [];
  return id && method === 'GET' ? openJob(service, id) : service.preparation.handle(method, path, body);
}

/** If a delivery of images was interrupted, it is finished first. So the seller sees the images that were paid for. */
async function openJob(service: Service, id: string): Promise<JobView> {
  await settleInterrupted(service.jobs, id);
  await waitAtMost(DELIVERY_WAIT_MS, service.preparation.finishDelivery(id));
  const view = await viewJob(service, id);
  // `in_work` is added only while the job has counted work; otherwise the view is returned as it
  // came.
  return service.jobs.idsInWork().has(id) ? { ...view, in_work: true } : view;
}

function describeService({ root, version }: Service): object {
  return {
    api_version: 1,
    assistant_version: version,
    root,
    materials_root: materialsRoot(root),
    mode: 'local',
    actions: ['create', 'materials', 'check', 'prepare-bind', 'execute', 'status'],
    publication: '由原助手执行并返回真实状态',
  };
}
