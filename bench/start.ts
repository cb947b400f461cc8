import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { launchBrowser } from '../platform/desktop/browser-process.ts';
import { projectFolder } from '../tests/setup/program.ts';
import { firstPaint } from './first-paint.ts';
import { medianRatio } from './median-ratio.ts';

const HOME = fileURLToPath(new URL('./open-home.ts', import.meta.url));
const STATIC_PAGE = 'data:text/html,<!doctype html><title>Static</title><h1>Static</h1>';

/** The time from the program's start to the home page ÷ the time in which the same browser opens a static page. */
export async function startFigure(): Promise<number> {
  const root = projectFolder();
  const profile = join(root, 'static-profile');
  mkdirSync(profile);
  try {
    // The first start creates the browser's profile. It takes longer, and the seller sees it only once.
    await openHome(root);
    await openStaticPage(profile);
    return await medianRatio(
      9,
      () => openHome(root),
      () => openStaticPage(profile),
    );
  } finally {
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function openHome(root: string): Promise<number> {
  const began = performance.timeOrigin + performance.now();
  const program = spawn(process.execPath, [HOME, root], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [painted] = await once(program.stdout, 'data');
  await once(program, 'exit');
  return Number(painted) - began;
}

async function openStaticPage(profile: string): Promise<number> {
  const began = performance.timeOrigin + performance.now();
  const { puppeteer, end } = launchBrowser(profile, `--app=${STATIC_PAGE}`);
  const browser = await puppeteer();
  const target = await browser.waitForTarget(target => target.type() === 'page');
  const page = await target.page();
  if (!page) throw new Error('The static page has no window');
  // Before that, the window has an empty page, which is about to be replaced and can't be asked.
  await page.waitForSelector('h1');
  const painted = await firstPaint(page);
  await end();
  return painted - began;
}
