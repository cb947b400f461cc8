import type { ListedImagePlan } from '../../contract/images/saved-plans.ts';
import type { Draft } from '../../contract/listings/drafts.ts';
import { type JobView, type ListingJob, mayHaveRecord } from '../../contract/products/listing-jobs.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { DRAFT_GONE } from '../../contract/recognized-messages.ts';
import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import { messageOf } from '../../platform/failure.ts';
import { refreshPublication } from './confirm-published.ts';
import { giveUpOverdueRun, settleInterrupted } from './interrupted-jobs.ts';
import type { Service } from './service.ts';
import { Unanswered } from './time-limit.ts';

/** A job with its current draft and the state of its tasks. */
export async function viewJob(service: Service, id: string): Promise<JobView> {
  return readView(service, id, () => taskStatuses(service));
}

/** Reads one job after the other. A list of whole products would fill the memory, and keep everybody else waiting. */
export async function* readJobs(service: Service): AsyncGenerator<JobView> {
  const { jobs } = service;
  let asked: Promise<TaskExecutionStatus[]> | undefined;
  const statuses = () => {
    asked ??= taskStatuses(service);
    return asked;
  };
  let silence: unknown;
  for (const { id } of jobs.all()) {
    const view = silence ? Promise.reject(silence) : readView(service, id, statuses);
    yield await view.catch(error => {
      // Each of the other jobs would wait as long for its answer.
      if (error instanceof Unanswered) silence = error;
      return unreadRow(storedJob(service, id), error);
    });
  }
}

/** The same all at once. */
export async function listJobs(service: Service): Promise<JobView[]> {
  const views: JobView[] = [];
  for await (const view of readJobs(service)) views.push(view);
  return views;
}

/** What a list shows of the jobs. It doesn't grow with what is known about their products. */
export async function listRows({ jobs, invoke }: Service): Promise<readonly JobView[]> {
  const drafts = await invoke('builder.list');
  const titles = new Map(drafts.map(({ id, title }) => [id, title]));
  return jobs.all().map(({ id, external_request_id, code, state, error, builder_id = '', preparation }) => {
    const title = titles.get(builder_id);
    const form = title === undefined ? null : { title };
    const row: JobView = { id, external_request_id, code, state, error, form };
    if (preparation) row.preparation = listedParts(preparation);
    // The page of this draft leads to the plan's page, which publishes it.
    if (preparation?.operation_plan?.adopted_version?.product_plan_only) row.builder_id = builder_id;
    return row;
  });
}

type ListedProduct = PreparationRecord<ListedImagePlan>;

function listedParts({
  name,
  revision,
  status,
  operation_plan: plan,
  image_plans,
}: PreparationRecord): ListedProduct {
  const listed: ListedProduct = { name, revision, status };
  if (plan) listed.operation_plan = { state: plan.state };
  if (image_plans)
    listed.image_plans = image_plans.map(
      ({ image_plan_id, product_id, plan_name, created_at, updated_at }): ListedImagePlan => {
        return { image_plan_id, product_id, plan_name, created_at, updated_at, product_name: name };
      },
    );
  return listed;
}

/** Called only for jobs that have tasks. */
type Statuses = () => Promise<TaskExecutionStatus[]>;

async function taskStatuses({ invoke }: Service): Promise<TaskExecutionStatus[]> {
  const statuses = await invoke('tasks.status');
  return Array.isArray(statuses) ? statuses : [];
}

async function readView(service: Service, id: string, statuses: Statuses): Promise<JobView> {
  const { jobs, invoke } = service;
  await settleInterrupted(jobs, id);
  const before = jobs.get(id);
  const { builder_id, task_keys = [] } = before;
  const [draft, running] = await Promise.all([
    builder_id
      ? invoke('builder.get', { id: builder_id }).catch(error => withoutDraft(before, error))
      : undefined,
    task_keys.length > 0 ? statuses() : [],
  ]);
  const runtime = running.filter(({ task_key }) => task_keys.includes(task_key));
  giveUpOverdueRun(jobs, id, runtime);
  const job = await refreshPublication(service, id);
  const missing_builder_record = draft === null || undefined;
  const shown = job.preparation ? await service.preparation.view(job, draft ?? null) : job;
  return { ...shown, ...draftOf(draft), runtime, missing_builder_record };
}

/** A deleted draft is an error, unless the job may have a product record. Then the job is shown without its draft. */
function withoutDraft(job: ListingJob, error: unknown): null {
  if (mayHaveRecord(job) && messageOf(error) === DRAFT_GONE) return null;
  throw error;
}

function draftOf(draft: Draft | null | undefined): Pick<JobView, 'form' | 'revision' | 'assets'> {
  return { form: draft?.form, revision: draft?.revision, assets: draft?.assets };
}

/** All that is stored of a job, unless just the large parts of its product are what can't be read. */
function storedJob({ jobs, preparation }: Service, id: string): ListingJob {
  try {
    return preparation.jobs.get(id);
  } catch {
    return jobs.get(id);
  }
}

/**
 * The row of a job that can't be read. It keeps the job's state: a client that took a published listing for a failed one
 * would publish it again.
 */
function unreadRow({ packed_parts: _, ...job }: ListingJob, error: unknown): JobView {
  const row: JobView = { ...job, form: null, assets: [] };
  if (messageOf(error) !== DRAFT_GONE)
    return { ...row, error: '这个商品的资料暂时读不了，请稍后再试', record_read_error: true };
  return {
    ...row,
    preparation: undefined,
    error: `填写记录 ${job.builder_id} 已不存在`,
    missing_builder_record: true,
  };
}
