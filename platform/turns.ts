/** Runs work on a subject when all earlier work on the same subject has ended. Work on other subjects doesn't wait. */
export type Turns = <T>(subject: string, work: () => Promise<T>) => Promise<T>;

export function createTurns(): Turns {
  const last = new Map<string, Promise<unknown>>();
  return (subject, work) => {
    const done = Promise.resolve(last.get(subject)).then(work);
    const settled = done
      .catch(() => {})
      .then(() => {
        if (last.get(subject) === settled) last.delete(subject);
      });
    last.set(subject, settled);
    return done;
  };
}
