import { setTimeout as pause } from 'node:timers/promises';
import type { LoggedOut } from '../../contract/listings/link-preview.ts';
import type { Goods } from '../../contract/products/marketplace-product.ts';
import { LOGIN_NEEDED, READING_WINDOW_CLOSED } from '../../contract/recognized-messages.ts';
import { isOnDomains, MARKETPLACE } from '../../contract/service-addresses.ts';
import type { ForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { messageOf } from '../../platform/failure.ts';
import { pageScript } from '../../platform/page-script.ts';
import { refuse } from '../../platform/refusal.ts';
import { platformURL } from '../product-link.ts';
import { reviewsNotRead } from '../product-review-reader/evidence.ts';
import { read as readReviews } from '../product-review-reader/index.ts';
import { createReadingWindow, isLoadedInTime, nullWhenChanged } from '../reading-window.ts';
import { checkedGoods } from './checked-goods.ts';
import { readDynamic } from './sku-picker.ts';

export interface ReaderOptions {
  /** The folder for the files of the reading window's browser, and so for the seller's login. */
  profile: string;
  /** Keeps what a page that nobody knows is made of. True when it was saved. */
  writeDiagnostic(record: StructureDiagnostic): Promise<boolean>;
  /** The seller wants to keep the page that the window shows. */
  exportPage(window: ForeignWindow): Promise<void>;
}

/** Reads product pages of the marketplace in a window of its own, in which the seller has logged in. */
export interface ProductReader {
  /** Finds the product's link in what the seller has pasted. One page is read at a time. */
  read(text: string, options?: { reviews?: boolean }): Promise<Goods>;
  /** Ends a read that is under way, and forgets the login. */
  logout(): Promise<LoggedOut>;
  /** Closes the window, and so ends a read that is under way. The login stays. */
  close(): Promise<void>;
  /** A page is being read. */
  readonly busy: boolean;
}

export interface StructureDiagnostic {
  time: string;
  page: string;
  goodsId: string | null;
  structure: Record<string, unknown>;
}

/** Fails when the read was cancelled. It is called before each step. */
export type Guard = () => void;

const TITLE = '商品链接读取 · 请在此窗口登录拼多多';
const SIZE = { width: 1100, height: 820 };

/** A page may get its data a moment after it was loaded. */
const TRIES = 12;
const TRY_PAUSE_MS = 500;

const MOST_VISITED = 20;
const OTHER_PAGE = '其他页面';

const BUSY = '商品读取或账号退出正在进行，请稍候';
const CANCELLED = '已强制退出账号，本次读取已取消';
const NOT_LOADED = '商品页连接中断或加载超时，请查看读取窗口后重新读取';
const ELSEWHERE = '这个链接转到了拼多多以外的网站，没有打开。请到商品页重新复制链接';
const LOGGED_OUT = '已退出读取账号。下次读取商品时，请重新登录';

/** Finds the data of the product in its page. */
export const EXTRACT_SCRIPT = await pageScript(new URL('./embedded-goods.page.ts', import.meta.url));
/** Tells what a page is made of, without anything that it shows. */
export const DIAGNOSTIC_SCRIPT = await pageScript(new URL('./page-structure.page.ts', import.meta.url));
const LOGIN_ENTRIES = await pageScript(new URL('./login-entries.page.ts', import.meta.url));

export function createReader({ profile, writeDiagnostic, exportPage }: ReaderOptions): ProductReader {
  const reading = createReadingWindow({
    profile,
    title: TITLE,
    ...SIZE,
    mayOpen,
    onExportKey() {
      if (reading.current) void exportPage(reading.current);
    },
  });
  /** The link that the window was last led to. Its page stays as the seller has left it. */
  let shown = '';
  /** The number of the product that it has shown there, once that is known. */
  let shownProduct: string | null = null;
  /** The seller can put something right in the page's choice of SKUs before the next read. */
  let usesPicker = false;
  let busy = false;
  let loggingOut = false;
  /** Counts the logins. A read belongs to one of them. */
  let login = 0;
  /** The page wanted to go to another site. */
  let wentElsewhere = false;

  function mayOpen(address: string): boolean {
    const allowed = isOnMarketplace(address);
    wentElsewhere ||= !allowed;
    return allowed;
  }

  async function openWindow(): Promise<ForeignWindow> {
    if (!reading.current) shown = '';
    return reading.open();
  }

  /** Another page would take away what the seller has typed, and a login that still waits for its answer. */
  async function letLogIn(window: ForeignWindow, guard: Guard): Promise<void> {
    for (let tries = 1; isLoginPage(await window.address()); tries += 1) {
      guard();
      if (!(await window.run(LOGIN_ENTRIES).catch(() => false))) return;
      if (tries === TRIES) throw refuse(LOGIN_NEEDED);
      await pause(TRY_PAUSE_MS);
    }
  }

  async function load(window: ForeignWindow, link: string, guard: Guard): Promise<void> {
    await window.show();
    await letLogIn(window, guard);
    // The seller may have gone on to another product there.
    const hasLeft = shownProduct !== null && goodsIdOf(await window.address()) !== shownProduct;
    if (link === shown && !hasLeft) return;
    shown = link;
    shownProduct = null;
    wentElsewhere = false;
    if (await isLoadedInTime(window, link)) return;
    throw refuse(wentElsewhere ? ELSEWHERE : NOT_LOADED);
  }

  /** The product's data, and the address of the page that had it. */
  async function findEmbedded(window: ForeignWindow, guard: Guard): Promise<{ goods?: Goods; page: string }> {
    for (let tries = 1; ; tries += 1) {
      guard();
      if (isLoginPage(await marketplacePage(window))) throw refuse(LOGIN_NEEDED);
      const goods = checkedGoods(await window.run(EXTRACT_SCRIPT).catch(nullWhenChanged));
      // A share link leads on to the product's page, perhaps only now.
      if (goods || tries === TRIES) return { goods, page: await marketplacePage(window) };
      await pause(TRY_PAUSE_MS);
    }
  }

  async function explainUnknown(window: ForeignWindow, link: string): Promise<Error> {
    const structure = await window.run(DIAGNOSTIC_SCRIPT, null, { inPage: true }).catch(() => null);
    const visited = (await window.history()).slice(0, MOST_VISITED).map(visitedPage);
    const record = {
      time: new Date().toISOString(),
      page: withoutQuery(await window.address()),
      goodsId: goodsIdOf(link),
      structure: { ...(structure as object), visited },
    };
    const saved = (await writeDiagnostic(record).catch(() => false)) === true;
    const advice = saved
      ? '结构诊断已保存到本机，等待维护修复；无需反复读取。'
      : '诊断未保存，请联系维护人员检查日志目录。';
    return refuse(
      `没有在页面里找到商品。请看商品窗口：要求验证，就先验证再读取；商品下架了，就换一个链接。${advice}`,
    );
  }

  /** For a page that embeds no data. */
  async function readPicker(
    window: ForeignWindow,
    page: string,
    link: string,
    guard: Guard,
  ): Promise<Goods | undefined> {
    const { hostname, searchParams } = new URL(page);
    if (hostname === MARKETPLACE.backOffice)
      throw refuse('这是商家后台的页面，读不到商品资料。请粘贴买家看到的商品链接');
    const id = searchParams.get('goods_id') ?? '';
    if (!/^\d+$/.test(id)) return undefined;
    if ((goodsIdOf(link) ?? id) !== id) throw refuse('当前页面与请求商品不一致，请重新打开商品链接');
    usesPicker = true;
    const goods = await readDynamic(window, id, guard);
    usesPicker = goods !== undefined;
    return goods;
  }

  async function readPage(window: ForeignWindow, link: string, guard: Guard): Promise<Goods> {
    await load(window, link, guard);
    let { goods, page } = await findEmbedded(window, guard);
    guard();
    shownProduct = goodsIdOf(page);
    if (!goods) {
      goods = await readPicker(window, page, link, guard);
      guard();
      page = await marketplacePage(window);
    }
    if (!goods) throw wentElsewhere ? refuse(ELSEWHERE) : await explainUnknown(window, link);
    const { goodsID } = goods;
    const others = [goodsIdOf(link), goodsIdOf(await window.address())];
    if (goodsIdOf(page) !== goodsID || others.some(id => id !== null && id !== goodsID))
      throw refuse('页面显示的不是这个商品，没有使用它的资料。请核对链接，再重新读取');
    guard();
    return goods;
  }

  async function withReviews(
    window: ForeignWindow,
    goods: Goods,
    link: string,
    guard: Guard,
  ): Promise<Goods> {
    const { goodsID } = goods;
    shown = '';
    try {
      // The open choice of SKUs would cover the reviews.
      if (usesPicker) await load(window, link, guard);
      return { ...goods, reviewEvidence: await readReviews(window, goodsID, guard) };
    } catch (error) {
      guard();
      return { ...goods, reviewEvidence: reviewsNotRead(goodsID, messageOf(error)) };
    } finally {
      // The next read begins with a page that shows all reviews again.
      shown = '';
    }
  }

  return {
    get busy() {
      return busy;
    },
    async read(text, { reviews = false } = {}) {
      if (busy || loggingOut) throw refuse(BUSY);
      const link = platformURL(text, true);
      const own = login;
      let window: ForeignWindow | undefined;
      const guard = () => {
        if (own !== login) throw refuse(CANCELLED);
        if (window?.closed) throw refuse(READING_WINDOW_CLOSED);
      };
      busy = true;
      usesPicker = false;
      try {
        window = await openWindow();
        guard();
        const goods = await readPage(window, link, guard);
        return reviews ? await withReviews(window, goods, link, guard) : goods;
      } catch (error) {
        if (own === login && !usesPicker) shown = '';
        // Whatever fails then, this is the reason.
        guard();
        throw error;
      } finally {
        if (own === login) busy = false;
      }
    },
    async logout() {
      if (loggingOut) throw refuse('正在退出账号，请稍候');
      loggingOut = true;
      login += 1;
      busy = false;
      try {
        await reading.forgetLogin();
        return { logged_out: true, note: LOGGED_OUT };
      } finally {
        loggingOut = false;
      }
    },
    close: reading.close,
  };
}

/** Where the window is. A page that can't be reached is on no site. */
async function marketplacePage(window: ForeignWindow): Promise<string> {
  const address = await window.address();
  if (!isOnMarketplace(address)) throw refuse(NOT_LOADED);
  return address;
}

function isOnMarketplace(address: string): boolean {
  return isOnDomains(URL.parse(address), MARKETPLACE.domains);
}

function isLoginPage(address: string): boolean {
  return isOnMarketplace(address) && new URL(address).pathname.includes('login');
}

function visitedPage(address: string): { page: string; goodsId?: string | null } {
  if (!isOnMarketplace(address)) return { page: OTHER_PAGE };
  return { page: withoutQuery(address), goodsId: goodsIdOf(address) };
}

/** An address without what may tell who has opened it. */
function withoutQuery(address: string): string {
  const { origin, pathname } = new URL(address);
  return origin + pathname;
}

function goodsIdOf(address: string): string | null {
  return new URL(address).searchParams.get('goods_id');
}
