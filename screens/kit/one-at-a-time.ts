/** Does one thing after the other, in the order in which they were asked for. One that has failed doesn't hold up the next. */
export function oneAtATime(): <T>(task: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return task => {
    const turn = last.then(task);
    last = turn.catch(() => {});
    return turn;
  };
}
