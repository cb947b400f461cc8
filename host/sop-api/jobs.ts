import { EDITABLE_JOB_STATES, type JobState, type ListingJob } from '../../contract/jobs.ts';
import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { createTurns } from '../../platform/turns.ts';
import type { JobStore } from './job-store.ts';
import { Unanswered } from './time-limit.ts';

/** The jobs as the service's operations read and change them. */
export interface Jobs {
  /** As it was last safely stored, whoever works on it at the moment. Fails when there is no such job. */
  get(id: string): ListingJob;
  find(id: string): ListingJob | undefined;
  all(): readonly ListingJob[];
  /** Works on a job that nobody else changes meanwhile. Whatever has an id has its turns, a job yet to be made too. */
  inTurn<T>(id: string, work: (save: Save) => Promise<T>): Promise<T>;
  /** Does a job's work that goes on beside its turns. */
  besideTurns(id: string, work: () => Promise<void>): Promise<void>;
  /** Waits for an answer that may take any time, unless somebody finds out that it is lost. */
  awaitAnswer<T>(id: string, answer: Promise<T>): Promise<T>;
  /** Ends that wait, if there is one, with the reason. Should the answer come all the same, nobody hears it. */
  giveUpAnswer(id: string, reason: Error): void;
  /** The jobs that something is being done for. */
  underWay(): ReadonlySet<string>;
  /** How many things are being done that aren't only a wait for such an answer. */
  openWork(): number;
}

/** Settles once the changes are safely on disk; answers with the job as it is then. */
export type Save = (changes: Partial<ListingJob>) => Promise<ListingJob>;

/** No job rests in one of these. */
const STEPS: readonly JobState[] = ['creating', 'importing', 'executing'];
const ANSWER_PATIENCE = 60_000;

export function createJobs(store: JobStore): Jobs {
  const inTurn = createTurns();
  const works = new Map<object, string>();
  const openAnswers = new Map<string, (reason: Error) => void>();

  function get(id: string): ListingJob {
    const job = store.read(id);
    if (!job) throw refuse('接入任务不存在', 404);
    return job;
  }

  async function counted<T>(id: string, work: () => Promise<T>): Promise<T> {
    works.set(work, id);
    try {
      return await work();
    } finally {
      works.delete(work);
    }
  }

  /** Where nobody answered, a job that may still be edited says so, for a caller that has gone away meanwhile. */
  async function attempt<T>(id: string, work: (save: Save) => Promise<T>): Promise<T> {
    const save = saving(id);
    try {
      return await work(save);
    } catch (error) {
      const job = store.read(id);
      const editable = job && EDITABLE_JOB_STATES.includes(job.state);
      if (editable && error instanceof Unanswered) await failWith(save, error, { state: 'editing' });
      throw error;
    }
  }

  const saving =
    (id: string): Save =>
    async changes => {
      await store.write({ ...(store.read(id) as ListingJob), ...changes });
      return get(id);
    };

  return {
    get,
    find: store.read,
    all: store.readAll,
    inTurn: (id, work) => counted(id, () => inTurn(id, () => attempt(id, work))),
    besideTurns: counted,
    async awaitAnswer(id, answer) {
      const lost = Promise.withResolvers<never>();
      openAnswers.set(id, lost.reject);
      try {
        return await Promise.race([answer, lost.promise]);
      } finally {
        openAnswers.delete(id);
      }
    },
    giveUpAnswer: (id, reason) => openAnswers.get(id)?.(reason),
    underWay: () => new Set(works.values()),
    openWork: () => works.size - openAnswers.size,
  };
}

/** Changes a job between two steps of something that goes on beside its turns. */
export function changeJob(jobs: Jobs, id: string, changes: Partial<ListingJob>): Promise<ListingJob> {
  return jobs.inTurn(id, save => save(changes));
}

/**
 * Has a person look at a job whose step broke off, be it with the program or with a store that couldn't be written.
 * How far the step came, nobody knows.
 */
export async function settleAbandoned(jobs: Jobs, id: string): Promise<void> {
  if (!STEPS.includes(jobs.get(id).state) || jobs.underWay().has(id)) return;
  await changeJob(jobs, id, {
    state: 'needs_reconcile',
    error: '进程中断，先核对原记录；禁止自动重提',
  });
}

/** Gives up the answer to a run whose stores have long finished. A person looks at what they say. */
export function giveUpOverdueRun(jobs: Jobs, id: string, runtime: TaskExecutionStatus[]): void {
  const latest = Date.now() - ANSWER_PATIENCE;
  const over = runtime.length > 0 && runtime.every(task => Date.parse(task.batch_finished_at) < latest);
  if (over) jobs.giveUpAnswer(id, refuse('店铺已执行完，但没有收到执行结果，请核对逐店状态'));
}

/** Notes what went wrong, and fails with it. A note that can't be stored is made good by the job's next reader. */
export async function failWith(
  save: Save,
  error: unknown,
  changes: Partial<ListingJob> = {},
): Promise<never> {
  await save({ ...changes, error: messageOf(error) }).catch(() => {});
  throw error;
}

/** Nothing leads from a job that has once reached for the outside to a second record or publication. */
export function hasReachedOut({ record_id, bind_pending, commit_started }: ListingJob): boolean {
  return Boolean(record_id || bind_pending || commit_started);
}

export function requireEditable({ state }: ListingJob): void {
  if (!EDITABLE_JOB_STATES.includes(state)) throw refuse('任务已锁定，先核对执行记录');
}
