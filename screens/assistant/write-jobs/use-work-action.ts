/*
 * Sends the seller's commands for a job or the run and reports whether they worked. Each command
 * goes through act, which lets one through at a time and waits for the answer or for a change in
 * the assistant state that proves the same, whichever comes first. It then reads the state again
 * before it accepts the next command.
 */
import { useRef, useState } from 'react';
import type { AssistantJob, SessionWork } from '../../../contract/assistant.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import type { Assistant } from '../assistant.ts';
import { useAssistant } from '../assistant-context.ts';

/** What the seller does with a job or with the run. One after the other: a double click does nothing twice. */
export interface WorkAction {
  working: boolean;
  /** Why the last one has failed, and its job as the seller saw it. */
  failure: { text: string; job?: AssistantJob } | null;
  /** Each answers whether it has worked. */
  write(job: AssistantJob): Promise<boolean>;
  discard(job: AssistantJob): Promise<boolean>;
  resume(): Promise<boolean>;
}

/**
 * Given to all three commands as the text for a call that gets no answer.
 */
const UNANSWERED = { unanswered: '软件没有回应，结果未知。请先看任务的状态，再决定是否继续。' };

export function useWorkAction(): WorkAction {
  const assistant = useAssistant();
  const [working, setWorking] = useState(false);
  const [failure, setFailure] = useState<WorkAction['failure']>(null);
  // A ref changes at once, whereas working keeps its old value until the next render. A second
  // click before that render would get past a check on the state.
  const open = useRef(false);

  async function act(
    send: () => Promise<void>,
    isDone: (work: SessionWork) => boolean | undefined,
    job?: AssistantJob,
  ): Promise<boolean> {
    // Answers false without touching failure, so the caller doesn't close anything for a click
    // that was ignored.
    if (open.current) return false;
    open.current = true;
    setWorking(true);
    setFailure(null);
    // Subscribes before sending, so that a change which comes during the call isn't missed.
    const seen = whenSeen(assistant, isDone);
    let hasWorked = false;
    try {
      // An error from send ends the race and goes to the catch, unless the state has already shown
      // success. In that case a later error is ignored.
      await Promise.race([send(), seen.promise]);
      hasWorked = true;
    } catch (error) {
      // Keeps the job object itself, because the details compare it by identity.
      setFailure({ text: userErrorText(error), job });
    }
    seen.end();
    // Runs after success and failure alike. The gate opens only afterwards, so the buttons come
    // back with the job as it is now.
    await assistant.read();
    open.current = false;
    setWorking(false);
    return hasWorked;
  }

  return {
    working,
    failure,
    write: job =>
      act(
        () => invokeInBackground('agent.work.execute', shownJob(job, assistant), UNANSWERED),
        work => {
          const present = presentJob(work, job);
          // The status must also differ from the one agreed to. A retry of a job that already was
          // 已完成 doesn't count as begun by its status; there, retry_started going from false to
          // true is the sign.
          const hasBegun = present?.status === '写入中' || present?.status === '已完成';
          return (
            (hasBegun && present.status !== job.status) || (present?.retry_started && !job.retry_started)
          );
        },
        job,
      ),
    discard: job =>
      act(
        () => invokeInBackground('agent.work.cancel', shownJob(job, assistant), UNANSWERED),
        work => presentJob(work, job)?.status === '已取消',
        job,
      ),
    // Passes no job, so its failure has none and doesn't match a job in the details.
    resume: () =>
      act(
        () => invokeInBackground('agent.resume', { session_id: sessionOf(assistant) }, UNANSWERED),
        ({ run }) => run?.status === '进行中' || run?.status === '已完成',
      ),
  };
}

/** The answer can be lost. Then the list tells that it has worked. */
function whenSeen({ state, subscribe }: Assistant, isDone: (work: SessionWork) => boolean | undefined) {
  const { promise, resolve } = Promise.withResolvers<void>();
  // isDone is asked on each notice from the assistant, not at the moment of subscribing. The
  // returned end stops the notices.
  const end = subscribe(() => {
    if (isDone(state().work)) resolve();
  });
  return { promise, end };
}

function presentJob({ jobs }: SessionWork, { id }: AssistantJob): AssistantJob | undefined {
  return jobs.find(job => job.id === id);
}

/**
 * Takes revision and digest from the job the seller was shown, not from the live list, so the
 * command names the content they agreed to. A job without a session falls back to the open one.
 */
function shownJob({ session_id, id, revision, digest }: AssistantJob, assistant: Assistant) {
  return { session_id: session_id || sessionOf(assistant), id, revision, digest };
}

function sessionOf(assistant: Assistant): string {
  return assistant.state().session?.id ?? '';
}
