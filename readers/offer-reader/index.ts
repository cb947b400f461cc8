import { existsSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LoggedOut } from '../../contract/listings/link-preview.ts';
import { WHOLESALE } from '../../contract/service-addresses.ts';
import type { OfferExtract, OfferWindowStatus } from '../../contract/sourcing/offers.ts';
import type { ForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { WindowClosedError } from '../../platform/desktop/pipe.ts';
import { replaceFile } from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import { createReadingWindow, isLoadedInTime } from '../reading-window.ts';
import { isOnWholesaleSites, offerIdOf, offerURL } from './links.ts';
import { EXPORT_SCRIPT } from './scripts.ts';
import { readShownOffer, readSigns } from './shown-offer.ts';

export { IMAGE_HOSTS, imageURL, offerURL, wholesaleURL } from './links.ts';
export {
  DIAGNOSTIC_SCRIPT,
  EXPORT_SCRIPT,
  EXTRACT_SCRIPT,
  RESULT_CARDS_SCRIPT,
  SEARCH_SCRIPT,
} from './scripts.ts';

/** Reads offers of the wholesale market in a window of its own, in which the seller logs in and searches. */
export interface OfferReader {
  /** Brings the window to the front. A new one shows the market's start page. */
  open(): Promise<void>;
  /** Null when it isn't open. */
  getWindow(): ForeignWindow | null;
  status(): Promise<OfferWindowStatus>;
  /** Leads the window to an offer and reads it. When the seller has to do something first, the message says what. */
  readOffer(link: string): Promise<OfferExtract>;
  /** Reads the offer to which the seller has gone. */
  readCurrentOffer(): Promise<OfferExtract>;
  /** Ends a read that is under way, and forgets the login. */
  logout(): Promise<LoggedOut>;
  /** Closes the window, and so ends a read that is under way. The login stays. */
  close(): Promise<void>;
}

const TITLE = '1688选品 · 请在此窗口登录和找货';
const SIZE = { width: 1280, height: 860 };

/** While another page is on its way, the one that is shown has no answer. What was known before holds then. */
const SIGNS_LIMIT_MS = 500;

const CLOSED = '1688窗口已关闭，采集已停止';

export function createOfferReader({ root }: { root: string }): OfferReader {
  const profile = join(root, 'runtime', 'app-data', 'sourcing-1688');
  const reading = createReadingWindow({
    profile,
    title: TITLE,
    ...SIZE,
    mayOpen: isOnWholesaleSites,
    staysInWindow: true,
  });
  /** The login outlasts the program, and is forgotten with its folder. */
  const loginMark = join(profile, 'logged-in');
  let isLoggedIn = existsSync(loginMark);

  async function noteLogin(isSeen: boolean): Promise<void> {
    if (isSeen === isLoggedIn) return;
    isLoggedIn = isSeen;
    await (isSeen ? writeFile(loginMark, '') : rm(loginMark, { force: true })).catch(() => {});
  }

  async function read(window: ForeignWindow, id: string): Promise<OfferExtract> {
    const offer = await readShownOffer(window, id);
    if (offer) return offer;
    const path = join(root, 'runtime', 'logs', 'reader-exports', 'offer.html');
    await keepCopy(window, path).catch(() => {});
    throw refuse('没有读到规格和价格，商品可能已下架。如果还能购买，是软件读不了这个页面，请换一款');
  }

  return {
    async open() {
      const window = await reading.open();
      await window.show();
      // Without a connection, the window says so.
      if ((await window.address()) === 'about:blank') await isLoadedInTime(window, WHOLESALE.start);
    },
    getWindow: () => reading.current ?? null,
    async status() {
      const window = reading.current;
      const shown = window && (await whatIsShown(window));
      if (!shown) return { logged_in: isLoggedIn, needs_verification: false, url_kind: 'other' };
      const { signs, address } = shown;
      const url_kind = kindOf(address);
      // The greeting comes a moment after the page. Where an offer is gone, nobody is greeted.
      const greetsBuyers = signs?.hasSku || url_kind === 'search' || address.startsWith(WHOLESALE.start);
      if (signs?.login) await noteLogin(false);
      else if (signs?.positive || (signs?.ready === 'complete' && greetsBuyers))
        await noteLogin(signs.positive);
      return { logged_in: isLoggedIn, needs_verification: signs?.challenge ?? false, url_kind };
    },
    async readOffer(link) {
      const address = offerURL(link);
      const window = await reading.open();
      return unlessClosed(window, async () => {
        if (!(await isLoadedInTime(window, address)))
          throw refuse('1688商品页连接中断或加载超时，请检查网络后重新采集');
        return read(window, String(offerIdOf(address)));
      });
    },
    async readCurrentOffer() {
      const window = reading.current;
      if (!window) throw refuse('1688采集浏览器未打开');
      return unlessClosed(window, async () => {
        const id = offerIdOf(await window.address());
        if (id === undefined) throw refuse('请在1688商品详情页使用单品采集');
        return read(window, id);
      });
    },
    async logout() {
      isLoggedIn = false;
      await reading.forgetLogin();
      return { logged_out: true, note: '已退出1688账号。下次采集前，请重新登录' };
    },
    close: reading.close,
  };
}

/** Undefined when the window closes meanwhile. */
async function whatIsShown(window: ForeignWindow) {
  try {
    const [signs, address] = await Promise.all([
      waitAtMost(SIGNS_LIMIT_MS, readSigns(window)),
      window.address(),
    ]);
    return { signs, address };
  } catch (error) {
    if (error instanceof WindowClosedError) return undefined;
    throw error;
  }
}

/** Whatever fails in a window that was closed, this is the reason. */
async function unlessClosed<T>(window: ForeignWindow, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    throw window.closed ? refuse(CLOSED) : error;
  }
}

function kindOf(address: string): OfferWindowStatus['url_kind'] {
  if (offerIdOf(address) !== undefined) return 'detail';
  return URL.parse(address)?.host === WHOLESALE.searchPages ? 'search' : 'other';
}

/** For whoever teaches the program to read the page. */
async function keepCopy(window: ForeignWindow, path: string): Promise<void> {
  const html = await window.run(EXPORT_SCRIPT);
  await mkdir(join(path, '..'), { recursive: true });
  await replaceFile(path, String(html));
}
