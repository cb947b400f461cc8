import { message } from 'antd';
import { localDay } from '../../../contract/days.ts';
import { byTask, groupByProduct } from '../../../contract/task-phases.ts';
import type { RunReply, ValidationReply } from '../../../contract/tasks.ts';
import type { Question } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { questionAboutTwins } from '../../kit/listed-already.ts';
import { same } from '../../kit/merge-changes.ts';
import {
  archiveTaskHandoff,
  consumeTaskHandoff,
  type HandoffState,
  isTaken,
  readLatestTaskHandoff,
  readTaskHandoff,
  type TakenHandoff,
  updateTaskHandoff,
} from '../../kit/task-handoff.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { NO_LIMIT, READ_LIMIT, SERVICE_READ_LIMIT } from '../../kit/time-limit.ts';
import { isTypingTaken } from '../../kit/unsaved-texts.ts';
import { missingTasks } from '../allowed-actions.ts';
import type { BoardState, TaskBoard } from '../board/index.ts';
import { storeShortLabel } from '../store-lines.ts';
import { handoffNotice, reportEnding } from './handoff-notices.ts';
import { stoppedStart } from './questions.ts';
import {
  executionsOf,
  failedStart,
  interruptedStart,
  isStarting,
  type LoadedDay,
  nextStart,
  type PendingStart,
  type Start,
  type Step,
  type StepAnswer,
  seenStart,
  sentHandoff,
  startOfHandoff,
  startOfSelection,
  unansweredStart,
} from './steps-to-running.ts';

type StartBoard = Pick<
  TaskBoard,
  'state' | 'change' | 'subscribe' | 'shown' | 'ask' | 'openDraft' | 'reloadLiveStatus' | 'retryReads'
>;

/** Starts tasks for the seller, and the product that the listing builder has handed over. */
export interface Starts {
  autoStartHandoff(): Promise<void>;
  openStartDialog(): Promise<void>;
  /** Starts the tasks that the dialog shows. */
  startTasks(): Promise<void>;
  end(): void;
}

/** What a step has changed. */
type Continue = (now: Start) => Start;

/** After this time, the executions show a start that has arrived. */
const ARRIVAL_MS = 60_000;
const NOT_ARRIVED = '结果未知：任务可能已经启动。请查看各店铺进度，核对后再启动';

