import { message } from 'antd';
import type { RoundAction, RoundContent } from '../../../contract/rounds/actions.ts';
import type {
  CleanupSummary,
  MultiLinkExecution,
  MultiLinkSettlement,
  MultiLinkTaskRow,
  StartMode,
} from '../../../contract/rounds/publishing.ts';
import type { Ask } from '../../kit/actions/index.ts';
import { userErrorText } from '../../kit/error-text.ts';
import { type Followed, followedState } from '../../kit/followed-state.ts';
import { keepEqual } from '../../kit/keep-equal.ts';
import { inTurn } from '../../kit/only-newest.ts';
import { startPolling } from '../../kit/polling.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { READ_LIMIT, SAVE_LIMIT } from '../../kit/time-limit.ts';
import { isTypingTaken } from '../../kit/unsaved-texts.ts';
import { sendAction } from '../send-action.ts';
import { closeRun, readClosedRuns } from './closed-runs.ts';
import { chosenStart, findUnclear, type TickedRounds } from './links-to-start.ts';
import { inOrder } from './row-order.ts';
import { createStarts } from './starts.ts';

export interface RoundsTableState extends TickedRounds {
  /** The ids of the rounds, as they stand below each other. */
  order: readonly string[];
  /** What has become of links that were on their way when the program ended, until the seller has read it. */
  cleanup: CleanupSummary | null;
  /** Why the last read has failed. What was read before stays. */
  readFailure: string;
  /** The rounds whose links are shown. */
  unfolded: readonly string[];
  /** For a planned start, YYYY-MM-DDTHH:mm. Empty for none. */
  startTime: string;
  /** What is being started. */
  starting: StartMode | null;
  /** The last action of the seller, when it has failed. It stays until the next one. */
  failure: { action: string; reason: string } | null;
  /** The link in a store whose result the seller settles. */
  settling: { plan_id: string; execution_id: string } | null;
  /** When the runs have ended whose results the seller has closed, by round. */
  closedRuns: Readonly<Record<string, string>>;
  /** The round that is shown in place of the table. */
  openRound: { planId: string; parentRecordId: string } | null;
  /** The round to which the seller is led. Empty for none. */
  wanted: string;
}

/**
 * The rounds of a day, and what the seller does with them. Nothing here throws: the state tells what has failed.
 */
export interface RoundsTable extends Followed<RoundsTableState> {
  /** Follows the rounds while the seller looks at them. Returns the function that ends this. */
  open(): () => void;
  read(): Promise<void>;
  /** Reads them, and puts first what needs the seller. */
  refresh(): Promise<void>;
  change(part: Partial<Pick<RoundsTableState, 'startTime' | 'settling' | 'openRound' | 'wanted'>>): void;
  /** Shows the table with a round that the seller wants to publish or settle next, and ticks it. */
  leadToStart(planId: string): Promise<void>;
  tick(planId: string, isTicked: boolean): void;
  chooseLink(planId: string, linkId: string, isChosen: boolean): void;
  unfold(planId: string, isUnfolded: boolean): void;
  closeLastRun(planId: string): void;
  closeCleanup(): void;
  /** Publishes what is ticked in these stores, now or at the chosen time. */
  start(mode: StartMode, storeIds: readonly string[]): Promise<void>;
  retry(execution: MultiLinkExecution): Promise<void>;
  pause(row: MultiLinkTaskRow, isPaused: boolean): Promise<void>;
  cancel(row: MultiLinkTaskRow): Promise<void>;
  /** Answers why it has failed. Empty when it hasn't. */
  settle(settlement: MultiLinkSettlement): Promise<string>;
}

/** Outlasts the page: a link that the seller doesn't want isn't published because they were elsewhere. */
let lastLeftOut: TickedRounds['leftOut'] = {};
const QUIET_MS = 5000;
/** While links are on their way. */
const BUSY_MS = 2000;
const ACTION_LIMIT = { unanswered: '结果未知：这一步可能已经完成。请看列表有没有变化，没有再点一次。' };

