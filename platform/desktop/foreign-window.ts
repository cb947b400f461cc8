import { setTimeout as pause } from 'node:timers/promises';
import type { Page, Protocol } from 'puppeteer-core';
import { pageScript } from '../page-script.ts';
import { refuse } from '../refusal.ts';
import { waitAtMost } from '../wait.ts';
import { ISOLATED_WORLD } from './first-window.ts';
import { WindowClosedError } from './pipe.ts';
import { startBrowser } from './start-browser.ts';

export interface ForeignWindowOptions {
  /** The folder for the browser's files, and so for the logins. */
  profile: string;
  title: string;
  width: number;
  height: number;
  /** Whether the page may go to an address. It is asked before a server is, also for each redirect. */
  mayOpen(address: string): boolean;
  /** Opens a page that wants a window of its own in place of the one that is shown. Else it isn't opened at all. */
  staysInWindow?: boolean;
  /** The seller has pressed Ctrl+Shift+S. */
  onExportKey?(): void;
}

/**
 * A window on the pages of somebody else, in which the seller can log in. It has a browser of its own, because the
 * program's is cut off from the network. Whatever a page answers is foreign data.
 */
export interface ForeignWindow {
  readonly closed: boolean;
  /** Brings the window to the front, also when it is minimised. */
  show(): Promise<void>;
  /** Settles when the page's document is complete. Its pictures may still be on their way. */
  load(address: string): Promise<void>;
  /** Gives up a page that is still on its way. Until then, the one that is shown can't answer. */
  stopLoading(): Promise<void>;
  address(): Promise<string>;
  /** All addresses to which the seller can go back and forth, oldest first. */
  history(): Promise<string[]>;
  /**
   * Calls a page function with an argument, both as JSON, and returns what it answers. It sees the document, but the page
   * can't reach it. With `inPage`, it also sees the page's own variables, and the page may have changed what it uses.
   */
  run(script: string, argument?: unknown, options?: { inPage?: boolean }): Promise<unknown>;
  /** A click as by the seller's mouse. In CSS pixels, from the upper left corner of the page's visible part. */
  click(point: { x: number; y: number }): Promise<void>;
  /** Ends the browser. The logins stay in its profile. */
  close(): Promise<void>;
}

/** The page went to another one while it was asked. */
export class PageChangedError extends Error {}

/** The page goes on as usual while its window is covered or minimised. */
const STAYS_AWAKE = [
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
];

/** Else a click is lost while the page that was loaded hasn't been drawn yet. */
const TAKES_EARLY_CLICKS = '--allow-pre-commit-input';

/** A page may ask the seller something before it answers. */
const ANSWER_LIMIT_MS = 30_000;

/** A page that hasn't answered for so long isn't waited for when it is left anyway. */
const STUCK_MS = 2000;

/** A slow computer takes seconds to end such a page. */
const ENDING_MS = 10_000;

const EXPORT_KEY = 'reportExportKey';

const prepareScript = await pageScript(new URL('./foreign-window.page.ts', import.meta.url));

/** The pages of the open windows, by their profile. */
const pagesOfProfiles = new Map<string, () => Promise<Page | undefined>>();

/** The page of the open window with this profile, for tests, which use it as the seller does. */
export async function foreignPageOf(profile: string): Promise<Page> {
  const page = await pagesOfProfiles.get(profile)?.();
  if (!page) throw new Error(`No window is open with the profile ${profile}`);
  return page;
}

