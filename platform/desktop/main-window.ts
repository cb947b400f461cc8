import { EventEmitter } from 'node:events';
import type { Page } from 'puppeteer-core';
import { LOCAL_IMAGE_PREFIX } from '../../contract/local-image.ts';
import { evaluateBeside, type FirstWindow, PAGE_ORIGIN } from './first-window.ts';
import type { MainWindow, MainWindowOptions } from './index.ts';
import { linkPage } from './page-link.ts';
import type { Session } from './pipe.ts';
import { answerRequests, type Reply } from './requests.ts';
import { freeStuckPage } from './stuck-page.ts';
import { keepFrame } from './window-frame.ts';
import { zoomOf } from './zoom.ts';

/** How long the window's size rests before it is put right. */
const REST_MS = 100;

const pages = new WeakMap<MainWindow, () => Promise<Page | null>>();

export async function openMainWindow(first: FirstWindow, options: MainWindowOptions): Promise<MainWindow> {
  const { session, address } = first;
  const { fixedTitle, title } = options;

  const events = new EventEmitter();
  const zoom = zoomOf(first.pipe, session, address);
  const keepSize = sizeKeeper(session, options);
  let { background } = options;
  let closed = false;

  function leave(): void {
    if (closed) return;
    closed = true;
    events.emit('closed');
  }
  first.onClosed(leave);
  session.on('Page.domContentEventFired', () => colorTitleBar(first, background).catch(() => {}));
  session.on('Inspector.targetCrashed', () => session.send('Page.reload').catch(() => {}));
  session.on('Page.loadEventFired', () => events.emit('loaded'));
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    // A page that holds its window back asks the seller itself, and closes the window when it may go.
    if (type !== 'beforeunload') return;
    session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  });
  events.once('loaded', () => freeStuckPage(first));

  // The page is under way while the rest is prepared, but none of its code comes before that. What is sent after the
  // navigation would wait for the page, and the page for it.
  const prepared = Promise.all([
    linkPage(first, options),
    keepFrame(session, { address, title: fixedTitle ?? title, titleStays: fixedTitle !== undefined }, () => {
      keepSize();
      events.emit('resized');
    }),
    // What a browser doesn't know of this, the window can do without.
    Promise.allSettled([
      colorBackground(session, background),
      session.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      // All else is refused without asking the seller.
      session.send('Browser.grantPermissions', {
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      }),
    ]),
  ]);
  const answering = answerRequests(session, async url => {
    await prepared;
    return reply(url, address, options);
  });
  session.send('Page.navigate', { url: address }).catch(() => {});
  const [[post]] = await Promise.all([prepared, answering]);

  const window: MainWindow = {
    get closed() {
      return closed;
    },
    post,
    on(event, listener) {
      events.on(event, listener);
    },
    async focus() {
      const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
      if (bounds.windowState === 'minimized') {
        await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
      }
      await session.send('Page.bringToFront');
    },
    setZoomFactor: zoom.set,
    zoomFactor: zoom.factor,
    async setFrameColors(colors) {
      background = colors.background;
      await Promise.all([colorBackground(session, background), colorTitleBar(first, background)]);
    },
  };
  pages.set(window, async () => {
    const browser = await first.puppeteer();
    const target = await browser.waitForTarget(target => target.url() === address);
    return target.page();
  });
  return window;
}

/** Lets a test see and use the window's page as the seller does. The program itself has no use for it. */
export async function pageOf(window: MainWindow): Promise<Page> {
  const page = await pages.get(window)?.();
  if (!page) throw new Error('The window has no page');
  return page;
}

/** Whether an address leads to this machine alone. */
export function isLoopback({ hostname }: URL): boolean {
  return ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
}

/** What the page may have: the program's own answers, and a developer's server when it comes from one. */
function reply(url: URL, address: string, { serve }: MainWindowOptions): Reply | Promise<Reply> {
  const isImage = url.origin === new URL(address).origin && url.pathname.startsWith(LOCAL_IMAGE_PREFIX);
  if (url.origin === PAGE_ORIGIN || isImage) return serve(url.pathname);
  return isLoopback(new URL(address)) && isLoopback(url);
}

/** The window starts out maximised. Restored for the first time it gets its size, and never stays below the least. */
function sizeKeeper(session: Session, options: MainWindowOptions): () => void {
  let rest: NodeJS.Timeout | undefined;
  let restored = false;

  async function putRight(): Promise<void> {
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
    if (bounds.windowState !== 'normal') return;
    const { width = 0, height = 0 } = restored ? bounds : options;
    restored = true;
    const wanted = { width: Math.max(width, options.minWidth), height: Math.max(height, options.minHeight) };
    if (wanted.width === bounds.width && wanted.height === bounds.height) return;
    await session.send('Browser.setWindowBounds', { windowId, bounds: wanted });
  }

  return () => {
    clearTimeout(rest);
    rest = setTimeout(() => putRight().catch(() => {}), REST_MS);
  };
}

/** Shows until the page has painted, and wherever it leaves itself transparent. */
async function colorBackground(session: Session, background: string): Promise<void> {
  const [r = 0, g = 0, b = 0] = Buffer.from(background.slice(1), 'hex');
  await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
}

/** The browser gives the title bar the page's theme colour, with symbols that stand out from it. */
async function colorTitleBar(first: FirstWindow, background: string): Promise<void> {
  await evaluateBeside(
    first,
    `{
      const theme = document.querySelector('meta[name=theme-color]') ?? document.createElement('meta');
      theme.name = 'theme-color';
      theme.content = ${JSON.stringify(background)};
      document.head.prepend(theme);
    }`,
  );
}