export function createStarts(board: StartBoard): Starts {
  const { state, change, shown, ask } = board;
  /** The latest start of this visit. */
  let current: Start | null = null;
  /** Resolved when the executions show that all tasks of the start have ended. Its answer may never come. */
  let over = Promise.withResolvers<Continue>();

  const end = board.subscribe(() => {
    if (!current) return;
    const { step } = current;
    const seen = seenStart(current, Object.values(state().liveStatus));
    if (seen === current) return;
    show(seen);
    if (!seen.ended) return;
    if (step) over.resolve(start => start);
    else tellEnding(seen);
  });

  /** Shows the new state of a start. */
  function show(start: Start): void {
    const before = current;
    current = start;
    const { handoff, step, acknowledged, ended, progress } = start;
    if (handoff) updateTaskHandoff(handoff, start.state, progress);
    if (acknowledged && !before?.acknowledged && !ended)
      void message.success('任务已开始运行，可在任务列表和运行记录查看进度');
    const answered = handoff !== null || acknowledged || start.state === 'cancelled';
    const failed = step === null && !answered;
    change({
      startInFlight: isStarting(start),
      startUnclear: isStarting(start) && !acknowledged,
      autoStartPending: handoff !== null && step !== null && !isStarting(start),
      startError: (failed && progress.reason) || '',
      // The dialog says why. It opens again when the seller has closed it meanwhile.
      ...(answered ? { pendingStart: null } : failed && { pendingStart: start.request }),
      ...(handoff && {
        handoffNotice: handoffNotice(start, localDay(new Date())),
        latestHandoff: readLatestTaskHandoff(),
      }),
    });
  }

  /** Carries out one step after the other until none is left. */
  async function carryOut(start: Start): Promise<void> {
    show(start);
    while (current?.step) {
      if (!shown()) {
        show(interruptedStart(current));
        return void message.warning(current.progress.reason);
      }
      const { step, handoff } = current;
      over = Promise.withResolvers();
      const outcome = carryOutStep(step, handoff).then<Continue, Continue>(
        answer => now => nextStart(now, answer),
        // Once its tasks are running, the executions show how they end, also without an answer.
        failure => (current?.acknowledged ? over.promise : now => failedStart(now, failure)),
      );
      const next = await Promise.race([outcome, over.promise]);
      show(next(current));
      // The seller may start something else while this message is shown.
      if (!current.step) return report(current, step);
    }
  }

  async function carryOutStep(step: Step, handoff: TakenHandoff | null): Promise<StepAnswer> {
    switch (step.do) {
      case 'load':
        return loadDay(step.handoff);
      case 'recheck':
        return readDay(step.handoff);
      case 'precheck':
        return showChecks(await invokeInBackground('tasks.precheck', step.payload, SERVICE_READ_LIMIT));
      case 'approve':
        return showChecks(await invokeInBackground('tasks.validate', step.payload, SERVICE_READ_LIMIT));
      case 'claim':
        return claim(step.handoff);
      case 'run': {
        // The answer comes when all tasks have ended.
        const reply = invokeInBackground('tasks.run', step.payload, NO_LIMIT);
        if (handoff) archiveTaskHandoff(handoff);
        return onceArrived(reply);
      }
      case 'restart':
        return onceArrived(invokeInBackground('tasks.restart', step.payload, NO_LIMIT));
      case 'ask':
        return ask(step.question);
    }
  }

  /** Waits for the answer to a start. Fails when no execution shows the start: then it has never arrived. */
  async function onceArrived(reply: Promise<RunReply>): Promise<RunReply> {
    const lost = Promise.withResolvers<never>();
    const timer = setInterval(async () => {
      // The page was closed. The next visit reads the state of the tasks again.
      if (!shown()) return clearInterval(timer);
      await board.reloadLiveStatus().catch(() => {});
      const live = Object.values(state().liveStatus);
      if (current && executionsOf(current, live).length === 0) lost.reject(new Error(NOT_ARRIVED));
    }, ARRIVAL_MS);
    return Promise.race([reply, lost.promise]).finally(() => clearInterval(timer));
  }

  /** Reads the task table of the hand-off's day again, and opens the page of the list with its product. */
  async function loadDay(handoff: TakenHandoff): Promise<LoadedDay> {
    const { publish_date } = handoff;
    const table = await invokeInBackground(
      'tasks.sync',
      { publish_date, select_stores: true },
      SERVICE_READ_LIMIT,
    );
    const storeIds = table.store_options.map(({ record_id }) => record_id);
    const day = await readDay(handoff);
    const { visibleRows, pageSize } = state();
    const place = visibleRows.indexOf(handoff.product_record_id);
    if (place >= 0) change({ currentPage: Math.floor(place / pageSize) + 1 });
    return { ...day, storeIds };
  }

  /** The board shows the day, the product and the stores of the hand-off until its start is sent. */
  async function readDay({ publish_date, item_id }: TakenHandoff): Promise<LoadedDay> {
    const [rows, draft, live] = await Promise.all([
      invokeInBackground('tasks.list', { publish_date }, READ_LIMIT),
      invokeInBackground('builder.get', { id: item_id }, READ_LIMIT),
      invokeInBackground('tasks.status', {}, READ_LIMIT),
    ]);
    change({ taskRows: rows, liveStatus: byTask(live), liveStatusRead: true });
    return { today: localDay(new Date()), rows, draft, live };
  }

  function showChecks(reply: ValidationReply): ValidationReply {
    change({ precheckResults: { ...state().precheckResults, ...byTask(reply.results) } });
    return reply;
  }

  /** Tells the seller how a start has ended, and opens the page on which they can correct something. */
  async function report(start: Start, last: Step): Promise<void> {
    const { state, handoff, acknowledged, progress } = start;
    const { reason = '' } = progress;
    if (last.do === 'run' || last.do === 'restart') {
      // Otherwise the dialog or the card of the hand-off says it.
      if (reason && (acknowledged || !shown())) tellFailure(reason);
      if (!reason) tellEnding(start);
      await board.reloadLiveStatus().catch(() => {});
    } else if (handoff && shown()) {
      // The polling has waited for the hand-off.
      if (!board.state().taskRows) void board.retryReads();
      const declined = last.do === 'ask' && last.agreed.do === 'approve';
      // The listing replaces this page and the notice on it. It can't be changed any more.
      if (declined) void message.info(`${reason}要改资料，请点“复制为新商品”。`);
      if (declined || (state === 'blocked' && (await ask(stoppedStart(reason)))))
        await board.openDraft(handoff.item_id);
    }
  }

  return {
    async autoStartHandoff() {
      const handoff = consumeTaskHandoff();
      if (handoff) return carryOut(startOfHandoff(handoff));
      const latest = readLatestTaskHandoff();
      if (!isTaken(latest)) return;
      // An unfinished start of an earlier visit isn't continued. But its tasks may still be running.
      if (latest.state === 'consumed' || latest.state === 'needs_confirmation')
        show(interruptedStart(startOfHandoff(latest)));
      else if (AWAITED.includes(latest.state)) {
        current = sentHandoff(latest);
        await board.reloadLiveStatus().catch(() => {});
        if (current?.id === latest.request_id) show(unansweredStart(current));
      }
    },
    async openStartDialog() {
      if (!isTypingTaken()) return;
      const { startInFlight, taskListBusy, taskDate } = state();
      if (startInFlight || taskListBusy) return;
      const missing = missingTasks(state());
      if (missing) return void message.warning(missing);
      if (taskDate > localDay(new Date())) return void message.warning('还没到发布日期，请使用“定时启动”');
      await openAfterTwins(board, twins => {
        if (!shown() || state().startInFlight) return;
        current = null;
        change({ startError: '', pendingStart: { ...selectedStart(state()), twins } });
      });
    },
    async startTasks() {
      const { pendingStart, startInFlight } = state();
      if (pendingStart && !startInFlight) await carryOut(startOfSelection(pendingStart, crypto.randomUUID()));
    },
    end,
  };
}

