/** A picture takes much memory while it is decoded, and other work needs the threads, too. */
const AT_ONCE = 3;

const waiting: (() => void)[] = [];
let running = 0;

/** Runs work on a picture as soon as few enough others are under way, in the order of the calls. */
export async function inDecodingTurn<T>(work: () => Promise<T>): Promise<T> {
  if (running < AT_ONCE) running += 1;
  else await new Promise<void>(resolve => waiting.push(resolve));
  try {
    return await work();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  }
}
