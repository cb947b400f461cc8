import type { Sidecar } from './sidecar.ts';

export function now({ script }: Sidecar): Date {
  const { now: fixed } = script();
  return fixed ? new Date(fixed) : new Date();
}

let latest = { time: 0, text: '' };

/** The time as a text. Answers of one millisecond share it: making it costs more than the rest of a small answer. */
export function timestamp(sidecar: Sidecar): string {
  const time = now(sidecar).getTime();
  if (time !== latest.time) latest = { time, text: new Date(time).toISOString() };
  return latest.text;
}

/** The time as most records of a store carry it. */
export function unixSeconds(time: Date): number {
  return Math.floor(time.getTime() / 1000);
}

/**
 * How many steps something that goes on by itself has taken since its last one. It follows the real clock, so
 * that it also moves while a test holds the time still.
 */
export function stepsSince(lastStep: number, { script }: Sidecar): number {
  const { step_ms } = script();
  const passed = Date.now() - lastStep;
  // A clock that was set back would hold everything up until it has caught up.
  return step_ms === 0 || passed < 0 ? 1 : Math.floor(passed / step_ms);
}