export async function openForeignWindow(options: ForeignWindowOptions): Promise<ForeignWindow> {
  const { profile, title, width, height, mayOpen, staysInWindow, onExportKey } = options;
  // Not in application mode: the seller sees where they log in, and can go back.
  const switches = [...STAYS_AWAKE, TAKES_EARLY_CLICKS, `--window-size=${width},${height}`, 'about:blank'];
  const { process, pages } = await startBrowser(profile, switches, { mayOpen });
  const { session, frame } = pages.first;
  const { browser } = process.pipe;

  let closed = false;
  /** Settles when nothing more of the document comes that was asked for. */
  let loading: PromiseWithResolvers<void> | undefined;
  let isCommitted = false;
  let hasCrashed = false;

  // The browser has no other window.
  pages.first.onClosed(() => {
    closed = true;
    pagesOfProfiles.delete(profile);
    loading?.reject(new WindowClosedError());
    void process.end();
  });
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return;
    isCommitted = true;
    hasCrashed = false;
    // A page of another site has another process, which doesn't know it yet.
    addExportKey().catch(() => {});
  });
  session.on('Inspector.targetCrashed', () => {
    hasCrashed = true;
  });
  session.on('Page.domContentEventFired', () => {
    if (isCommitted) loading?.resolve();
  });
  // A document is never complete when the seller stops it, or when it wants to go where it may not.
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (isCommitted && frameId === frame) loading?.resolve();
  });
  session.on('Page.windowOpen', ({ url }) => {
    if (staysInWindow && mayOpen(url)) session.send('Page.navigate', { url }).catch(() => {});
  });
  // The seller has already decided to leave the page. All other questions of a page are theirs.
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type === 'beforeunload')
      session.send('Page.handleJavaScriptDialog', { accept: true }).catch(() => {});
  });
  session.on('Runtime.bindingCalled', ({ name }) => {
    if (name === EXPORT_KEY) onExportKey?.();
  });
  const source = `(${prepareScript})(${JSON.stringify({ title })}, () => ${EXPORT_KEY}(''))`;
  await Promise.all([
    session.send('Page.enable'),
    addExportKey(),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: ISOLATED_WORLD }),
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    // All are refused, without a question to the seller.
    browser.send('Browser.grantPermissions', { permissions: [] }),
    // Else a minimised page would get no clicks.
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    // Not necessary: an older browser may not know it. A page that is loaded in advance would escape `mayOpen`.
    session.send('Page.setPrerenderingAllowed', { isAllowed: false }).catch(() => {}),
  ]);

  pagesOfProfiles.set(profile, async () => (await (await process.puppeteer()).pages())[0]);

  // Without `Runtime.enable`: with it, all that a page writes to its console would come here.
  async function addExportKey(): Promise<void> {
    await session.send('Runtime.addBinding', { name: EXPORT_KEY, executionContextName: ISOLATED_WORLD });
  }

  async function visited(): Promise<Protocol.Page.GetNavigationHistoryResponse> {
    return session.send('Page.getNavigationHistory');
  }

  return {
    get closed() {
      return closed;
    },
    async show() {
      const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
      if (bounds.windowState === 'minimized')
        await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
      await session.send('Page.bringToFront');
    },
    stopLoading,
    async load(url) {
      // Else the browser refuses to ask again for an address that it still waits for.
      await stopLoading();
      await endStuckPage();
      loading = Promise.withResolvers();
      loading.promise.catch(() => {});
      isCommitted = false;
      const { loaderId, errorText } = await session.send('Page.navigate', { url });
      if (errorText) throw new Error(errorText);
      // Without a loader, only another part of the same document is shown.
      if (loaderId) await loading.promise;
    },
    async address() {
      const { entries, currentIndex } = await visited();
      return entries[currentIndex]?.url ?? '';
    },
    history: async () => (await visited()).entries.map(({ url }) => url),
    async run(script, argument, { inPage = false } = {}) {
      const { result, exceptionDetails } = await answered(evaluate(script, argument, inPage));
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
    async click({ x, y }) {
      const mouse = { button: 'left', clickCount: 1 };
      const send = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', details = {}) =>
        answered(session.send('Input.dispatchMouseEvent', { type, x, y, ...details }).then(() => true));
      await send('mouseMoved');
      await send('mousePressed', mouse);
      await send('mouseReleased', mouse);
    },
    async close() {
      closed = true;
      await process.end();
    },
  };

  async function stopLoading(): Promise<void> {
    await session.send('Page.stopLoading').catch(() => {});
  }

  /** A page that hangs, or asks the seller something, would keep the next one from coming. */
  async function endStuckPage(): Promise<void> {
    if (hasCrashed) return;
    const answer = session.send('Runtime.evaluate', { expression: '0' }).then(
      () => true,
      () => false,
    );
    if (await waitAtMost(STUCK_MS, answer)) return;
    // This command has no answer.
    session.send('Page.crash').catch(() => {});
    for (const began = Date.now(); !hasCrashed; await pause(50)) {
      // Only a new window helps then.
      if (Date.now() - began > ENDING_MS) return process.end();
    }
  }

  async function evaluate(script: string, argument: unknown, inPage: boolean) {
    const world = { frameId: frame, worldName: ISOLATED_WORLD };
    try {
      const contextId = inPage
        ? undefined
        : (await session.send('Page.createIsolatedWorld', world)).executionContextId;
      return await session.send('Runtime.evaluate', {
        expression: `(${script})(${JSON.stringify(argument) ?? ''})`,
        contextId,
        awaitPromise: true,
        returnByValue: true,
      });
    } catch (cause) {
      if (cause instanceof WindowClosedError) throw cause;
      throw new PageChangedError('网页刚刚变了，请等它打开后再试', { cause });
    }
  }
}

/** What the page answers. */
async function answered<T extends object | true>(answer: Promise<T>): Promise<T> {
  const given = await waitAtMost(ANSWER_LIMIT_MS, answer);
  if (!given) throw refuse('网页没有反应，请看看它是否在等你回答');
  return given;
}
