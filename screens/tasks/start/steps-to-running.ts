import { localDay } from '../../../contract/days.ts';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { RUN_CANCELLED, RUN_PUBLISHED } from '../../../contract/runs.ts';
import { SUBMITTED_UNCLEAR } from '../../../contract/task-phases.ts';
import type {
  ListingTaskRow,
  PrecheckResult,
  RunReply,
  RunRequest,
  TaskApprovals,
  TaskExecutionStatus,
  TaskSelection,
  ValidationReply,
} from '../../../contract/tasks.ts';
import type { Question } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import {
  type HandoffProgress,
  type HandoffState,
  handoffTaskKeys,
  type TakenHandoff,
} from '../../kit/task-handoff.ts';
import { handoffTasksActive, resolveHandoffTasks } from './handoff-tasks.ts';
import { approveDuplicates, approvePrecheck, restartCancelled } from './questions.ts';
import { validationAllowsStart } from './starts-without-asking.ts';

/** Tasks that will be started together. */
export interface PendingStart {
  taskKeys: readonly string[];
  storeIds: readonly string[];
  /** YYYY-MM-DD */
  publishDate: string;
  /** The number of their products. */
  tasks: number;
  /** Said in the start dialog when a store would have two listings with the same title. */
  twins?: Question;
  /** Lets products be published a second time. */
  duplicateApproval?: string;
}

/**
 * A start, from the hand-off or the start dialog until its tasks are running. It is plain data: `step` is the next
 * thing to do, and `nextStart` takes its result. Only the steps `run` and `restart` send tasks. Each of them is done
 * once, or a second time when the seller agrees.
 */
export interface Start {
  /** Sent with every command of this start. An answer with another id belongs to another start. */
  id: string;
  handoff: TakenHandoff | null;
  request: PendingStart;
  state: HandoffState;
  progress: HandoffProgress;
  /** Null when nothing more will be done. */
  step: Step | null;
  /** The executions have shown that its tasks are running. */
  acknowledged: boolean;
  /** The results of its tasks, when all of them have ended. Null as long as nobody has told them. */
  ended: Record<'published' | 'failed' | 'unclear', number> | null;
}

export type Step =
  /** Reads the day's tasks and the product again. */
  | { do: 'load'; handoff: TakenHandoff }
  | { do: 'precheck'; handoff: TakenHandoff; payload: StartSelection }
  | { do: 'approve'; handoff: TakenHandoff; payload: StartSelection & TaskApprovals }
  /** Reads the product and the tasks once more, because some minutes may have passed. */
  | { do: 'recheck'; handoff: TakenHandoff }
  /** Makes sure that nobody else starts this hand-off. */
  | { do: 'claim'; handoff: TakenHandoff }
  | { do: 'run' | 'restart'; payload: RunRequest }
  | { do: 'ask'; question: Question; agreed: Step };

type StartSelection = TaskSelection & { start_request_id: string };

/** The data of the day that a start needs. */
export interface LoadedDay {
  today: string;
  /** The stores that can be published to. Only the step `load` reads them. */
  storeIds?: readonly string[];
  draft: Draft;
  rows: readonly ListingTaskRow[];
  live: readonly TaskExecutionStatus[];
}

/** The result of each step. */
interface Answers {
  load: LoadedDay;
  precheck: ValidationReply;
  approve: ValidationReply;
  recheck: LoadedDay;
  claim: boolean;
  run: RunReply;
  restart: RunReply;
  ask: boolean;
}

export type StepAnswer = Answers[keyof Answers];

type StepOf<S extends Step['do']> = Extract<Step, { do: S }>;

const AFTER: { [S in Step['do']]: (start: Start, answer: Answers[S], step: StepOf<S>) => Start } = {
  load: afterLoad,
  precheck: afterPrecheck,
  approve: afterApproval,
  recheck: afterRecheck,
  claim: afterClaim,
  run: afterRun,
  restart: afterRun,
  ask: afterQuestion,
};

