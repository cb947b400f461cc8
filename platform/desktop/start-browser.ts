import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type BrowserProcess, launchBrowser } from './browser-process.ts';
import { type Pages, type PagesOptions, watchPages } from './pages.ts';

const START_LIMIT_MS = 60_000;
/** The browser of a program that was killed closes in this time. */
const CLOSING_LIMIT_MS = 10_000;

/**
 * Starts a browser with one window, and watches its pages. After a crash of the program, its browser may still be closing.
 * Then it is tried again.
 */
export async function startBrowser(
  profile: string,
  switches: string[],
  options?: PagesOptions,
): Promise<{ process: BrowserProcess; pages: Pages }> {
  // After a crash this file is left. The browser would then believe that another one is still running.
  rmSync(join(profile, 'SingletonLock'), { force: true });
  const deadline = Date.now() + CLOSING_LIMIT_MS;
  for (;;) {
    const process = launchBrowser(profile, ...switches);
    const timer = setTimeout(() => process.end(), START_LIMIT_MS);
    const pages = await watchPages(process.pipe, options).catch(() => undefined);
    clearTimeout(timer);
    if (pages) return { process, pages };
    const { reason, profileInUse } = await process.ended;
    if (!profileInUse || Date.now() > deadline) {
      throw new Error(`浏览器没有启动成功（${reason}），请检查浏览器能否单独打开`);
    }
    await pause(500);
  }
}
