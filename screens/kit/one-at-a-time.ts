import { withTimeLimit } from './time-limit.ts';

/**
 * Does one thing after the other, in the order in which they were asked for. One that has failed doesn't hold up the next, and
 * neither does one that takes longer than `longestMs`.
 */
export function oneAtATime(longestMs = Infinity): <T>(task: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return task => {
    const turn = last.then(task);
    last = last.then(() => withTimeLimit(turn, { limitMs: longestMs })).catch(() => {});
    return turn;
  };
}