/** The open tasks of the selected products in the target stores. */
export function selectedStart({ startTaskKeys, taskRows, taskDate }: BoardState): PendingStart {
  const tasks = taskRows?.filter(({ task_key }) => startTaskKeys.includes(task_key)) ?? [];
  return {
    taskKeys: startTaskKeys,
    storeIds: [...new Set(tasks.map(task => task.store_record_id))],
    publishDate: taskDate,
    tasks: new Set(tasks.map(task => task.record_id)).size,
  };
}

/**
 * Opens a dialog about the selected tasks, with what to say about products that their stores have already as other listings. It
 * stays closed when the seller has selected others meanwhile.
 */
export async function openAfterTwins(
  { state }: Pick<TaskBoard, 'state'>,
  open: (twins: Question | undefined) => void,
): Promise<void> {
  const { startTaskKeys, taskRows } = state();
  const tasks = taskRows?.filter(({ task_key }) => startTaskKeys.includes(task_key)) ?? [];
  const products = groupByProduct(tasks).map(({ 商品编码, 商品标题, items }) => ({
    code: 商品编码,
    title: 商品标题 ?? '',
    stores: items.map(storeShortLabel),
  }));
  try {
    const twins = await questionAboutTwins(products);
    if (same(state().startTaskKeys, startTaskKeys)) open(twins);
  } catch (failure) {
    tellFailure(failure);
  }
}

/** The start whose end the seller was told last. */
let toldEnd = '';

/** A page that was left waits for the same end as the one that was opened after it. Only the first of them tells it. */
function tellEnding({ id, ended }: Start): void {
  if (!ended || id === toldEnd) return;
  toldEnd = id;
  reportEnding(ended);
}

/** The states of a start that may or may not have arrived. */
const AWAITED: readonly HandoffState[] = ['starting', 'unconfirmed', 'uncertain'];

/** Starts only the hand-off that was taken over, and only once. */
function claim(handoff: TakenHandoff): boolean {
  const stored = readTaskHandoff();
  const own = stored?.request_id === handoff.request_id && stored.state === 'consumed';
  return own && updateTaskHandoff(handoff, 'starting');
}
