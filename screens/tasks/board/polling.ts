import { message } from 'antd';
import { userErrorText } from '../../kit/error-text.ts';
import { isWatched } from '../../kit/watched.ts';
import type { BoardState } from './state.ts';

/** Every so many seconds, counted from when the page became active. */
const REFRESH_EVERY = 5;
const LIVE_EVERY = 2;

interface Polled {
  state(): BoardState;
  readTasks(): Promise<void>;
  reloadLiveStatus(): Promise<void>;
  readLogins(): Promise<void>;
  refreshSchedules(): Promise<void>;
}

export interface Polling {
  /** Reads at once, whatever is still being read. */
  restart(): void;
  end(): void;
}

/** Reads again and again for as long as the seller looks at the window. */
export function startPolling({ state, ...reads }: Polled): Polling {
  let ended = false;
  let timer: ReturnType<typeof setInterval> | undefined;
  let seconds = 0;
  let liveReadAt = Number.NEGATIVE_INFINITY;
  let pollTasks = poll(reads.readTasks);
  const pollLiveStatus = poll(reads.reloadLiveStatus);
  const pollLogins = poll(reads.readLogins);
  const pollSchedules = poll(reads.refreshSchedules);

  /** A read that is skipped while its last one is open, and that tells the first of several failures in a row. */
  function poll(read: () => Promise<void>): () => Promise<void> {
    let open = false;
    let failing = false;
    return async () => {
      if (open) return;
      open = true;
      try {
        await read();
        failing = false;
      } catch (failure) {
        if (!failing && !ended) void message.error({ key: 'tasks-poll', content: userErrorText(failure) });
        failing = true;
      } finally {
        open = false;
      }
    };
  }

  /** Until it has sent its start, a hand-over works on tasks and executions that nobody may replace. */
  function mayRead(): boolean {
    return !state().autoStartPending || state().startInFlight;
  }

  function readLiveStatus(): void {
    if (seconds - liveReadAt < LIVE_EVERY) return;
    liveReadAt = seconds;
    void pollLiveStatus().then(pollLogins);
  }

  function refresh(): void {
    void pollSchedules();
    if (!mayRead()) return;
    void pollTasks();
    readLiveStatus();
  }

  function tick(): void {
    seconds += 1;
    if (seconds % REFRESH_EVERY === 0) refresh();
    else if (seconds % LIVE_EVERY === 0 && mayRead() && isUnderway(state())) readLiveStatus();
  }

  function followWindow(): void {
    const active = isWatched();
    if (active === (timer !== undefined)) return;
    clearInterval(timer);
    timer = undefined;
    if (active) begin();
  }

  function begin(): void {
    seconds = 0;
    liveReadAt = Number.NEGATIVE_INFINITY;
    timer = setInterval(tick, 1000);
    refresh();
  }

  window.addEventListener('focus', followWindow);
  window.addEventListener('blur', followWindow);
  document.addEventListener('visibilitychange', followWindow);
  followWindow();

  return {
    restart() {
      pollTasks = poll(reads.readTasks);
      clearInterval(timer);
      timer = undefined;
      followWindow();
    },
    end() {
      ended = true;
      clearInterval(timer);
      window.removeEventListener('focus', followWindow);
      window.removeEventListener('blur', followWindow);
      document.removeEventListener('visibilitychange', followWindow);
    },
  };
}

function isUnderway({ startInFlight, liveStatus }: BoardState): boolean {
  return startInFlight || Object.values(liveStatus).some(entry => entry.execution_live && !entry.paused);
}
