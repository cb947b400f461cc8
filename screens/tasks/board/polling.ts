import { startPolling } from '../../kit/polling.ts';
import type { BoardState } from './state.ts';

const REFRESH_MS = 5000;
/** For the executions while one of them is running. */
const LIVE_MS = 2000;
/** For a question that the sidecar has refused. It may not know it at all. */
const REFUSED_MS = 60_000;

interface Polled {
  state(): BoardState;
  readTasks(): Promise<void>;
  reloadLiveStatus(): Promise<void>;
  readOpenDays(): Promise<void>;
  refreshSchedules(): Promise<void>;
}

/**
 * Keeps the board up to date while the seller looks at it. Where a read has failed, the board says so. Returns the
 * function that ends this.
 */
export function pollBoard({ state, ...reads }: Polled): () => void {
  let openDaysMs = REFRESH_MS;

  async function readOpenDays(): Promise<void> {
    openDaysMs = await reads.readOpenDays().then(
      () => REFRESH_MS,
      () => REFUSED_MS,
    );
  }

  /** Until its start is sent, a hand-off uses the tasks on the board. Nobody else may replace them. */
  async function unlessHandedOver(read: () => Promise<void>): Promise<void> {
    const { autoStartPending, startInFlight } = state();
    if (!autoStartPending || startInFlight) await read();
  }

  const endings = [
    startPolling({ everyMs: () => REFRESH_MS, read: reads.refreshSchedules }),
    startPolling({ everyMs: () => openDaysMs, read: readOpenDays }),
    startPolling({ everyMs: () => REFRESH_MS, read: () => unlessHandedOver(reads.readTasks) }),
    startPolling({
      everyMs: () => (isUnderway(state()) ? LIVE_MS : REFRESH_MS),
      read: () => unlessHandedOver(reads.reloadLiveStatus),
    }),
  ];
  return () => {
    for (const end of endings) end();
  };
}

function isUnderway({ startInFlight, liveStatus }: BoardState): boolean {
  return startInFlight || Object.values(liveStatus).some(entry => entry.execution_live && !entry.paused);
}
