import { isDeepStrictEqual } from 'node:util';
import type {
  AssistantJob,
  AssistantRun,
  JobOperation,
  JobStatus,
  SessionWork,
  ShownJob,
} from '../../contract/assistant.ts';
import { requiredText } from '../../contract/payload.ts';
import { MODEL_BUSY } from '../../contract/recognized-messages.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { timestamp } from '../clock.ts';
import { changeInBackground, type Kind, type Records } from '../database.ts';
import { notFound, refuse, revisionConflict } from '../refusal.ts';
import type { Answers, Sidecar } from '../sidecar.ts';
import { presentValue, writeValue } from './store-groups.ts';

export const workCommands = {
  'agent.work.list': readWork,
  'agent.work.execute': (shown, sidecar) => begin(shownJob(shown, sidecar), sidecar),
  'agent.work.cancel': cancelJob,
  'agent.resume': resumeRun,
} satisfies Answers;

/** An operation, with the store that it changes. */
export interface StoredOperation extends JobOperation {
  store_record_id: string;
}

export interface StoredJob extends AssistantJob {
  operations: StoredOperation[];
  /** What its run is called. */
  label: string;
}

/** What a new job says. */
export type Proposal = Pick<StoredJob, 'title' | 'label' | 'operations'> &
  Pick<AssistantJob['context'], 'summary' | 'summary_detail'>;

const JOBS: Kind<StoredJob> = { name: 'assistant_jobs' };
/** The id of the job that was begun last in each session. */
const BEGUN: Kind<string> = { name: 'assistant_begun' };

const PROPOSED = '待写入';
const WRITING = '写入中';
const WRITTEN = '已完成';
const IN_DOUBT = '待核验';
/** Somebody has changed the same value meanwhile. */
const LEFT_ALONE = '已跳过';

const CAN_BEGIN = [PROPOSED, IN_DOUBT, '失败'];
/** Nobody can go on with the run of any other job. */
const RUN_STATUS: Partial<Record<JobStatus, AssistantRun['status']>> = {
  写入中: '进行中',
  待核验: '待核验',
  已完成: '已完成',
};

/** After the end of the last process, nobody knows whether its last value was written. */
export function prepareJobs({ records }: Sidecar): void {
  records.change(() => {
    for (const job of readJobs(records).filter(({ status }) => status === WRITING)) {
      const open = job.operations.findIndex(({ state }) => state === WRITING);
      const operations = job.operations.with(open, { ...openOperation(job), state: IN_DOUBT });
      saveJob(records, { ...job, status: IN_DOUBT, operations, context: { ...job.context, recovery: true } });
    }
  });
}

/** Newest first. */
export function readJobs(records: Records): readonly StoredJob[] {
  return records.readAll(JOBS).toReversed();
}

function begunJob(records: Records, sessionId: string): StoredJob | undefined {
  return records.read(JOBS, records.read(BEGUN, sessionId) ?? '');
}

/** What the job that was begun last has done. It has the id of its session. */
function readRun(records: Records, id: string): AssistantRun | null {
  const job = begunJob(records, id);
  const status = job && RUN_STATUS[job.status];
  if (!status) return null;
  const { label, operations } = job;
  const done = operations.filter(({ state }) => state === WRITTEN);
  const calls = Object.fromEntries(done.map(({ payload }) => [payload.table, payload.fields]));
  const number = operations.findIndex(({ state }) => state === IN_DOUBT) + 1;
  const error =
    number > 0
      ? `写入时软件关闭了，第 ${number} 家店铺的结果未知。继续后先核对每家店铺，只写入还没有写入的内容。`
      : '';
  return { id, status, label, calls, error };
}

export function removeJob(records: Records, id: string): void {
  records.remove(JOBS, id);
}

export function removeRun(records: Records, sessionId: string): void {
  records.remove(BEGUN, sessionId);
}

/** The job whose values are being written. */
export function writingJob(records: Records): StoredJob | undefined {
  return records.readAll(JOBS).find(({ status }) => status === WRITING);
}

/** What was written already stays. */
export function stopWriting(job: StoredJob, sidecar: Sidecar): void {
  saveJob(sidecar.records, { ...ended(job, '已取消'), finished_at: timestamp(sidecar) });
}

/** Nothing more is written of it. */
function ended(job: StoredJob, status: '已取消' | '已替代'): StoredJob {
  const closed = (operation: StoredOperation) =>
    isOpen(operation) ? { ...operation, state: status } : operation;
  return { ...job, status, operations: job.operations.map(closed) };
}

/** What the assistant has proposed last in this session, as long as the seller has neither agreed nor refused. */
export function openProposal(records: Records, session_id: string): StoredJob | undefined {
  return readJobs(records).find(job => job.session_id === session_id && job.status === PROPOSED);
}

/** Takes the place of the open proposal. */
export function proposeJob(
  { title, label, operations, summary, summary_detail }: Proposal,
  session_id: string,
  { records }: Sidecar,
): void {
  const replaced = openProposal(records, session_id);
  if (replaced) saveJob(records, ended(replaced, '已替代'));
  saveJob(records, {
    id: records.nextId('j'),
    session_id,
    title,
    label,
    operations,
    status: PROPOSED,
    revision: 1,
    digest: canonicalDigest(operations),
    context: { summary, summary_detail },
    retry_started: false,
    recovery_result: '',
    error: '',
    finished_at: '',
  });
}

