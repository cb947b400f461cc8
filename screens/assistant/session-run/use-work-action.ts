/*
 * Sends the seller's commands for a job or for the run and tells the view whether one is under way
 * or has failed. Writing, discarding and resuming share one routine, which races the command's
 * answer against the state of the assistant: whichever first shows success counts. The state is
 * then read again before the next action is let in.
 */
import { useRef, useState } from 'react';
import type { AssistantJob, JobStatus, SessionWork } from '../../../contract/assistant.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { userErrorText } from '../../kit/error-text.ts';
import type { Assistant } from '../assistant.ts';
import { useAssistant } from '../assistant-context.ts';

/** What the seller does with a job or with the run. One after the other: a double click does nothing twice. */
export interface WorkAction {
  working: boolean;
  /** Why the last one has failed. */
  failure: string;
  write(job: AssistantJob): Promise<void>;
  discard(job: AssistantJob): Promise<void>;
  resume(): Promise<void>;
}

const UNANSWERED = { unanswered: '软件没有回应。请先看任务的状态，再决定是否继续。' };

/** `onDone` is called when it has worked. */
export function useWorkAction(onDone: () => void): WorkAction {
  const assistant = useAssistant();
  const [working, setWorking] = useState(false);
  const [failure, setFailure] = useState('');
  // A ref, because a second click can come before React has rendered with `working` set; its
  // handler would still see the old state.
  const open = useRef(false);

  async function act(send: () => Promise<void>, isDone: (work: SessionWork) => boolean): Promise<void> {
    if (open.current) return;
    open.current = true;
    setWorking(true);
    setFailure('');
    // Subscribed before the command goes out, so that a change that comes ahead of the answer
    // isn't missed.
    const seen = whenSeen(assistant, isDone);
    try {
      await Promise.race([send(), seen.promise]);
      onDone();
    } catch (error) {
      setFailure(userErrorText(error));
    }
    seen.end();
    await assistant.read();
    open.current = false;
    setWorking(false);
  }

  return {
    working,
    failure,
    write: job =>
      act(
        () => invokeInBackground('agent.work.execute', shownJob(job, assistant), UNANSWERED),
        ({ jobs }) => {
          // A repeated write may show no new status, so `retry_started` turning from empty to set
          // counts as well. A job that is no longer in the list counts as neither.
          const present = jobs.find(({ id }) => id === job.id);
          return (
            hasTurned(job, present, '写入中', '已完成') || (!job.retry_started && !!present?.retry_started)
          );
        },
      ),
    discard: job =>
      act(
        () => invokeInBackground('agent.work.cancel', shownJob(job, assistant), UNANSWERED),
        ({ jobs }) =>
          hasTurned(
            job,
            jobs.find(({ id }) => id === job.id),
            '已取消',
          ),
      ),
    resume: () =>
      act(
        () => invokeInBackground('agent.resume', { session_id: sessionOf(assistant) }, UNANSWERED),
        ({ run }) => run?.status === '进行中' || run?.status === '已完成',
      ),
  };
}

/** The answer can be lost. Then the list tells that it has worked. */
function whenSeen({ state, subscribe }: Assistant, isDone: (work: SessionWork) => boolean) {
  // This promise never rejects. While the state shows no success it stays pending, and the command
  // alone decides the race.
  const { promise, resolve } = Promise.withResolvers<void>();
  const end = subscribe(() => {
    if (isDone(state().work)) resolve();
  });
  return { promise, end };
}

function hasTurned(
  before: AssistantJob,
  present: AssistantJob | undefined,
  ...statuses: JobStatus[]
): boolean {
  // Compared with the job as it was at the click: one that was 写入中 already and still is has not
  // turned, while 写入中 to 已完成 has.
  return present !== undefined && present.status !== before.status && statuses.includes(present.status);
}

function shownJob({ session_id, id, revision, digest }: AssistantJob, assistant: Assistant) {
  // Revision and digest are those of the job that was clicked, even if the state holds a newer one
  // by now.
  return { session_id: session_id || sessionOf(assistant), id, revision, digest };
}

function sessionOf(assistant: Assistant): string {
  return assistant.state().session?.id ?? '';
}
