import { EDITABLE_JOB_STATES, type ListingJob } from '../../contract/products/listing-jobs.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { createTurns } from '../../platform/turns.ts';
import type { JobStore } from './job-store.ts';
import { Unanswered } from './time-limit.ts';

/** Reads and changes the listing jobs. */
export interface Jobs {
  /** The job as it was last stored, also while somebody works on it. Fails when there is no such job. */
  get(id: string): ListingJob;
  find(id: string): ListingJob | undefined;
  all(): readonly ListingJob[];
  /** Works on a job while nobody else can change it. The job doesn't have to exist yet. */
  inTurn<T>(id: string, work: (save: Save) => Promise<T>): Promise<T>;
  /** Does work for a job without taking its turn, so that others can change the job meanwhile. */
  outsideTurns(id: string, work: () => Promise<void>): Promise<void>;
  /** Waits for an answer without a time limit. `giveUpAnswer` can end the wait. */
  awaitAnswer<T>(id: string, answer: Promise<T>): Promise<T>;
  /** Ends this wait with an error, if there is one. An answer that comes later is ignored. */
  giveUpAnswer(id: string, reason: Error): void;
  /** The ids of the jobs that somebody is working on. */
  idsInWork(): ReadonlySet<string>;
  /** How many operations have to end before the program may end. Those that wait in `awaitAnswer` don't count. */
  openWork(): number;
}

/** Waits until the changes are safely on disk, and returns the changed job. */
export type Save = (changes: Partial<ListingJob>) => Promise<ListingJob>;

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

  /** When an answer didn't come in time, the caller may be gone. So a job that can still be edited stores the error. */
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
    outsideTurns: counted,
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
    idsInWork: () => new Set(works.values()),
    openWork: () => works.size - openAnswers.size,
  };
}

/** Changes a job between two steps of work that is done outside its turns. */
export function changeJob(jobs: Jobs, id: string, changes: Partial<ListingJob>): Promise<ListingJob> {
  return jobs.inTurn(id, save => save(changes));
}

/** Stores the error in the job and throws it. If it can't be stored, the next reader of the job changes its state. */
export async function failWith(
  save: Save,
  error: unknown,
  changes: Partial<ListingJob> = {},
): Promise<never> {
  await save({ ...changes, error: messageOf(error) }).catch(() => {});
  throw error;
}

export function requireEditable({ state }: ListingJob): void {
  if (!EDITABLE_JOB_STATES.includes(state)) throw refuse('任务已锁定，先核对执行记录');
}
