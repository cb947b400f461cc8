import type { Sidecar } from './sidecar.ts';

export function now({ script }: Sidecar): Date {
  const { now: fixed } = script();
  return fixed ? new Date(fixed) : new Date();
}

let latest = { time: 0, text: '' };

/** The time as ISO text. It is made once a millisecond: that takes longer than all else in a small answer. */
export function timestamp(sidecar: Sidecar): string {
  const time = now(sidecar).getTime();
  if (time !== latest.time) latest = { time, text: new Date(time).toISOString() };
  return latest.text;
}

/** The unit of most times in a store's records. */
export function unixSeconds(time: Date): number {
  return Math.floor(time.getTime() / 1000);
}

/**
 * How many steps are due since the last one, for work that goes on by itself. The real clock counts, so that the work
 * also goes on while a test fixes the time. `lastStep` is in Unix milliseconds.
 */
export function stepsSince(lastStep: number, { script }: Sidecar): number {
  const { step_ms } = script();
  const passed = Date.now() - lastStep;
  // When the clock was set back, the next step is due at once. Otherwise the work could wait for hours.
  return step_ms === 0 || passed < 0 ? 1 : Math.floor(passed / step_ms);
}