function readWork(request: { session_id: string }, { records }: Sidecar): SessionWork {
  const session_id = requiredText(request, 'session_id');
  const own = readJobs(records).filter(job => job.session_id === session_id);
  return { jobs: own.map(job => upToDate(job, records)), run: readRun(records, session_id) };
}

/** What the seller is asked to agree to has the present values. When these have changed, it is a new version. */
function upToDate(job: StoredJob, records: Records): StoredJob {
  if (job.status !== PROPOSED) return job;
  const operations = job.operations.map(operation => {
    const before = presentValue(operation, records) ?? operation.before;
    return isDeepStrictEqual(before, operation.before) ? operation : { ...operation, before };
  });
  if (operations.every((operation, index) => operation === job.operations[index])) return job;
  const renewed = { ...job, operations, revision: job.revision + 1, digest: canonicalDigest(operations) };
  saveJob(records, renewed);
  return renewed;
}

/** The job that the seller saw. Refuses when it has changed since. */
function shownJob(shown: ShownJob, { records }: Sidecar): StoredJob {
  const stored = records.read(JOBS, requiredText(shown, 'id'));
  if (!stored) throw notFound();
  const job = upToDate(stored, records);
  if (shown.revision !== job.revision || shown.digest !== job.digest) throw revisionConflict();
  return job;
}

function cancelJob(shown: ShownJob, sidecar: Sidecar): void {
  const job = shownJob(shown, sidecar);
  if (job.status !== PROPOSED) throw refuse('这次写入已经开始或结束，不能放弃', 'state_conflict');
  stopWriting(job, sidecar);
}

function resumeRun(request: { session_id: string }, sidecar: Sidecar): void {
  const job = begunJob(sidecar.records, requiredText(request, 'session_id'));
  if (!job) throw notFound();
  begin(job, sidecar);
}

/** Writes one value after the other, and what is written already not a second time. */
function begin(job: StoredJob, sidecar: Sidecar): void {
  const { records } = sidecar;
  if (!CAN_BEGIN.includes(job.status)) throw refuse('这次写入已经开始或结束', 'state_conflict');
  if (writingJob(records)) throw refuse(MODEL_BUSY, 'busy');
  records.write(BEGUN, job.session_id, job.id);
  const context = { ...job.context, recovery: false };
  const next = { ...job, context, status: WRITING, error: '' } as const;
  saveJob(records, noteNext(next));
  writeLater(job.id, sidecar);
}

function writeLater(id: string, sidecar: Sidecar): void {
  const { records, script } = sidecar;
  setTimeout(() => {
    changeInBackground(records, () => writeNext(id, sidecar));
    const job = records.read(JOBS, id);
    if (job?.status === WRITING) writeLater(id, sidecar);
  }, script().step_ms);
}

function writeNext(id: string, sidecar: Sidecar): void {
  const { records } = sidecar;
  const job = records.read(JOBS, id);
  // Somebody has deleted it meanwhile.
  if (job?.status !== WRITING) return;
  const operation = openOperation(job);
  const settled = { ...operation, ...writeOnce(operation, records) };
  const operations = job.operations.with(job.operations.indexOf(operation), settled);
  const next = noteNext({ ...job, operations });
  if (operations.some(isOpen)) return void saveJob(records, next);
  const left = operations.filter(({ state }) => state === LEFT_ALONE).length;
  const notes = left > 0 ? [`${left} 家店铺后来有别的改动，没有覆盖。`] : [];
  const context = { ...job.context, notes };
  saveJob(records, { ...next, context, status: WRITTEN, finished_at: timestamp(sidecar) });
}

/** Compares first: the value may be there already, or somebody else may have written another one. */
function writeOnce(operation: StoredOperation, records: Records): Pick<JobOperation, 'state' | 'result'> {
  const present = presentValue(operation, records);
  if (!present) return { state: LEFT_ALONE, result: '店铺已不在列表中' };
  if (isDeepStrictEqual(present, operation.payload.fields)) return { state: WRITTEN, result: '已经写入' };
  if (!isDeepStrictEqual(present, operation.before))
    return { state: LEFT_ALONE, result: `后来改成了“${Object.values(present).join('、')}”，没有覆盖` };
  writeValue(operation, records);
  return { state: WRITTEN, result: '' };
}

function isOpen({ state }: JobOperation): boolean {
  return state !== WRITTEN && state !== LEFT_ALONE;
}

function openOperation({ operations }: StoredJob): StoredOperation {
  return operations.find(isOpen) as StoredOperation;
}

/** Notes what is written next, before it is written. */
function noteNext(job: StoredJob): StoredJob {
  const next = openOperation(job);
  const noted = (operation: StoredOperation) =>
    operation === next ? { ...operation, state: WRITING } : operation;
  return { ...job, operations: job.operations.map(noted) };
}

function saveJob(records: Records, job: StoredJob): void {
  records.write(JOBS, job.id, job);
}