export function startOfHandoff(handoff: TakenHandoff): Start {
  return { ...sentHandoff(handoff), state: 'consumed', step: { do: 'load', handoff } };
}

/** A start of an earlier visit. Its tasks may still be running. */
export function sentHandoff(handoff: TakenHandoff): Start {
  const { request_id, store_ids, publish_date, state, progress = {} } = handoff;
  const taskKeys = handoffTaskKeys(handoff);
  const request = { taskKeys, storeIds: store_ids, publishDate: publish_date, tasks: 1 };
  return { id: request_id, handoff, request, state, progress, ...NOTHING_YET };
}

export function startOfSelection(request: PendingStart, id: string): Start {
  return send({ id, handoff: null, request, state: 'starting', progress: {}, ...NOTHING_YET });
}

/** Continues a start with the answer to its step. */
export function nextStart(start: Start, answer: StepAnswer): Start {
  const { step } = start;
  if (!step) return start;
  const after = AFTER[step.do] as (start: Start, answer: StepAnswer, step: Step) => Start;
  try {
    return after(start, answer, step);
  } catch (failure) {
    return blocked(start, userErrorText(failure));
  }
}

/** Ends a start after a step has failed. The tasks may have arrived all the same, so they are never sent again. */
export function failedStart(start: Start, failure: unknown): Start {
  if (!start.step) return start;
  const reason = userErrorText(failure);
  if (!isStarting(start)) return blocked(start, reason);
  return end(start, start.acknowledged ? 'started' : 'uncertain', reason);
}

/** Ends a start before its next step, because the seller has left the page and wouldn't see it. */
export function interruptedStart(start: Start): Start {
  return start.step === null ? start : end(start, 'cancelled', LEFT);
}

/** Ends a start that was sent in an earlier visit. Nobody waits for its answer any more. */
export function unansweredStart(start: Start): Start {
  return start.state === 'starting' ? end(start, 'uncertain', FORGOTTEN) : start;
}

/** A start has arrived when one of its tasks is running, even without an answer, or after one that denied it. */
export function seenStart(start: Start, live: readonly TaskExecutionStatus[]): Start {
  const own = executionsOf(start, live);
  const ended = own.length > 0 && own.every(({ execution_live }) => !execution_live);
  // The answer has told the same.
  if (start.ended && (ended || start.acknowledged)) return start;
  if (!ended && !own.some(({ run_started }) => run_started)) return start;
  // Nothing is in doubt any more.
  const seen: Start = start.acknowledged
    ? start
    : {
        ...start,
        acknowledged: true,
        ended: null,
        state: 'started',
        progress: { ...start.progress, reason: '' },
      };
  if (!ended || (start.step && !isSending(start.step))) return seen;
  // When a task has a new schedule, the result of this start is in `last_run`.
  const results = own.map(({ status, last_run }) => ({ status: last_run?.result ?? status }));
  return { ...seen, step: null, ended: endingOf(results) };
}

export function executionsOf(start: Start, live: readonly TaskExecutionStatus[]): TaskExecutionStatus[] {
  return live.filter(
    ({ start_request_id, task_key }) =>
      start_request_id === start.id && start.request.taskKeys.includes(task_key),
  );
}

/** Whether the tasks are being sent, or the last question before that is open. */
export function isStarting({ step }: Start): boolean {
  return isSending(step?.do === 'ask' ? step.agreed : step);
}

const NOTHING_YET = { step: null, acknowledged: false, ended: null };

const FORGOTTEN = '离开页面时还没有收到启动结果，请核对各店铺的进度';
const RETURNED = '已返回修改，未启动任务。';
const LEFT = '离开上架任务时启动还没有完成，没有任务开始运行';
const STORE_GONE = '有目标店铺已停用，或已不在店铺列表中';
const ACTIVE = '这个商品还有任务没结束或待确认，请先核对';
const DAY_OVER = '已经到了新的一天，请核对后手动启动';
const NOT_PASSED = '预检结果未全部通过，请检查商品资料';
const STILL_NOT_PASSED = '确认后预检还是没有通过，请核对商品资料';
const NOT_CONFIRMED = '任务未确认进入实际运行，请核对校验结果或已完成状态';

