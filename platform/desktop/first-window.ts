import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Protocol } from 'puppeteer-core';
import { type BrowserProcess, launchBrowser } from './browser.ts';
import { type OpenPage, type Pages, watchPages } from './pages.ts';
import type { Session } from './pipe.ts';
import { answerRequests } from './requests.ts';

/** Where the page lives that the program itself serves. There is no such host. */
export const PAGE_ORIGIN = 'https://vendara';

/** The window that the browser starts with. The program's page moves into it. */
export interface FirstWindow extends BrowserProcess, OpenPage {
  pages: Pages;
  /** Where the program's page lives. */
  address: string;
}

/** A world of its own in a page's document: the same elements, but nothing that the page's scripts can reach. */
export const OWN_WORLD = 'vendara';

/** The program's windows live on what it hands them. A proxy that nobody answers for keeps them from the network. */
const OFFLINE = '--proxy-server=127.0.0.1:9';
/** Nor do they get past the proxy to this machine's own servers, or by a call from browser to browser. */
const NO_WAY_ROUND = [
  '--proxy-bypass-list=<-loopback>',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];

const PATIENCE_MS = 60_000;

/** Starts the browser at the page's own address: the process that it prepares can then show the page. */
export async function openFirstWindow(profile: string, address = `${PAGE_ORIGIN}/`): Promise<FirstWindow> {
  // After a crash, the browser would take it for that of another one that still runs.
  rmSync(join(profile, 'SingletonLock'), { force: true });
  const own = new URL(address).origin === PAGE_ORIGIN;
  const process = launchBrowser(profile, `${PAGE_ORIGIN}/`, OFFLINE, ...(own ? NO_WAY_ROUND : []));
  const late = setTimeout(() => process.end(), PATIENCE_MS);
  const pages = await watchPages(process.pipe).catch(async () => {
    const reason = await process.ended;
    throw new Error(`浏览器没有启动成功（${reason}），请检查浏览器能否单独打开`);
  });
  clearTimeout(late);
  maximise(pages.first.session).catch(() => {});
  return { ...process, ...pages.first, pages, address };
}

/** The browser remembers it, so it is seen once in the life of a profile. */
async function maximise(session: Session): Promise<void> {
  const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
  if (bounds.windowState === 'maximized') return;
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
}

/** Fills the window for as long as the program has no page for it yet. */
export async function showStart(
  { session }: FirstWindow,
  { title, background }: { title: string; background: string },
): Promise<void> {
  const body =
    Buffer.from(`<!doctype html><meta charset="utf-8"><meta name="theme-color" content="${background}">
<title>${title}</title><style>html{background:${background}}</style>`);
  await answerRequests(session, () => ({ status: 200, contentType: 'text/html', body }));
  await session.send('Page.navigate', { url: `${PAGE_ORIGIN}/` });
}

/** Evaluates beside the page's own scripts, as if the seller had asked for it with a click. */
export async function evaluateBeside(
  { session, frame }: OpenPage,
  expression: string,
): Promise<Protocol.Runtime.RemoteObject> {
  const { executionContextId } = await session.send('Page.createIsolatedWorld', {
    frameId: frame,
    worldName: OWN_WORLD,
  });
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    contextId: executionContextId,
    awaitPromise: true,
    userGesture: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result;
}
