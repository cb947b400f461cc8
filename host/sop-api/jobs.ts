import { EDITABLE_JOB_STATES, type ListingJob } from '../../contract/jobs.ts';
import { createTurns } from '../../platform/turns.ts';
import type { JobStore } from './job-store.ts';
import { refuse } from './refusal.ts';

/** The jobs as the service's operations read and change them. */
export interface Jobs {
  /** As it was last safely stored, whoever works on it at the moment. Fails when there is no such job. */
  get(id: string): ListingJob;
  find(id: string): ListingJob | undefined;
  all(): readonly ListingJob[];
  /** Works on a job that nobody else changes meanwhile. A job that doesn't exist yet has its turns, too. */
  inTurn<T>(id: string, work: (save: Save) => Promise<T>): Promise<T>;
  /** Counts work as open that goes on beside the turns. */
  keepOpen<T>(work: () => Promise<T>): Promise<T>;
  openWork(): number;
}

/** Settles once the changes are safely on disk; answers with the job as it is then. */
export type Save = (changes: Partial<ListingJob>) => Promise<ListingJob>;

export function createJobs(store: JobStore): Jobs {
  const inTurn = createTurns();
  let open = 0;

  function get(id: string): ListingJob {
    const job = store.read(id);
    if (!job) throw refuse('接入任务不存在', 404);
    return job;
  }

  async function keepOpen<T>(work: () => Promise<T>): Promise<T> {
    open += 1;
    try {
      return await work();
    } finally {
      open -= 1;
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
    inTurn: (id, work) => keepOpen(() => inTurn(id, () => work(saving(id)))),
    keepOpen,
    openWork: () => open,
  };
}

/** Changes a job between two steps of something that goes on beside its turns. */
export function changeJob(jobs: Jobs, id: string, changes: Partial<ListingJob>): Promise<ListingJob> {
  return jobs.inTurn(id, save => save(changes));
}

export function requireEditable({ state }: ListingJob): void {
  if (!EDITABLE_JOB_STATES.includes(state)) throw refuse('任务已锁定，先核对执行记录');
}
