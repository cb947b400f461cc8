import { randomUUID } from 'node:crypto';
import { type Pipe, type Session, WindowClosedError } from './pipe.ts';

/**
 * The browser's pages. Only the program may open pages. Any other page is closed as soon as it appears, and its
 * requests are blocked until then.
 */
export interface Pages {
  /** The page with which the browser has started. */
  first: OpenPage;
  /** Calls a function that opens a page at the given address, and returns that page. */
  open(opener: (address: string) => Promise<unknown>): Promise<OpenPage>;
  /** Opens an invisible page. */
  openHidden(): Promise<OpenPage>;
}

export interface OpenPage {
  session: Session;
  /** The id of the main frame. It stays the same when the page loads another document. */
  frame: string;
  /** Closes the page, also while its script hangs. */
  close(): Promise<void>;
  /** Called when the page is closed, also by the seller. */
  onClosed(listener: () => void): void;
}

export interface PagesOptions {
  /**
   * Whether the first page may go to an address. It is asked before a server is, also for each redirect. Without it, the
   * page may go anywhere.
   */
  mayOpen?(address: string): boolean;
}

export async function watchPages(
  { browser, session, closed }: Pipe,
  { mayOpen = () => true }: PagesOptions = {},
): Promise<Pages> {
  const first = Promise.withResolvers<OpenPage>();
  const expected = new Map<string, (page: OpenPage) => void>();
  const unknown = new Map<string, OpenPage>();
  let firstFrame = '';
  /** The pages that were opened after the first one. */
  const others = new Set<string>();
  let started = false;

  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type } }) => {
    if (type !== 'page') return;
    const page = openPage(targetId, sessionId);
    // Until then, the page that has opened this one is stopped.
    page.session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    if (!started) {
      started = true;
      firstFrame = page.frame;
      first.resolve(page);
      return;
    }
    others.add(targetId);
    if (expected.size === 0) page.close().catch(() => {});
    else unknown.set(targetId, page);
  });
  // A new page gets its address a moment after it was opened.
  browser.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
    const page = unknown.get(targetId);
    if (!page || url === '') return;
    unknown.delete(targetId);
    const accept = expected.get(url);
    if (accept) accept(page);
    else page.close().catch(() => {});
  });

  // Requests that the program answers itself never get here.
  browser.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    const isRefused = others.has(frameId) || (frameId === firstFrame && !mayOpen(request.url));
    const settled = isRefused
      ? browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : browser.send('Fetch.continueRequest', { requestId });
    settled.catch(() => {});
  });

  function openPage(frame: string, sessionId: string): OpenPage {
    return {
      session: session(sessionId),
      frame,
      async close() {
        await browser.send('Target.closeTarget', { targetId: frame });
      },
      onClosed(listener) {
        void closed.then(listener);
        // This comes before the page's open commands fail, so that whoever hears of that knows the reason.
        browser.on('Target.detachedFromTarget', ended => {
          if (ended.sessionId === sessionId) listener();
        });
      },
    };
  }

  const ended = closed.then((): never => {
    throw new WindowClosedError();
  });
  ended.catch(() => {});
  const filter = [{ type: 'page' }];
  await Promise.all([
    browser.send('Target.setDiscoverTargets', {
      discover: true,
      filter: [...filter, { type: 'service_worker' }],
    }),
    browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter,
    }),
    // Not necessary: an older browser may not know it.
    browser
      .send('Fetch.enable', { patterns: [{ urlPattern: 'http*', resourceType: 'Document' }] })
      .catch(() => {}),
  ]);
  return {
    first: await Promise.race([first.promise, ended]),
    async open(opener) {
      const address = `about:blank#${randomUUID()}`;
      const opened = Promise.withResolvers<OpenPage>();
      expected.set(address, opened.resolve);
      try {
        await opener(address);
        return await opened.promise;
      } finally {
        expected.delete(address);
      }
    },
    async openHidden() {
      const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', hidden: true });
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
      return openPage(targetId, sessionId);
    },
  };
}
