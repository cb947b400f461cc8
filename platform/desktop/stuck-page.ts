import type { OpenPage } from './pages.ts';

const LOOK_MS = 5000;
/** So many looks in a row without an answer, and the page counts as stuck. */
const PATIENCE = 5;

/**
 * Ends a page whose script never does; it then loads anew. The browser asks a page before it closes its window, and
 * would wait for the answer of a stuck one for ever. Breaking off the script alone would leave a page that looks alive.
 */
export function freeStuckPage({ session, onClosed }: OpenPage): void {
  let unanswered = 0;

  async function look(): Promise<void> {
    await session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    unanswered = 0;
  }

  const looking = setInterval(() => {
    unanswered += 1;
    if (unanswered === 1) void look();
    else if (unanswered > PATIENCE) {
      unanswered = 0;
      session.send('Page.crash').catch(() => {});
    }
  }, LOOK_MS);
  onClosed(() => clearInterval(looking));
}
