import { now } from './clock.ts';
import { changeInBackground, type Records } from './database.ts';
import type { Sidecar } from './sidecar.ts';

/** Scheduled work of one kind. Each piece starts by itself at its time. */
interface ScheduledWork<T extends { run_at: string }> {
  waiting(records: Records): T[];
  start(work: T, sidecar: Sidecar): void;
  miss(work: T, sidecar: Sidecar): void;
}

const CHECK_INTERVAL_MS = 1000;
/**
 * How late work may start when the program was closed at its time, or the computer asleep. The seller wouldn't expect
 * it hours later.
 */
const LATE_LIMIT_MS = 10 * 60_000;

/** Starts all scheduled work at its time, as long as the program runs. */
export function startDueWork<T extends { run_at: string }>(
  { waiting, start, miss }: ScheduledWork<T>,
  sidecar: Sidecar,
): void {
  const { records } = sidecar;
  setInterval(() => {
    for (const work of waiting(records)) {
      const lateMs = now(sidecar).getTime() - Date.parse(work.run_at);
      if (lateMs < 0) continue;
      // Each piece is a change of its own: when one can't start, the others still can.
      changeInBackground(records, () => (lateMs > LATE_LIMIT_MS ? miss : start)(work, sidecar));
    }
  }, CHECK_INTERVAL_MS).unref();
}
