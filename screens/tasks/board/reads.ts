import type { Payload } from '../../../contract/commands/index.ts';
import { localDay } from '../../../contract/days.ts';
import { asList, asText, isRecord } from '../../../contract/payload.ts';
import { SETUP_REQUIRED_PHRASE } from '../../../contract/recognized-messages.ts';
import { byTask, OPEN_PHASES, type OpenDay } from '../../../contract/task-phases.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { CommandErrorDialog } from '../../kit/command-error-dialog.tsx';
import { userErrorText } from '../../kit/error-text.ts';
import { inTurn } from '../../kit/only-newest.ts';
import { readLatestTaskHandoff } from '../../kit/task-handoff.ts';
import { READ_LIMIT, SERVICE_READ_LIMIT } from '../../kit/time-limit.ts';
import { failureText } from '../../kit/ui-report.ts';
import { isTypingTaken } from '../../kit/unsaved-texts.ts';
import type { FactStore } from './facts.ts';
import { failedForLogin } from './missing-logins.ts';
import type { BoardFacts } from './state.ts';

/** Reads tasks, executions, checks and schedules from the sidecar, and puts them on the board. */
export function createReads({ state, change }: FactStore, shown: () => boolean) {
  const tasks = inOrder('taskReadFailure', change, async () => {
    const [taskRows, precheckResults] = await Promise.all([
      invokeInBackground('tasks.list', { publish_date: state().taskDate }, READ_LIMIT),
      invokeInBackground('tasks.prechecks', {}, READ_LIMIT),
    ]);
    return { taskRows, precheckResults, latestHandoff: readLatestTaskHandoff() };
  });
  const executions = inOrder('liveReadFailure', change, async () => {
    const entries = await invokeInBackground('tasks.status', {}, READ_LIMIT);
    return { liveStatus: byTask(entries), liveStatusRead: true };
  });
  const schedules = inOrder('scheduleReadFailure', change, async () => ({
    taskSchedules: await invokeInBackground('tasks.schedule.list', {}, READ_LIMIT),
  }));

  /** Changes the board only once, when all have answered. */
  async function takeOver(reads: Read[], further?: () => Partial<BoardFacts>): Promise<void> {
    const answers = await Promise.all(reads.map(({ begin }) => begin()));
    change(Object.assign({}, ...answers.map(news => news()), further?.()));
  }

  let readingLogins = false;

  /** The logins of the stores are only needed when a task has failed because of one. */
  async function readLogins(): Promise<void> {
    if (readingLogins || failedForLogin(state()).length === 0) return;
    readingLogins = true;
    const stores = await invokeInBackground('stores.list').catch(() => state().storeLogins ?? []);
    readingLogins = false;
    change({ storeLogins: stores });
  }

  return {
    readTasks: () => takeOver([tasks]),
    async reloadLiveStatus(): Promise<void> {
      await takeOver([executions]);
      // The next read of the executions doesn't wait for these.
      void readLogins();
    },
    /** Reads the checks from before this visit. They don't replace newer ones. */
    async readEarlierChecks(): Promise<void> {
      const earlier = await invokeInBackground('tasks.prechecks', {}, READ_LIMIT);
      change({ precheckResults: { ...earlier, ...state().precheckResults } });
    },
    /** Earlier days are a reminder. Nothing else waits for them. */
    async readOpenDays(): Promise<void> {
      const before = localDay(new Date());
      const answer = await invokeInBackground('tasks.open_days', { before }, READ_LIMIT);
      change({ openDays: usableDays(answer, before) });
    },
    reloadTasks: () => takeOver([tasks, executions]),
    /** After a failure. What can be read is shown, and the board says why the rest can't. */
    retryReads: () => Promise.allSettled([takeOver([tasks]), takeOver([executions])]),
    /** The reads that are still running belong to another day. */
    dropTaskReads: tasks.dropOpen,
    refreshSchedules: () => takeOver([schedules]).catch(() => {}),

    async syncTaskList(): Promise<void> {
      if (!isTypingTaken() || state().taskListBusy) return;
      change({ syncing: true });
      try {
        const { taskDate: publish_date } = state();
        const { stores } = await invokeInBackground(
          'tasks.sync',
          { publish_date, select_stores: true },
          SERVICE_READ_LIMIT,
        );
        const storeIds = new Set(stores.map(({ record_id }) => record_id));
        await takeOver([tasks, executions], () => ({
          chosenStoreIds: state().chosenStoreIds.filter(id => storeIds.has(id)),
          selectedRecordIds: [],
          setupRequired: false,
        }));
      } catch (failure) {
        if (failureText(failure).includes(SETUP_REQUIRED_PHRASE)) change({ setupRequired: true });
        else if (shown()) CommandErrorDialog(failure);
      } finally {
        change({ syncing: false });
      }
    },
  };
}

/** Another sidecar may answer less than the page needs. */
function usableDays(answer: unknown, before: string): OpenDay[] {
  const isDay = ({ publish_date }: Payload) => /^\d{4}-\d{2}-\d{2}$/.test(asText(publish_date));
  const days = asList(answer).filter(isRecord).filter(isDay) as unknown[] as OpenDay[];
  return days.filter(day => day.publish_date < before && OPEN_PHASES.some(phase => Number(day[phase]) > 0));
}

interface Read {
  /**
   * Reads, and resolves to a function that returns the new facts. It returns none when the answer to a later read was
   * already used.
   */
  begin(): Promise<() => Partial<BoardFacts>>;
  /** The answers to the reads that are still running are ignored. */
  dropOpen(): void;
}

type ReadFailure = 'taskReadFailure' | 'liveReadFailure' | 'scheduleReadFailure';

/** For reads that may overlap. After each, its answer or a later one is on the board, or else the reason of its failure. */
function inOrder(
  failureFact: ReadFailure,
  change: FactStore['change'],
  read: () => Promise<Partial<BoardFacts>>,
): Read {
  const reads = inTurn();
  return {
    async begin() {
      const counts = reads.begin();
      const news = await read().catch(failure => {
        if (counts()) change({ [failureFact]: userErrorText(failure) });
        throw failure;
      });
      return () => (counts() ? { ...news, [failureFact]: '' } : {});
    },
    dropOpen: reads.dropOpen,
  };
}
