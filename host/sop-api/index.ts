import { realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Payload } from '../../contract/commands/index.ts';
import type { JobState, JobView, ListingJob } from '../../contract/jobs.ts';
import { refuse } from '../../platform/refusal.ts';
import { createRepeats } from '../../platform/repeats.ts';
import { type ListingJobService, PLANS_PATH, PREPARATION_PATH } from '../collaborators.ts';
import { checkJob } from './check.ts';
import { createJob } from './creation.ts';
import { readDraft } from './draft.ts';
import { executeJob } from './execute.ts';
import { fillJob } from './fill.ts';
import { importMaterials } from './import-materials.ts';
import { openJobStore } from './job-store.ts';
import { changeJob, createJobs, type Jobs, settleAbandoned } from './jobs.ts';
import { materialsRoot } from './materials-folder.ts';
import { prepareBind } from './prepare-bind.ts';
import { checkPublish } from './publish-check.ts';
import { createRoundAccess } from './rounds.ts';
import type { Service } from './service.ts';
import { withTimeLimit } from './time-limit.ts';
import { createJobList, viewJob } from './views.ts';

const LOCKED: readonly JobState[] = ['creating', 'executing', 'finished', 'failed'];
const JOB_PATH = /^\/api\/v1\/listing-jobs\/([0-9a-f]{64})(?:\/(materials|check|prepare-bind|execute))?$/;

/** Opens the jobs. What the last run left in the middle waits for a person. */
export async function createService(options: Omit<Service, 'jobs'>): Promise<ListingJobService> {
  const root = await realpath(options.root);
  const jobs = createJobs(await openJobStore(join(root, 'runtime/sop-api/jobs.json')));
  await Promise.all(jobs.all().map(job => putInOrder(jobs, root, job)));
  const invoke = withTimeLimit(options.invoke);
  const service: Service = { ...options, root, jobs, invoke };
  const { preparation, sources } = service;
  // A client that loses patience and asks again must not ask the seller again.
  const joinRepeats = createRepeats();

  const operations = {
    list: createJobList(service),
    open: async (id: string) => openJob(service, id),
    check: (id: string, body: Payload) => checkJob(service, id, body),
    execute: (id: string, body: Payload) =>
      joinRepeats(`execute ${id} ${JSON.stringify(body)}`, () => executeJob(service, id, body)),
    checkPublish: (body: Payload) => checkPublish(service, body),
  };
  const routes: Record<string, (body: Payload) => unknown> = {
    'POST /api/v1/multi-link': createRoundAccess(service),
    'POST /api/v1/builder-sku-copy': body => sources.copySku(body),
    'POST /api/v1/builder-publish-check': operations.checkPublish,
    'GET /api/v1/info': () => describeService(service),
    'GET /api/v1/listing-jobs': operations.list,
    'GET /api/v1/stores': () => invoke('stores.list'),
    'POST /api/v1/listing-jobs': body => createJob(service, body),
  };
  const jobRoutes: Record<string, (id: string, body: Payload) => unknown> = {
    'GET ': operations.open,
    'POST execute': operations.execute,
    'POST prepare-bind': (id, body) =>
      joinRepeats(`bind ${id} ${JSON.stringify(body)}`, () => prepareBind(service, id, body)),
    'PUT materials': (id, body) => importMaterials(service, id, body),
    'POST check': operations.check,
  };

  async function route(method: string, path: string, body: Payload = {}): Promise<unknown> {
    if (path === PLANS_PATH || path === PREPARATION_PATH || path.startsWith(`${PREPARATION_PATH}/`)) {
      return preparation.handle(method, path, body);
    }
    const answer = routes[`${method} ${path}`];
    if (answer) return answer(body);

    const [, id, action = ''] = JOB_PATH.exec(path) ?? [];
    if (!id) throw refuse('接口不存在', 404);
    const job = jobs.get(id);
    const jobAnswer = jobRoutes[`${method} ${action}`];
    if (jobAnswer) return jobAnswer(id, body);
    if (LOCKED.includes(job.state)) throw refuse('任务已锁定，先核对执行记录');
    throw refuse('方法不支持', 405);
  }

  const { get, inTurn, openWork } = jobs;
  return {
    ...operations,
    get,
    inTurn,
    openWork,
    invoke,
    route,
    prepare: (source, filling) => fillJob(service, source, filling),
    freezeSource: async id => sources.freeze(jobs.get(id), await readDraft(service, jobs.get(id))),
    async previewSkuCopy(id, rules) {
      const job = jobs.get(id);
      if (job.state !== 'bind_ready' || !job.bind_ready || job.run_started)
        throw refuse('任务尚未准备好身份绑定');
      return sources.previewPrefixSuffix(job, await readDraft(service, job), rules);
    },
    prepareValidationSource: sources.prepareValidation,
    validationSourceStatus: sources.validationStatus,
  };
}

/** What can't be stored now is made good by the job's next reader, and by the next start. */
async function putInOrder(jobs: Jobs, root: string, job: ListingJob): Promise<void> {
  try {
    const folder = job.materials_directory;
    const present = folder && join(materialsRoot(root), basename(folder));
    // The project folder may have been moved.
    if (!job.preparation && folder !== present)
      await changeJob(jobs, job.id, { materials_directory: present });
    await settleAbandoned(jobs, job.id);
  } catch {}
}

/** An image delivery that broke off is finished first, so that the seller sees what was paid for. */
function openJob(service: Service, id: string): Promise<JobView> {
  const { state, preparation } = service.jobs.get(id);
  if (state === 'needs_reconcile' && preparation?.pending_receipt) {
    return service.preparation.handle('GET', `${PREPARATION_PATH}/${id}`, {}) as Promise<JobView>;
  }
  return viewJob(service, id);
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
