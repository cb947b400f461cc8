import type { Protocol } from 'puppeteer-core';
import type { BrowserProcess } from './browser-process.ts';
import { answerRequests } from './network-requests.ts';
import type { OpenPage, Pages } from './pages.ts';
import { startBrowser } from './start-browser.ts';
import { maximise } from './window-size.ts';

/** The origin of the page when the program itself serves it. No real server has this name. */
export const PAGE_ORIGIN = 'https://vendara';

/** The window that the browser opens at its start. It becomes the main window. */
export interface FirstWindow extends BrowserProcess, OpenPage {
  pages: Pages;
  /** The address of the program's page. */
  address: string;
}

/** The browser's isolated world for our scripts. They see the page's document, but the page can't reach them. */
export const ISOLATED_WORLD = 'vendara';

/** The program gives its windows all they need. With a proxy that doesn't exist, they can't reach the network. */
const OFFLINE = '--proxy-server=127.0.0.1:9';
/** Without these switches, pages could still reach servers on this machine, and other browsers by WebRTC. */
const NO_PROXY_BYPASS = [
  '--proxy-bypass-list=<-loopback>',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
];

/** Starts the browser at the page's origin, because it can then show the page in the same process. */
export async function openFirstWindow(profile: string, address = `${PAGE_ORIGIN}/`): Promise<FirstWindow> {
  const own = new URL(address).origin === PAGE_ORIGIN;
  const switches = [OFFLINE, ...(own ? NO_PROXY_BYPASS : []), `--app=${PAGE_ORIGIN}/`];
  const { process, pages } = await startBrowser(profile, switches);
  maximise(pages.first.session).catch(() => {});
  return { ...process, ...pages.first, pages, address };
}

/** Shows an empty page in the right colour until the program's own page is ready. */
export async function showEmptyPage(
  { session }: FirstWindow,
  { title, background }: { title: string; background: string },
): Promise<void> {
  const body =
    Buffer.from(`<!doctype html><meta charset="utf-8"><meta name="theme-color" content="${background}">
<title>${title}</title><style>html{background:${background}}</style>`);
  await answerRequests(session, () => ({ status: 200, contentType: 'text/html', body }));
  await session.send('Page.navigate', { url: `${PAGE_ORIGIN}/` });
}

/** Runs a script in the isolated world. The browser treats it like the effect of a click. */
export async function evaluateIsolated(
  { session, frame }: OpenPage,
  expression: string,
): Promise<Protocol.Runtime.RemoteObject> {
  const { executionContextId } = await session.send('Page.createIsolatedWorld', {
    frameId: frame,
    worldName: ISOLATED_WORLD,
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
