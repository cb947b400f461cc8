/** Decoding a picture needs much memory, and other work needs the threads, too. */
const MOST_AT_ONCE = 3;

const waiting: (() => void)[] = [];
let running = 0;

/** Runs work that decodes a picture. Only a few run at once, in the order of the calls. */
export async function queueImageWork<T>(work: () => Promise<T>): Promise<T> {
  if (running < MOST_AT_ONCE) running += 1;
  else await new Promise<void>(resolve => waiting.push(resolve));
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  }
}
