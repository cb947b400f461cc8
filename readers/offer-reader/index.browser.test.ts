import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { OfferExtract, SearchCard } from '../../contract/sourcing/offers.ts';
import { foreignPageOf } from '../../platform/desktop/foreign-window.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { offerLink, SEARCH_LINK } from '../../tests/setup/sites/wholesale.ts';
import {
  CLOTH,
  CUP_BRUSH,
  HEADLAMP,
  KEYRING,
  SOCKS,
  SOUP_BOWL,
  STORAGE_BOX,
} from '../../tests/setup/sites/wholesale-offers.ts';
import { createOfferReader, EXTRACT_SCRIPT, SEARCH_SCRIPT } from './index.ts';

const root = mkdtempSync(join(tmpdir(), 'offer-reader-'));
const profile = join(root, 'runtime', 'app-data', 'sourcing-1688');
const reader = createOfferReader({ root });
let sites: Sites;

before(async () => {
  sites = await openSites();
});

after(async () => {
  await reader.close();
  await sites.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

/** As the seller does, in the reader's window. */
async function click(selector: string): Promise<void> {
  const page = await foreignPageOf(profile);
  await Promise.all([page.waitForNavigation({ waitUntil: 'domcontentloaded' }), page.click(selector)]);
}

async function search(): Promise<Map<string, SearchCard>> {
  const cards = (await reader.getWindow()?.run(SEARCH_SCRIPT)) as SearchCard[];
  return new Map(cards.map(card => [card.id, card]));
}

test('the seller logs in, searches, and has the offer read to which they have gone', async () => {
  await assert.rejects(reader.readCurrentOffer(), /1688采集浏览器未打开/);
  await reader.open();
  assert.deepEqual(await reader.status(), { logged_in: false, needs_verification: false, url_kind: 'other' });
  await assert.rejects(reader.readOffer(offerLink(SOCKS)), /请先在1688窗口登录/);
  await click('#login');
  await click('#search');
  assert.deepEqual(await reader.status(), { logged_in: true, needs_verification: false, url_kind: 'search' });
  await assert.rejects(reader.readCurrentOffer(), /请在1688商品详情页使用单品采集/);

  const cards = await search();
  assert.equal(cards.size, 13);
  const { rect, ...box } = cards.get(STORAGE_BOX) ?? {};
  assert.ok(rect && rect.width > 200 && rect.y > 50);
  assert.deepEqual(box, {
    id: STORAGE_BOX,
    url: `https://detail.1688.com/offer/${STORAGE_BOX}.html`,
    title: '加厚折叠收纳箱带盖衣服玩具整理箱 工厂直供',
    list_price: 9.8,
    shipping_fee: 0,
    dropship: null,
    sales: '全网2.4万+件',
    repurchase_rate: '回头率 38%',
    origin: '浙江台州',
    shipping_hours: 48,
  });
  const { shipping_fee, dropship, sales, origin } = cards.get(SOCKS) ?? {};
  assert.deepEqual([shipping_fee, dropship, sales, origin], [null, true, '成交 1200笔', null]);
  assert.equal(cards.get(HEADLAMP)?.list_price, 18.5);

  // Its link begins with http and wants a window of its own.
  await click(`a[href^="http:"][href*="${STORAGE_BOX}"]`);
  assert.equal((await reader.status()).url_kind, 'detail');
  assert.equal((await reader.readCurrentOffer()).id, STORAGE_BOX);
  const page = await foreignPageOf(profile);
  assert.equal(await page.evaluate(() => scrollY), 0);
  await page.goBack();
  assert.equal(page.url(), SEARCH_LINK);
});

test('offers are read with all that their pages tell', async () => {
  for (const [id, expected] of Object.entries(OFFERS)) {
    const offer = await reader.readOffer(offerLink(id));
    assert.deepEqual(summary(offer), expected, offer.title ?? id);
  }
});

test('prices and fees are read only when they hold for whoever buys', async () => {
  const price = (text: string) => `<b class="price-info">${text}</b>`;
  const cases: [prices: string[], tiers: [number, number][], shipping: string, fee: number | null][] = [
    [[`<p>2-99双</p>${price('¥28')}`], [[2, 28]], '包邮 偏远地区不包邮', 0],
    [[`<p>1,050-1,999个</p>${price('¥1,280<i>.50</i>')}`], [[1050, 1280.5]], '不包邮', null],
    [[], [], '<i>承诺48小时发货</i><i>2件包邮</i>', null],
    [[], [], '<i>已售860件</i><i>包邮</i>', 0],
    [[`<p>1-9提</p>${price('¥18')}`], [[1, 18]], '卖家承担运费', 0],
    [[`<p>≥12棵</p>${price('¥6')}`], [[12, 6]], '11卷包邮', null],
    [[], [], '运费：¥6.00', 6],
    [[], [], '珠三角包邮', null],
    [[], [], '运费 ¥4-12', null],
    // The price of the cheapest SKU, and of the dearest one.
    [[`<p>≥2件</p>${price('¥9.80')}-${price('¥15.90')}`], [], '满99元包邮', null],
    [[`<p>≥2件</p>${price('¥9.80 ~ 15.90')}`, `<p>≥0.5米</p>${price('¥3')}`], [], '满99元包邮 运费 ¥8', 8],
  ];
  const page = await foreignPageOf(profile);
  for (const [prices, expected, shipping, fee] of cases) {
    await page.evaluate(
      (prices, shipping) => {
        document.body.innerHTML = `<div id="mainPrice">${prices.map(text => `<div class="price-component">${text}</div>`).join('')}</div>
          <div id="shippingServices">${shipping}</div>`;
      },
      prices,
      shipping,
    );
    const offer = (await reader.getWindow()?.run(EXTRACT_SCRIPT, null, { inPage: true })) as OfferExtract;
    const tiers = offer.tiers.map(({ min, price }) => [min, price]);
    assert.deepEqual([tiers, offer.shipping_fee], [expected, fee], shipping);
  }

  // With a price for each colour and for each size, nobody knows what a large red one costs.
  await page.evaluate(() => {
    const dimension = `<div class="feature-item"><h3>规格</h3><div class="expand-view-item">
      <i class="item-label">红</i><i class="item-price-stock">¥3</i></div></div>`;
    document.body.innerHTML = `<div id="skuSelection">${dimension.repeat(2)}</div>`;
  });
  const offer = (await reader.getWindow()?.run(EXTRACT_SCRIPT, null, { inPage: true })) as OfferExtract;
  assert.deepEqual([offer.skus.length, offer.sku_matrix_complete], [2, false]);
});

test('a human check is left to the seller, and an offer that is gone is told from it', async () => {
  await assert.rejects(reader.readOffer(offerLink(KEYRING)), /请在1688窗口完成验证/);
  assert.equal((await reader.status()).needs_verification, true);
  await click('#person');
  assert.equal((await reader.readCurrentOffer()).id, KEYRING);

  const gone =
    '<div id="productTitle" onclick="go()">商品已下架<script>go()</script><input value="小店"></div>';
  sites.answer = ({ pathname }) => (pathname === '/offer/1.html' ? gone : undefined);
  await assert.rejects(reader.readOffer(offerLink('1')), /可能已下架/);
  assert.equal((await reader.status()).logged_in, true);
  const copy = readFileSync(join(root, 'runtime', 'logs', 'reader-exports', 'offer.html'), 'utf8');
  assert.match(copy, /default-src 'none'">.*<div id="productTitle">商品已下架<\/div>$/);
});

/** As the next start of the program finds it. */
const isLoggedInLater = async () => (await createOfferReader({ root }).status()).logged_in;

test('logging out ends a read and leaves nothing of the login', async () => {
  assert.equal(await isLoggedInLater(), true);
  const asked = Promise.withResolvers<void>();
  sites.answer = ({ pathname }) => {
    if (pathname !== '/offer/2.html') return undefined;
    asked.resolve();
    return new Promise(() => {});
  };
  const reading = assert.rejects(reader.readOffer(offerLink('2')), /1688窗口已关闭，采集已停止/);
  await asked.promise;
  assert.equal((await reader.status()).logged_in, true);
  assert.match((await reader.logout()).note, /已退出1688账号/);
  await reading;
  assert.equal(existsSync(profile), false);
  assert.equal((await reader.status()).logged_in, false);
  assert.equal(await isLoggedInLater(), false);
  await assert.rejects(reader.readOffer(offerLink(SOCKS)), /请先在1688窗口登录/);
});

/** A SKU: its specs, its price, from how many pieces, and the price of a single piece that goes to a buyer. */
type Sku = [specs: string, price: number | null, min: number | undefined, dropship: number | null];

interface Summary {
  skus: Sku[];
  tiers: [number, number][];
  fee: number | null;
  /** How many pictures: main ones, those of SKUs, and those of the description. */
  pictures: [number, number, number];
  attributes: number;
  missing: string[];
}

function summary({ skus, tiers, shipping_fee, images, attributes, missing }: OfferExtract): Summary {
  return {
    skus: skus.map(({ specs, price, tiers: [tier], dropship_price }) => [
      specs.map(({ name, value }) => `${name}:${value}`).join(' '),
      ...([price, tier?.min, dropship_price] as const),
    ]),
    tiers: tiers.map(({ min, price }) => [min, price]),
    fee: shipping_fee,
    pictures: [images.primary.length, images.sku.length, images.detail.length],
    attributes: attributes.length,
    missing,
  };
}

const OFFERS: Record<string, Summary> = {
  // Two dimensions, all SKUs in the page's state. The description comes when it is scrolled into view.
  [STORAGE_BOX]: {
    skus: ['奶油白', '雾霾蓝'].flatMap((color): Sku[] => [
      [`颜色:${color} 尺寸:小号 28L`, 9.8, 2, null],
      [`颜色:${color} 尺寸:中号 45L`, 12.6, 2, null],
      [`颜色:${color} 尺寸:大号 60L`, 15.9, 2, null],
    ]),
    tiers: [
      [2, 9.8],
      [50, 9.2],
    ],
    fee: 0,
    pictures: [4, 2, 2],
    attributes: 3,
    missing: [],
  },
  // One SKU without specs.
  [CUP_BRUSH]: {
    skus: [['', 3.2, 10, null]],
    tiers: [[10, 3.2]],
    fee: 4.5,
    pictures: [4, 0, 2],
    attributes: 1,
    missing: [],
  },
  // No state. Prices for newcomers and first pieces don't count, nor do pictures from elsewhere.
  [SOCKS]: {
    skus: ['黑色', '白色', '深灰', '藏青'].map((color): Sku => [`颜色:${color}`, 2.6, 5, 3.5]),
    tiers: [
      [5, 2.6],
      [100, 2.3],
    ],
    fee: null,
    pictures: [4, 4, 2],
    attributes: 2,
    missing: ['shipping_fee'],
  },
  // No state, and only the rows of the selected value.
  [SOUP_BOWL]: {
    skus: [
      ['款式:无盖 口径:20cm', 15.8, 3, null],
      ['款式:无盖 口径:24cm', 19.8, 3, null],
    ],
    tiers: [[3, 15.8]],
    fee: 8,
    pictures: [4, 2, 2],
    attributes: 1,
    missing: ['sku_matrix'],
  },
  // A state with a price that only the page shows, and one that nobody knows.
  [CLOTH]: {
    skus: [
      ['规格:5条装', 4.9, 20, null],
      ['规格:10条装', 8.5, 20, null],
      ['规格:20条装', null, undefined, null],
    ],
    tiers: [[20, 4.9]],
    fee: 0,
    pictures: [4, 2, 2],
    attributes: 1,
    missing: [],
  },
  // SKUs that don't cost the same: the one price of a single piece is none of theirs.
  [HEADLAMP]: {
    skus: [
      ['型号:单锂电', 18.5, 2, null],
      ['型号:双锂电', 26, 2, null],
      ['型号:礼盒装', 1180, 2, null],
    ],
    tiers: [[2, 18.5]],
    fee: 5,
    pictures: [4, 3, 2],
    attributes: 1,
    missing: [],
  },
};
