import type { JobState } from '../../contract/products/listing-jobs.ts';
import type { TaskExecutionStatus } from '../../contract/tasks.ts';
import { refuse } from '../../platform/refusal.ts';
import { changeJob, type Jobs } from './jobs.ts';

/** A job has these states only while somebody works on it. */
const STEPS: readonly JobState[] = ['creating', 'importing', 'executing'];
/** How long the answer to a run may take after its last store has finished. */
const RUN_ANSWER_LIMIT_MS = 60_000;

/**
 * Lets a job wait for a person when its step was interrupted: the program ended, or the job couldn't be stored. Nobody
 * knows how much of the step was done.
 */
export async function settleInterrupted(jobs: Jobs, id: string): Promise<void> {
  if (!STEPS.includes(jobs.get(id).state) || jobs.idsInWork().has(id)) return;
  await changeJob(jobs, id, {
    state: 'needs_reconcile',
    error: '进程中断，先核对原记录；禁止自动重提',
  });
}

/** Stops waiting for the answer to a run when all its stores finished long ago. A person then checks the stores. */
export function giveUpOverdueRun(jobs: Jobs, id: string, runtime: TaskExecutionStatus[]): void {
  const latest = Date.now() - RUN_ANSWER_LIMIT_MS;
  const over = runtime.length > 0 && runtime.every(task => Date.parse(task.batch_finished_at) < latest);
  if (over) jobs.giveUpAnswer(id, refuse('店铺已执行完，但没有收到执行结果，请核对逐店状态'));
}
