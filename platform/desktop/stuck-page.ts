import type { OpenPage } from './pages.ts';

const CHECK_INTERVAL_MS = 5000;
/** After this many checks in a row without an answer, the page counts as stuck. */
const UNANSWERED_CHECKS_LIMIT = 5;

/**
 * Ends a page whose script hangs. It is then loaded again. Otherwise the seller couldn't close the window: the browser
 * first asks the page, and would wait for its answer for ever. It isn't enough to stop the script: the page would look
 * normal, but not work.
 */
export function reloadStuckPage({ session, onClosed }: OpenPage): void {
  let unanswered = 0;

  async function check(): Promise<void> {
    await session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    unanswered = 0;
  }

  const timer = setInterval(() => {
    unanswered += 1;
    if (unanswered === 1) void check();
    else if (unanswered > UNANSWERED_CHECKS_LIMIT) {
      unanswered = 0;
      session.send('Page.crash').catch(() => {});
    }
  }, CHECK_INTERVAL_MS);
  onClosed(() => clearInterval(timer));
}
