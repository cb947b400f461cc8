/** The result of the work, or undefined when it takes longer than the limit. The work itself isn't stopped. */
export async function waitAtMost<T>(limitMs: number, work: Promise<T>): Promise<T | undefined> {
  const timeUp = Promise.withResolvers<undefined>();
  const timer = setTimeout(timeUp.resolve, limitMs, undefined);
  return Promise.race([work, timeUp.promise]).finally(() => clearTimeout(timer));
}
