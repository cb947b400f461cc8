/*
 * Builds what callers see of listing jobs: one job in full, a full list that can be answered again
 * from memory, and a light list of rows. A full read settles the job first, then fetches its draft
 * and task states, gives up an overdue run, refreshes the publication and merges the results. That
 * order matters, as later steps work with what the earlier ones left. Reading a single job lets an
 * error through, whereas the full list turns it into a row.
 */
import type { Draft } from '../../contract/drafts.ts';
import { type JobView, type ListingJob, mayHaveRecord } from '../../contract/jobs.ts';
import { DRAFT_GONE } from '../../contract/phrases.ts';
import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import { messageOf } from '../../platform/failure.ts';
import { frozen } from '../../platform/frozen.ts';
import { fingerprint } from './fingerprint.ts';
import { giveUpOverdueRun, settleInterrupted } from './jobs.ts';
import { refreshPublication } from './publication.ts';
import type { Service } from './service.ts';

/** A job with its current draft and the state of its tasks. */
export async function viewJob(service: Service, id: string): Promise<JobView> {
  return readView(service, id, () => taskStatuses(service));
}

/** Answers a list again as long as neither the drafts nor the jobs have changed and nothing is under way. */
export function createJobList(service: Service): () => Promise<readonly JobView[]> {
  // The last answer, with the two things it depends on. `jobs` is compared by identity, so a
  // different array counts as a change even if its contents are equal.
  let kept: { fingerprint: string; jobs: readonly ListingJob[]; rows: readonly JobView[] } | undefined;

  return async () => {
    const jobs = service.jobs.all();
    // Taken before the rows are read, so that a draft that changes meanwhile shows up as a
    // different second fingerprint.
    const before = await fingerprint(service.root);
    if (kept && kept.fingerprint === before && kept.jobs === jobs) return kept.rows;

    let asked: Promise<TaskExecutionStatus[]> | undefined;
    // The first job with tasks sends `tasks.status`, and the other rows of this pass await the
    // same promise. If it rejects, it does so for each row that awaits it.
    const statuses = () => {
      asked ??= taskStatuses(service);
      return asked;
    };
    const rows = await Promise.all(jobs.map(job => readRow(service, job, statuses)));
    // An unreadable row may succeed next time, and a task's state can change without touching
    // drafts or jobs, so neither may be kept.
    const current = rows.every(row => !row.record_read_error && !isLive(row));
    kept = undefined;
    // A falsy fingerprint is never kept. Both comparisons are repeated because the awaits above
    // leave time for changes; the rows are then still returned, but the next call reads again.
    if (before && current && (await fingerprint(service.root)) === before && service.jobs.all() === jobs) {
      kept = { fingerprint: before, jobs, rows: frozen(rows) };
    }
    return rows;
  };
}

/** What a list shows of the jobs. It doesn't grow with what is known about their products. */
export async function listRows({ jobs, invoke }: Service): Promise<readonly JobView[]> {
  const drafts = await invoke('builder.list');
  // One `builder.list` call gives the titles for all rows, so no draft is fetched by itself.
  const titles = new Map(drafts.map(({ id, title }) => [id, title]));
  return jobs.all().map(({ id, external_request_id, code, state, error, builder_id = '', preparation }) => {
    const title = titles.get(builder_id);
    const { name, revision, status, operation_plan: plan, image_plans } = preparation ?? {};
    return {
      id,
      external_request_id,
      code,
      state,
      error,
      form: title === undefined ? null : { title },
      ...(preparation && {
        preparation: {
          ...{ name, revision, status },
          ...(plan && { operation_plan: { state: plan.state } }),
          ...(image_plans && {
            image_plans: image_plans.map(
              ({ image_plan_id, product_id, plan_name, created_at, updated_at }) => ({
                ...{ image_plan_id, product_id, plan_name, created_at, updated_at },
                product_name: name,
              }),
            ),
          }),
        },
      }),
    };
  });
}

/** Called only for jobs that have tasks. */
type Statuses = () => Promise<TaskExecutionStatus[]>;

async function taskStatuses({ invoke }: Service): Promise<TaskExecutionStatus[]> {
  const statuses = await invoke('tasks.status');
  // An answer that isn't a list counts as no tasks.
  return Array.isArray(statuses) ? statuses : [];
}

async function readView(service: Service, id: string, statuses: Statuses): Promise<JobView> {
  const { jobs, invoke } = service;
  // Must come before `jobs.get`, so that the draft id and task keys used below are those of the
  // settled job.
  await settleInterrupted(jobs, id);
  const before = jobs.get(id);
  const { builder_id, task_keys = [] } = before;
  // `draft` ends up as the draft, as undefined when the job names none, or as null when it is gone
  // but the job may still be shown. Only null sets `missing_builder_record`.
  const [draft, running] = await Promise.all([
    builder_id
      ? invoke('builder.get', { id: builder_id }).catch(error => withoutDraft(before, error))
      : undefined,
    task_keys.length > 0 ? statuses() : [],
  ]);
  // The answer isn't limited to this job, so its own tasks are picked out before an overdue run is
  // judged by them.
  const runtime = running.filter(({ task_key }) => task_keys.includes(task_key));
  giveUpOverdueRun(jobs, id, runtime);
  const job = await refreshPublication(service, id);
  const missing_builder_record = draft === null || undefined;
  const shown = job.preparation ? await service.preparation.view(job, draft ?? null) : job;
  // The draft's fields come after `shown` and replace its `form`, `revision` and `assets`, even
  // with undefined when there is no draft.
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

/** When a job can't be read, its row says so. The other rows don't change. */
async function readRow(service: Service, job: ListingJob, statuses: Statuses): Promise<JobView> {
  try {
    return await readView(service, job.id, statuses);
  } catch (error) {
    // Only the row says `failed`; nothing is written to the stored job here.
    const row = { ...job, form: null, assets: [], state: 'failed' as const };
    // A deleted draft is a definite answer, so this row has no `record_read_error` and doesn't
    // stop the list from being kept.
    if (messageOf(error) === DRAFT_GONE) {
      return {
        ...row,
        preparation: undefined,
        error: `填写记录 ${job.builder_id} 已不存在`,
        missing_builder_record: true,
      };
    }
    return { ...row, error: '任务资料暂时无法读取，请刷新重试', record_read_error: true };
  }
}

/**
 * Queued and paused tasks count as live too. Rows built in the `catch` of `readRow` add no
 * `runtime`, hence the default.
 */
function isLive({ state, runtime = [] }: JobView): boolean {
  return state === 'executing' || runtime.some(({ is_live, queued, paused }) => is_live || queued || paused);
}
