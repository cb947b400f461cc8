/*
 * Deletes records of the assistant and its tasks, but looks first for work that still uses them.
 * Without such work they go at once. Otherwise the caller is told what is running, and only a
 * request that says stop ends it and removes the records after a short delay. Waiting requests are
 * remembered by their digest, so repeating a request reports on it instead of starting it twice.
 */
import type { RecordDeletion, RecordKind, RecordsClearing, RecordsReply } from '../../contract/assistant.ts';
import { count, requiredText } from '../../contract/payload.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { isTaskRunning, readTasks, removeTask, stopTask } from '../commander.ts';
import { refuse, unknownCommand } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { readJobs, removeJob, removeRun, stopWriting, writingJob } from './agreed-changes.ts';
import { answeringSession, stopAnswer } from './chat.ts';
import { forgetProduct, forgetProducts } from './remembered.ts';
import { readMessages, readSessions, removeAttachment, removeMessage, removeSession } from './sessions.ts';

type Request = RecordDeletion | RecordsClearing;

/** Work on what is to be deleted. */
interface Work {
  /** What the assistant does, in words. */
  message: string;
  /** Undefined when it can't be stopped. */
  stop?(): void;
}

type Removal = (id: string, sidecar: Sidecar, request: RecordDeletion) => void;

const REMOVALS: Record<RecordKind, Removal> = {
  plan: (id, { records }) => removeTask(records, id),
  product: (id, { records }) => forgetProduct(records, id),
  current_product: (id, { records }) => forgetProduct(records, id),
  session: (id, sidecar) => removeSessions(new Set([id]), sidecar),
  message: removeMessage,
  // One id can stand for several attachments, so this removal also needs the index from the
  // request.
  attachment: (id, sidecar, request) => removeAttachment(id, count(request, 'index', 0), sidecar),
  job: (id, { records }) => removeJob(records, id),
  run: (id, { records }) => removeRun(records, id),
};

/** Stopped work takes a moment to end. Then its records go. */
const STEPS_TO_END = 2;

/** Deletions that wait for the end of stopped work. */
const pending = new Set<string>();

/**
 * True from the stopping of work until its delayed removal begins, for whichever request that was.
 */
export function isDeleting(): boolean {
  return pending.size > 0;
}

/** Deletes records, or says what still works on them. The same request again asks how far it is. */
export function deleteRecords({ stop, ...request }: Request, sidecar: Sidecar): RecordsReply {
  if (request.action === 'clear' && !request.confirmed) throw refuse('请先确认清空', 'not_confirmed');
  // Stop is taken out before the digest is made, so the request counts as the same one with or
  // without it.
  const key = canonicalDigest(request);
  // Keeps a repeated request from stopping the work again and setting a second timer.
  if (pending.has(key)) return { pending: true };
  const works = worksOn(request, sidecar);
  if (works.length === 0) {
    remove(request, sidecar);
    return { done: true };
  }
  const message = works.map(work => work.message).join('，');
  // One work that can't be stopped holds up the whole request. This comes before any stopping, so
  // the others aren't ended in vain.
  if (works.some(work => !work.stop)) return { not_done: true, message };
  if (!stop) return { running: true, message };
  for (const work of works) work.stop?.();
  // The key goes in only after the stops: if one of them throws, the request isn't left waiting
  // for a removal that never comes.
  pending.add(key);
  setTimeout(() => {
    // Taken out before the removal, so that a failed one doesn't leave the request pending for
    // good.
    pending.delete(key);
    try {
      sidecar.records.change(() => remove(request, sidecar));
    } catch (error) {
      // The next question tries again.
      console.error(error);
    }
  }, STEPS_TO_END * sidecar.script().step_ms);
  return { pending: true };
}

function worksOn(request: Request, sidecar: Sidecar): Work[] {
  const { records } = sidecar;
  // Clearing means everything. A deletion means only the record whose kind and id both match.
  const isMeant = (kind: RecordKind, id: string) =>
    request.action === 'clear' || (request.kind === kind && request.id === id);
  const works = readTasks(records)
    .filter(task => isTaskRunning(task) && isMeant('plan', task.id))
    .map((task): Work => {
      const stop = () => stopTask(task, records);
      // A task that is updating gets no stop property at all, and its absence is what marks the
      // work as unstoppable.
      return { message: `正在执行“${task.title}”`, ...(task.state !== 'updating' && { stop }) };
    });
  const job = writingJob(records);
  // A job can be reached in three ways: by its own id, or by the id of its session, which its run
  // has too.
  if (job && (isMeant('job', job.id) || isMeant('run', job.session_id) || isMeant('session', job.session_id)))
    works.push({ message: `正在${job.label}，已写入的内容会保留`, stop: () => stopWriting(job, sidecar) });
  const session = answeringSession();
  // Deleting a single message doesn't count as touching the answer. Only its session or a clearing
  // does.
  if (session && isMeant('session', session)) works.push({ message: '正在回答你的指令', stop: stopAnswer });
  return works;
}

function remove(request: Request, sidecar: Sidecar): void {
  const { records } = sidecar;
  if (request.action === 'delete') {
    const removal = REMOVALS[request.kind];
    // The kind comes from a request and may be none of the known ones, whatever its type says.
    if (!removal) throw unknownCommand('agent.records');
    return void removal(requiredText(request, 'id'), sidecar, request);
  }
  for (const { id } of readTasks(records)) removeTask(records, id);
  // Messages, jobs and runs go along with their sessions. Tasks and products belong to no session
  // here and are removed separately.
  removeSessions(new Set(readSessions(records).map(({ id }) => id)), sidecar);
  forgetProducts(records);
}

/** With all that was said and done in them. */
function removeSessions(ids: ReadonlySet<string>, sidecar: Sidecar): void {
  const { records } = sidecar;
  // Goes through the messages once and picks by the set, instead of searching them again for each
  // session.
  for (const { id, session_id } of readMessages(records)) if (ids.has(session_id)) removeMessage(id, sidecar);
  for (const { id, session_id } of readJobs(records)) if (ids.has(session_id)) removeJob(records, id);
  for (const id of ids) {
    // A run is stored under the id of its session, so no search is needed.
    removeRun(records, id);
    removeSession(records, id);
  }
}
