type Queue = <T>(work: () => Promise<T>) => Promise<T>;

/** Runs work that decodes a picture. It needs much memory, and other work needs the threads, too. */
export const queueImageWork = createQueue(3);

/** Fetches pictures. Those that take long must not hold up work on pictures that are here. */
export const queueDownload = createQueue(6);

/** Runs only so much work at once, in the order of the calls. */
function createQueue(mostAtOnce: number): Queue {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async work => {
    if (running < mostAtOnce) running += 1;
    else await new Promise<void>(resolve => waiting.push(resolve));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
