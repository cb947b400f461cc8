import { EventEmitter } from 'node:events';
import type { Page } from 'puppeteer-core';
import { LOCAL_IMAGE_PREFIX } from '../../contract/images/image-address.ts';
import { evaluateIsolated, type FirstWindow, PAGE_ORIGIN } from './first-window.ts';
import type { MainWindow, MainWindowOptions } from './index.ts';
import { answerRequests, type Reply } from './network-requests.ts';
import { linkPage } from './page-link.ts';
import type { Session } from './pipe.ts';
import { reloadStuckPage } from './stuck-page.ts';
import { guardWindow } from './window-guard.ts';
import { sizeKeeper } from './window-size.ts';
import { zoomOf } from './zoom.ts';

const pages = new WeakMap<MainWindow, () => Promise<Page | null>>();

export async function openMainWindow(first: FirstWindow, options: MainWindowOptions): Promise<MainWindow> {
  const { session, address } = first;
  const { fixedTitle, title } = options;

  const events = new EventEmitter();
  const zoom = zoomOf(first.pipe, session, address);
  const keepSize = sizeKeeper(session, options);
  let { background } = options;
  let closed = false;

  function onClosed(): void {
    if (closed) return;
    closed = true;
    events.emit('closed');
  }
  first.onClosed(onClosed);
  session.on('Page.domContentEventFired', () => colorTitleBar(first, background).catch(() => {}));
  session.on('Inspector.targetCrashed', () => session.send('Page.reload').catch(() => {}));
  session.on('Page.loadEventFired', () => events.emit('loaded'));
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    // A page with unsaved changes asks the seller itself, and then closes the window.
    if (type !== 'beforeunload') return;
    session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  });
  events.once('loaded', () => reloadStuckPage(first));

  // The page loads during these steps, but its code is served only after them. All commands must be sent before the
  // navigation: later ones would wait for the page, and the page for them.
  const prepared = Promise.all([
    linkPage(first, options),
    guardWindow(
      session,
      { address, title: fixedTitle ?? title, titleStays: fixedTitle !== undefined },
      () => {
        keepSize();
        events.emit('resized');
      },
    ),
    // These are not necessary: an older browser may not know them.
    Promise.allSettled([
      colorBackground(session, background),
      session.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      // All other permissions are refused without a question to the seller.
      session.send('Browser.grantPermissions', {
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      }),
    ]),
  ]);
  const answering = answerRequests(session, async url => {
    const [answer] = await Promise.all([reply(url, address, options), prepared]);
    return answer;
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

/** The window's page for tests, which read and use it as the seller does. */
export async function pageOf(window: MainWindow): Promise<Page> {
  const page = await pages.get(window)?.();
  if (!page) throw new Error('The window has no page');
  return page;
}

/** Whether an address is on this machine. */
export function isLoopback({ hostname }: URL): boolean {
  return ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
}

/** The program answers requests to its own origin. Others are refused, except those to a developer's server. */
function reply(url: URL, address: string, { serve }: MainWindowOptions): Reply | Promise<Reply> {
  const isImage = url.origin === new URL(address).origin && url.pathname.startsWith(LOCAL_IMAGE_PREFIX);
  if (url.origin === PAGE_ORIGIN || isImage) return serve(url.pathname);
  return isLoopback(new URL(address)) && isLoopback(url);
}

/** Sets the colour that shows before the page is drawn, and behind its transparent parts. */
async function colorBackground(session: Session, background: string): Promise<void> {
  const [r = 0, g = 0, b = 0] = Buffer.from(background.slice(1), 'hex');
  await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
}

/** The browser draws the title bar in the page's theme colour, and chooses the colour of the symbols itself. */
async function colorTitleBar(first: FirstWindow, background: string): Promise<void> {
  await evaluateIsolated(
    first,
    `{
      const theme = document.querySelector('meta[name=theme-color]') ?? document.createElement('meta');
      theme.name = 'theme-color';
      theme.content = ${JSON.stringify(background)};
      document.head.prepend(theme);
    }`,
  );
}
