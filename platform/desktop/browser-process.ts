import { type ChildProcess, spawn } from 'node:child_process';
import type { Browser } from 'puppeteer-core';
import { findBrowser } from './find-browser.ts';
import { openPipe, type Pipe } from './pipe.ts';

const SWITCHES = [
  '--remote-debugging-pipe',
  '--enable-unsafe-extension-debugging',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--password-store=basic',
  // On Windows, an administrator's browser would start itself again with fewer rights, and that one has no pipe.
  '--do-not-de-elevate',
];

/** The sandbox doesn't work for root. The second switch hides the warning about that. */
const ROOT_SWITCHES = ['--no-sandbox', '--test-type'];

const EXIT_LIMIT_MS = 5000;

/** With these exit codes, the browser has left its window to another one that uses the same profile. */
const PROFILE_IN_USE = [0, 21];

export interface BrowserEnd {
  reason: string;
  profileInUse: boolean;
}

export interface BrowserProcess {
  pipe: Pipe;
  /** The same browser, controlled with Puppeteer. */
  puppeteer(): Promise<Browser>;
  /** Settles when the browser has ended. */
  ended: Promise<BrowserEnd>;
  /** Ends the browser and waits until its process has ended. */
  end(): Promise<void>;
}

/** Starts the browser with one window. It ends with this process, because the pipe then closes. */
export function launchBrowser(profile: string, ...more: string[]): BrowserProcess {
  if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
    throw new Error('没有可用的图形桌面，请在桌面环境中启动（需要设置 DISPLAY）');
  }
  const root = process.getuid?.() === 0;
  const switches = [`--user-data-dir=${profile}`, ...SWITCHES, ...(root ? ROOT_SWITCHES : []), ...more];
  const child = start(findBrowser(), switches);
  const ended = new Promise<BrowserEnd>(resolve => {
    child.on('exit', (code, signal) =>
      resolve({
        reason: signal ?? `退出代码 ${code}`,
        profileInUse: code !== null && PROFILE_IN_USE.includes(code),
      }),
    );
    child.on('error', ({ message }) => resolve({ reason: message, profileInUse: false }));
  });
  const pipe = openPipe(child);
  let connected: Promise<Browser> | undefined;

  return {
    pipe,
    ended,
    puppeteer() {
      connected ??= connect(pipe);
      return connected;
    },
    async end() {
      const timer = setTimeout(() => child.kill('SIGKILL'), EXIT_LIMIT_MS);
      await pipe.browser.send('Browser.close').catch(() => {});
      await ended;
      clearTimeout(timer);
    },
  };
}

function start(browser: string, switches: string[]): ChildProcess {
  try {
    return spawn(browser, switches, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      // Outside Windows, closing the terminal would also end the browser, before the page has saved its last changes.
      detached: process.platform !== 'win32',
    });
  } catch (cause) {
    throw new Error(`浏览器不能启动，可能被安全软件拦截：${browser}`, { cause });
  }
}

async function connect(pipe: Pipe): Promise<Browser> {
  const [{ default: puppeteer }, transport] = await Promise.all([import('puppeteer-core'), pipe.share()]);
  return puppeteer.connect({
    transport,
    defaultViewport: null,
    networkEnabled: false,
    issuesEnabled: false,
    // A page that is closed while Puppeteer gets to know it never answers. The wait would keep this process for minutes.
    protocolTimeout: 0,
  });
}
