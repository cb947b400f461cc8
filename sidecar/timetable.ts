import { now } from './clock.ts';
import { changeUnasked, type Records } from './records.ts';
import type { Sidecar } from './sidecar.ts';

/** Scheduled work of one kind. Each piece of it begins by itself at its time. */
interface Timetable<T extends { run_at: string }> {
  waiting(records: Records): T[];
  start(work: T, sidecar: Sidecar): void;
  miss(work: T, sidecar: Sidecar): void;
}

const CHECK_INTERVAL = 1000;
/** Whoever opens the program or wakes the computer hours after the time isn't surprised with the work. */
const LATEST_START = 10 * 60_000;

/** Starts all such work at its time for as long as the program runs. */
export function keepTimetable<T extends { run_at: string }>(
  { waiting, start, miss }: Timetable<T>,
  sidecar: Sidecar,
): void {
  const { records } = sidecar;
  setInterval(() => {
    for (const work of waiting(records)) {
      const late = now(sidecar).getTime() - Date.parse(work.run_at);
      if (late < 0) continue;
      // Each by itself: one that can't be started holds up none of the others.
      changeUnasked(records, () => (late > LATEST_START ? miss : start)(work, sidecar));
    }
  }, CHECK_INTERVAL).unref();
}