function afterLoad(start: Start, day: LoadedDay, { handoff }: StepOf<'load'>): Start {
  if (!handoff.store_ids.every(store => day.storeIds?.includes(store))) return blocked(start, STORE_GONE);
  const request = resolveHandoffTasks(handoff, day.draft, day.rows, day.live);
  const loaded: Start = { ...start, request, progress: { ...start.progress, synced: true } };
  // After a day the seller may have changed their mind.
  const fresh = localDay(new Date(handoff.created_at)) === day.today;
  if (handoff.publish_date !== day.today || !fresh) return end(loaded, 'selection_only');
  if (request.taskKeys.length === 0) return end(loaded, 'already_published');
  if (handoffTasksActive(request, day.rows, day.live)) return blocked(loaded, ACTIVE);
  return { ...loaded, step: { do: 'precheck', handoff, payload: selectionOf(loaded) } };
}

function afterPrecheck(start: Start, reply: ValidationReply, { handoff }: StepOf<'precheck'>): Start {
  const { taskKeys } = start.request;
  if (validationAllowsStart(reply, taskKeys)) return { ...start, step: { do: 'recheck', handoff } };

  const approvable = reply.results.filter(isApprovable);
  const complete = taskKeys.every(key => reply.results.some(({ task_key }) => task_key === key));
  const refused = reply.results.some(({ ok, requires_confirmation }) => !ok && !requires_confirmation);
  if (!complete || refused || (approvable.length === 0 && !reply.duplicate_pending))
    return blocked(start, reply.error || errorsOf(reply.results) || NOT_PASSED);

  const { duplicate_token } = reply;
  const payload: StartSelection & TaskApprovals = {
    ...selectionOf(start),
    ...(approvable.length > 0 && {
      approve_duplicates: true,
      approve_low_prices: true,
      approval_fingerprints: Object.fromEntries(
        reply.results.map(({ task_key, fingerprint }) => [task_key, fingerprint]),
      ),
    }),
    ...(duplicate_token && { duplicate_approval: duplicate_token }),
  };
  const request = { ...start.request, duplicateApproval: duplicate_token };
  const agreed = { do: 'approve', handoff, payload } as const;
  return askFirst({ ...start, request }, approvePrecheck(approvable, reply), agreed);
}

function afterApproval(start: Start, reply: ValidationReply, { handoff }: StepOf<'approve'>): Start {
  if (!validationAllowsStart(reply, start.request.taskKeys))
    return blocked(start, reply.error || STILL_NOT_PASSED);
  return { ...start, state: 'consumed', step: { do: 'recheck', handoff } };
}

function afterRecheck(start: Start, day: LoadedDay, { handoff }: StepOf<'recheck'>): Start {
  const { duplicateApproval } = start.request;
  const request = { ...resolveHandoffTasks(handoff, day.draft, day.rows, day.live), duplicateApproval };
  const checked: Start = { ...start, request, progress: { ...start.progress, validated: true } };
  if (handoffTasksActive(request, day.rows, day.live)) return blocked(checked, ACTIVE);
  if (request.taskKeys.length === 0) return end(checked, 'already_published');
  if (handoff.publish_date !== day.today) return blocked(checked, DAY_OVER);
  return { ...checked, step: { do: 'claim', handoff } };
}

function afterClaim(start: Start, claimed: boolean): Start {
  return claimed ? send({ ...start, state: 'starting' }) : { ...start, step: null };
}