export function createRoundsTable(taskDate: string, ask: Ask): RoundsTable {
  const { state, subscribe, change } = followedState<RoundsTableState>({
    rounds: null,
    order: [],
    cleanup: null,
    readFailure: '',
    ticked: [],
    unfolded: [],
    startTime: '',
    starting: null,
    failure: null,
    settling: null,
    openRound: null,
    wanted: '',
    closedRuns: readClosedRuns(),
    leftOut: lastLeftOut,
  });
  const reads = inTurn();
  const starts = createStarts(ask);
  let isOpen = false;
  /** Whether it can be started, the next read tells. */
  let next = '';
  /** The next read may put the rounds into another order. */
  let ordersAnew = false;

  async function read(): Promise<void> {
    const counts = reads.begin();
    try {
      const { rows, cleanup_summary = null } = await sendAction(
        'v2_task_list',
        { publish_date: taskDate },
        READ_LIMIT,
      );
      if (!counts()) return;
      takeOver(rows);
      change({ cleanup: keepEqual(state().cleanup, cleanup_summary) });
    } catch (failure) {
      if (counts()) change({ readFailure: userErrorText(failure) });
    }
  }

  function takeOver(rows: readonly MultiLinkTaskRow[]): void {
    const before = state();
    const rounds = keepEqual(before.rounds ?? {}, Object.fromEntries(rows.map(row => [row.plan_id, row])));
    const isHere = (id: string) => rounds[id] !== undefined;
    change({
      rounds,
      order: keepEqual(before.order, inOrder(rows, ordersAnew ? [] : before.order)),
      ticked: keepEqual(
        before.ticked,
        before.ticked.filter(id => rounds[id]?.startable),
      ),
      unfolded: keepEqual(before.unfolded, before.unfolded.filter(isHere)),
      settling: findUnclear(rounds, before.settling) ? before.settling : null,
      readFailure: '',
    });
    ordersAnew = false;
    const nextRound = rounds[next];
    if (nextRound) change({ wanted: next });
    if (nextRound?.startable) {
      // Such as the one from which it was copied: together, they would bring the product into a store twice.
      untick(rows.filter(({ record_id }) => record_id === nextRound.record_id).map(({ plan_id }) => plan_id));
      tick(next, true);
    }
    // The buttons for that are below the row.
    if (nextRound?.state === 'failed' || nextRound?.state === 'uncertain') unfold(next, true);
    next = '';
    const begun = starts.findBegun(rows);
    if (begun.length === 0) return;
    untick(begun);
    change({ failure: null });
  }

  /** Links that the seller doesn't want stay left out: nobody would see that a new tick has taken them in again. */
  function tick(planId: string, isTicked: boolean): void {
    change({ ticked: withEntry(state().ticked, planId, isTicked) });
  }

  function unfold(planId: string, isUnfolded: boolean): void {
    change({ unfolded: withEntry(state().unfolded, planId, isUnfolded) });
  }

  /** What was started isn't ticked any more. */
  function untick(planIds: readonly string[]): void {
    change({ ticked: state().ticked.filter(id => !planIds.includes(id)) });
  }

  /** Also when the seller has gone elsewhere meanwhile. */
  function fail(action: string, failure: unknown): void {
    change({ failure: { action, reason: userErrorText(failure) } });
    if (!isOpen) tellFailure(failure);
  }

  async function act<A extends RoundAction>(
    name: string,
    action: A,
    content: RoundContent<A>,
  ): Promise<void> {
    change({ failure: null });
    await sendAction(action, content, ACTION_LIMIT).catch(failure => fail(name, failure));
    // It may have been done all the same.
    await read();
  }

  return {
    state,
    subscribe,
    change,
    read,
    refresh() {
      ordersAnew = true;
      return read();
    },

    open() {
      isOpen = true;
      const end = startPolling({ everyMs: () => (isBusy(state()) ? BUSY_MS : QUIET_MS), read });
      return () => {
        isOpen = false;
        end();
      };
    },

    tick,

    async leadToStart(planId) {
      next = planId;
      // Their answers may not have the round yet.
      reads.dropOpen();
      change({ openRound: null });
      await read();
    },

    chooseLink(planId, linkId, isChosen) {
      const { leftOut } = state();
      lastLeftOut = { ...leftOut, [planId]: withEntry(leftOut[planId] ?? [], linkId, !isChosen) };
      change({ leftOut: lastLeftOut });
    },

    unfold,

    closeLastRun(planId) {
      const { at = '' } = state().rounds?.[planId]?.last_run ?? {};
      change({ closedRuns: closeRun(planId, at) });
    },

    /** When that isn't stored, the notice comes once more. Nothing is lost. */
    closeCleanup() {
      // Their answers still have the notice.
      reads.dropOpen();
      change({ cleanup: null });
      sendAction('v2_cleanup_ack', {}, SAVE_LIMIT).catch(() => {});
    },

    async start(mode, storeIds) {
      if (state().starting || !isTypingTaken()) return;
      const { startTime } = state();
      const { obstacle, selections, store_record_ids } = chosenStart(state(), storeIds);
      const missing = obstacle || (mode === '定时' && !startTime ? '请先填写定时启动时间' : '');
      if (missing) return void message.warning(missing);
      change({ starting: mode, failure: null });
      const scheduled_at = mode === '定时' ? new Date(startTime).toISOString() : null;
      try {
        const outcome = await starts.start({ selections, store_record_ids, mode, scheduled_at });
        if (outcome === 'started') {
          untick(selections.map(({ plan_id }) => plan_id));
          if (mode === '定时') change({ startTime: '' });
        } else if (outcome) {
          const { source, copy } = outcome;
          tick(source, false);
          const parentRecordId = state().rounds?.[source]?.record_id ?? '';
          change({ openRound: { planId: copy, parentRecordId } });
        }
      } catch (failure) {
        fail('启动', failure);
      }
      change({ starting: null });
      await read();
    },

    retry: ({ task_id, execution_id }) => act('重试', 'v2_task_retry', { task_id, execution_id }),
    pause: ({ latest_task }, isPaused) =>
      act(isPaused ? '暂停' : '继续', isPaused ? 'v2_task_pause' : 'v2_task_resume', {
        task_id: latest_task?.task_id ?? '',
      }),
    cancel: ({ latest_task }) => act('取消', 'v2_task_cancel', { task_id: latest_task?.task_id ?? '' }),

    async settle(settlement) {
      change({ failure: null });
      const failure = await sendAction('v2_task_reconcile', settlement, SAVE_LIMIT).then(
        () => '',
        userErrorText,
      );
      // When only the answer was lost, the list knows it, and nothing is left to settle.
      await read();
      return failure;
    },
  };
}

/** The same ids with this one at the end, or without it. */
function withEntry(ids: readonly string[], entry: string, isIn: boolean): string[] {
  const others = ids.filter(id => id !== entry);
  return isIn ? [...others, entry] : others;
}

function isBusy({ rounds }: RoundsTableState): boolean {
  return Object.values(rounds ?? {}).some(({ state }) => state === 'running' || state === 'generating');
}
