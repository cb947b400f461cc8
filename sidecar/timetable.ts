import { now } from './clock.ts';
import { changeUnasked, type Records } from './records.ts';
import type { Sidecar } from './sidecar.ts';

/** Plans of one kind, each of which begins by itself at its time. */
interface Timetable<T extends { run_at: string }> {
  waiting(records: Records): T[];
  start(plan: T, sidecar: Sidecar): void;
  miss(plan: T, sidecar: Sidecar): void;
}

const CHECK_INTERVAL = 1000;
/** Whoever opens the program or wakes the computer hours after a plan's time isn't surprised with it. */
const LATEST_START = 10 * 60_000;

/** Starts every plan at its time for as long as the program runs. */
export function keepTimetable<T extends { run_at: string }>(
  { waiting, start, miss }: Timetable<T>,
  sidecar: Sidecar,
): void {
  const { records } = sidecar;
  setInterval(() => {
    for (const plan of waiting(records)) {
      const late = now(sidecar).getTime() - Date.parse(plan.run_at);
      if (late < 0) continue;
      // Each by itself: one that can't be started holds up none of the others.
      changeUnasked(records, () => (late > LATEST_START ? miss : start)(plan, sidecar));
    }
  }, CHECK_INTERVAL).unref();
}
