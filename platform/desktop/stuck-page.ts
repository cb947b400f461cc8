import type { OpenPage } from './pages.ts';

const LOOK_MS = 3000;
/** So many looks in a row without an answer, and the page counts as stuck. */
const PATIENCE = 3;

/**
 * Breaks off a script that never ends. The browser asks a page before it closes its window, and would wait for the
 * answer of a stuck one for ever.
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
    else if (unanswered > PATIENCE) session.send('Runtime.terminateExecution').catch(() => {});
  }, LOOK_MS);
  onClosed(() => clearInterval(looking));
}