function afterRun(start: Start, reply: RunReply): Start {
  if (reply.duplicate_pending) {
    const duplicate_approval = reply.duplicate_token;
    const agreed = { do: 'run', payload: { ...runRequest(start), duplicate_approval } } as const;
    return askFirst(start, approveDuplicates(reply.error), agreed);
  }
  if (reply.confirmation_required && reply.confirmation_kind === 'restart') {
    const agreed = { do: 'restart', payload: { ...runRequest(start), restart_confirmed: true } } as const;
    return askFirst(start, restartCancelled(reply.message), agreed);
  }
  const { start_request_id, run_started, results = [], error } = reply;
  // A refusal may have no id. It belongs to this start unless it names another one.
  const foreign = Boolean(start_request_id) && start_request_id !== start.id;
  const told = !foreign && results.length > 0;
  const ended: Start = { ...start, step: null, ended: told ? endingOf(results) : null };
  if (start.acknowledged || (start_request_id === start.id && run_started))
    return { ...ended, acknowledged: true, state: 'started' };
  if (foreign) return end(ended, 'unconfirmed', NOT_CONFIRMED);
  // The seller has stopped the tasks before their first step.
  if (results.length > 0 && results.every(({ status }) => status === RUN_CANCELLED))
    return end(ended, 'cancelled');
  const failed = results.filter(({ ok }) => ok === false);
  const errors = failed.map(result => userErrorText(result.error || result.status)).join('\n');
  return end(ended, 'unconfirmed', errors || userErrorText(error) || NOT_CONFIRMED);
}

function afterQuestion(start: Start, agrees: boolean, { agreed }: StepOf<'ask'>): Start {
  if (!agrees) return end(start, 'cancelled', agreed.do === 'approve' ? RETURNED : undefined);
  return { ...start, step: agreed, state: isSending(agreed) ? 'starting' : start.state };
}

/** Without an answer to the question, nothing is started. */
function askFirst(start: Start, question: Question, agreed: Step): Start {
  return { ...start, state: 'needs_confirmation', step: { do: 'ask', question, agreed } };
}

function send(start: Start): Start {
  return { ...start, step: { do: 'run', payload: runRequest(start) } };
}

function selectionOf({ id, request }: Start): StartSelection {
  const { taskKeys, storeIds, publishDate } = request;
  return {
    task_keys: [...taskKeys],
    store_ids: [...storeIds],
    publish_date: publishDate,
    start_request_id: id,
  };
}

function runRequest(start: Start): RunRequest {
  const { duplicateApproval } = start.request;
  return {
    ...selectionOf(start),
    restart_confirmed: false,
    ...(duplicateApproval && { duplicate_approval: duplicateApproval }),
  };
}

function isSending(step: Step | null): boolean {
  return step?.do === 'run' || step?.do === 'restart';
}

/** Tasks that the seller has stopped haven't failed. */
function endingOf(tasks: readonly { status: string }[]): Start['ended'] {
  const words = Map.groupBy(tasks, ({ status }) => (SUBMITTED_UNCLEAR.includes(status) ? 'unclear' : status));
  const count = (word: string) => words.get(word)?.length ?? 0;
  const [published, unclear] = [count(RUN_PUBLISHED), count('unclear')];
  return { published, unclear, failed: tasks.length - published - unclear - count(RUN_CANCELLED) };
}

function end(start: Start, state: HandoffState, reason?: string): Start {
  return { ...start, state, step: null, progress: reason ? { ...start.progress, reason } : start.progress };
}

function blocked(start: Start, reason: string): Start {
  return end(start, 'blocked', reason);
}

/** Only warnings are left, and the seller can approve them. */
function isApprovable({ requires_confirmation, warnings, warnings_approved }: PrecheckResult): boolean {
  return requires_confirmation || (warnings.length > 0 && !warnings_approved);
}

function errorsOf(results: readonly PrecheckResult[]): string {
  return results
    .filter(({ ok }) => !ok)
    .map(({ error }) => error)
    .filter(Boolean)
    .join('；');
}
