/*
 * Tries the overlay in a real browser window against test sites. The reader opens the window, the
 * overlay polls it, and Puppeteer acts as the seller in the same page. The tests share one window
 * and one overlay, whose surroundings are fakes that read and write the variables below, so
 * `beforeEach` resets these and loads the search page again. The tests wait for what the overlay
 * shows, because it answers only with its next poll.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { SourcingSettings } from '../../contract/sourcing/preview.ts';
import type { SourcingEvent } from '../../contract/sourcing/records.ts';
import { refuse } from '../../platform/refusal.ts';
import { createOfferReader } from '../../readers/offer-reader/index.ts';
import { logIn, openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { offerLink, SEARCH_LINK } from '../../tests/setup/sites/wholesale.ts';
import { CUP_BRUSH, KEYRING, SOCKS, STORAGE_BOX } from '../../tests/setup/sites/wholesale-offers.ts';
import { createOverlay } from './index.ts';

const NO_FILTERS = { onlyDropship: false, minPrice: null, maxPrice: null, shippingHours: null };

const root = mkdtempSync(join(tmpdir(), 'overlay-'));
const reader = createOfferReader({ root });
let sites: Sites;
let page: Page;

let settings: SourcingSettings;
let carriedOut: [action: string, urls: string[]][] = [];
let told: SourcingEvent[] = [];
/**
 * What `carryOut` does once it has noted the call. A test replaces it to refuse, or to stay busy.
 */
let work: () => Promise<unknown>;

const overlay = createOverlay({
  settings: async () => settings,
  async saveFilters(filters) {
    // A new object, so that `NO_FILTERS` stays as it is for the next tests.
    settings = { ...settings, filters };
  },
  generated: async () => new Set([CUP_BRUSH]),
  // The fixed values come after the reader's own and win, so no batch or collecting shows up
  // unless a click causes it.
  status: async () => ({
    ...(await reader.status()),
    is_collecting: false,
    batch_paused: false,
    batch_remaining: 0,
    awaiting_record_id: '',
  }),
  carryOut(action, urls) {
    // Noted before the work runs, so a refused action can be checked as well.
    carriedOut.push([action, urls]);
    return work();
  },
  tell: event => told.push(event),
});

before(async () => {
  sites = await openSites();
  await reader.open();
  // The window exists only once the reader is open. The overlay is installed before the first page
  // loads.
  const window = reader.getWindow();
  assert.ok(window);
  overlay.install(window);
  await window.load(SEARCH_LINK);
  page = await logIn(join(root, 'runtime', 'app-data', 'sourcing-1688'));
});

after(async () => {
  // The poll ends before its window closes. The folder goes last, since the browser uses files in
  // it until then, and may need a few tries.
  overlay.remove();
  await reader.close();
  await sites.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

beforeEach(async () => {
  // Set before the page loads, because the overlay takes the stored filters when it opens in a new
  // page.
  settings = { multiplier: 2, image_mode: null, filters: NO_FILTERS };
  carriedOut = [];
  told = [];
  work = async () => {};
  await page.goto(SEARCH_LINK);
  await shown(`[data-offer-id="${KEYRING}"]`);
});

/** An element of the overlay, as soon as there is one. */
const shown = (selector: string) => until(() => page.$(`>>> ${selector}`));
/**
 * Puppeteer moves the mouse and presses it, so the page gets the event of a real user, unlike with
 * `element.click()`.
 */
const click = async (selector: string) => (await shown(selector)).click();
const tickOf = (id: string) => `[data-offer-id="${id}"] input`;
const textOf = async (selector: string) => (await shown(selector)).evaluate(element => element.textContent);

/** Until the toolbar or its notice says it. */
const isSaid = (text: string) => until(async () => (await textOf('.toolbar'))?.includes(text));

/**
 * Asks every 20 ms for up to 10 seconds. Null, false, 0 and an empty text all mean "not yet",
 * while an error from `find` ends the wait at once.
 */
async function until<T>(find: () => T | Promise<T>): Promise<NonNullable<T>> {
  for (const began = Date.now(); Date.now() - began < 10_000; await pause(20)) {
    const found = await find();
    if (found) return found;
  }
  // The source of `find` in the message shows what was being waited for.
  throw new Error(`Never so: ${find}`);
}

test('labels say what an offer would sell for, and filters leave out what doesn’t match', async () => {
  assert.equal(
    await textOf(`[data-offer-id="${CUP_BRUSH}"]`),
    '已生成 · 一件代发 · 估算售价 ¥15.40 · 运费 ¥4.50 · 已售860件 · 回头率未读到 · 发货地未读到 · 时效未读到',
  );
  for (const id of [STORAGE_BOX, CUP_BRUSH, SOCKS]) await click(tickOf(id));
  await isSaid('（3）');

  // The cup brush sells for 15.40, which is below 16, so of three ticked offers only the storage
  // box remains.
  await (await shown('[data-filter=min]')).type('16');
  // Of the socks, nobody knows the shipping fee, and so the price.
  await isSaid('（1）');
  for (const id of [CUP_BRUSH, SOCKS])
    assert.equal(await (await shown(tickOf(id))).evaluate(tick => (tick as HTMLInputElement).disabled), true);
  // The filter holds in the page first and is stored by a later poll. A reload before that would
  // lose it.
  await until(() => settings.filters.minPrice === 16);

  await page.reload();
  // Nothing has been typed since the reload, so the filter must have come from the settings.
  await shown(`${tickOf(CUP_BRUSH)}:disabled`);
});

test('ticked offers are handed over, and a refusal is said beside the toolbar', async () => {
  await click('[data-filter=dropship]');
  await click('[data-batch=all]');
  await isSaid('（8）');
  // Set before the click, as the poll may carry out the action right after it.
  work = async () => {
    throw refuse('请先处理刚才采集的商品');
  };
  await click('[data-action=batch]');
  await isSaid('请先处理刚才采集的商品');
  // The defaults make a missing call fail in the comparison below, not while destructuring.
  const [[action, urls] = []] = carriedOut;
  assert.deepEqual([action, urls?.length], ['batch', 8]);
  // The cup brush has a plan already, yet it is ticked here, where there is room for all 8
  // matches.
  assert.equal(urls?.[0], `https://detail.1688.com/offer/${CUP_BRUSH}.html`);
  // Only the last event counts, since the poll may have told of the status before.
  assert.deepEqual(told.at(-1), {
    type: 'sourcing1688.status',
    needs_review: true,
    message: '请先处理刚才采集的商品',
  });
});

test('no more offers are ticked at once than can be collected', async () => {
  await page.evaluate(() => scrollTo(0, document.body.scrollHeight));
  // This offer is among the results that load at the end of the page, so there are now more than
  // 20 to choose from.
  await shown('[data-offer-id="760100200391"]');
  await click('[data-batch=all]');
  await isSaid('（20）');
  assert.equal(await textOf('.limit'), '一次最多采集 20 款');
  // It has a plan already.
  assert.equal(
    await (await shown(tickOf(CUP_BRUSH))).evaluate(tick => (tick as HTMLInputElement).checked),
    false,
  );
  // Ticking by hand can go past the limit. The seller is then told how many to untick.
  await click('.box:last-child input');
  await isSaid('（21）');
  assert.equal(await textOf('.limit'), '一次最多采集 20 款，请取消 1 款');
});

test('labels stay on their cards while the page scrolls, and never lie over its header', async () => {
  /** How far labels are from their cards, and whether one can be clicked in the header. */
  const measure = () =>
    page.evaluate(async () => {
      // The first callback runs before a frame is drawn, the second after it, so labels have had a
      // frame to follow the scrolling.
      await new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn)));
      const layer = document.querySelector('[data-sourcing-cards]');
      const header = document.querySelector('.bar')?.getBoundingClientRect();
      const found = { onCards: 0, elsewhere: 0, overHeader: 0 };
      for (const label of layer?.shadowRoot?.querySelectorAll('.label') ?? []) {
        const { left, top, width } = label.getBoundingClientRect();
        // A label without width isn't shown, so it has no place to compare.
        if (width === 0) continue;
        const id = label.closest<HTMLElement>('[data-offer-id]')?.dataset.offerId;
        const link = document.querySelector(`.results a[href*="${id}"]`);
        const card = link?.closest('.results > *')?.getBoundingClientRect();
        // Less than a pixel of difference is allowed for rounding.
        const isOnCard = card && Math.abs(card.left - left) < 1 && Math.abs(card.top - top) < 1;
        found[isOnCard ? 'onCards' : 'elsewhere']++;
        const y = top + 25;
        // For a point on something in a shadow tree, the document answers with its host, so a
        // label that covers the header shows up as `layer`.
        if (header && y < header.bottom && document.elementFromPoint(left + 50, y) === layer)
          found.overHeader++;
      }
      return found;
    });

  assert.deepEqual(await measure(), { onCards: 13, elsewhere: 0, overHeader: 0 });
  for (const top of [40, 75, 390]) {
    await page.evaluate(top => scrollTo(0, top), top);
    // How many labels are visible depends on the position, so their number is left out of the
    // comparison.
    assert.deepEqual({ ...(await measure()), onCards: 0 }, { onCards: 0, elsewhere: 0, overHeader: 0 });
  }

  // More results come at the end of the page.
  await page.evaluate(() => scrollTo(0, document.body.scrollHeight));
  await shown('[data-offer-id="760100200391"]');
  assert.equal((await measure()).elsewhere, 0);

  // Some pages scroll inside an element. What has left it has no label, and the page gets no longer by them.
  await page.evaluate(() => {
    const results = document.querySelector<HTMLElement>('.results');
    if (results) Object.assign(results.style, { height: '500px', overflow: 'auto' });
    scrollTo(0, 0);
    results?.scrollTo(0, 700);
  });
  const { elsewhere } = await until(async () => {
    const found = await measure();
    // More than 3 and fewer than 15 labels means that those of cards scrolled out of the box are
    // gone, while others still show.
    return found.onCards > 3 && found.onCards < 15 ? found : null;
  });
  assert.equal(elsewhere, 0);
  // Labels placed at cards outside the box would otherwise stretch the document.
  assert.ok((await page.evaluate(() => document.documentElement.scrollHeight)) < 1000);
});

test('the toolbar is on each page, and an offer is read once at a time', async () => {
  await page.goto(offerLink(STORAGE_BOX));
  // Keeps the reading unfinished until the test resolves it, so that the busy toolbar can be seen.
  const reading = Promise.withResolvers<void>();
  work = () => reading.promise;
  const collect = await shown('[data-action=collect]:enabled');
  await collect.click();
  // The second click may come before the page knows that reading has begun, the third comes after.
  // Neither may start another reading.
  await collect.click();
  await isSaid('正在读取商品');
  await collect.click();
  assert.deepEqual(carriedOut, [['collect', []]]);
  reading.resolve();
  await shown('[data-action=collect]:enabled');

  // Some pages replace all that they show, and go to another address without being loaded.
  await page.evaluate(() => {
    // This takes away head and body with all they hold, and the address changes without a load.
    // The toolbar has to show again, with collecting disabled because the new address isn't that
    // of an offer.
    document.documentElement.replaceChildren(document.createElement('body'));
    history.pushState(null, '', '/');
  });
  await shown('[data-action=collect]:disabled');
});

test('a page gets nothing by imitating clicks', async () => {
  await page.evaluate(() => {
    const bar = document.querySelector('[data-sourcing-toolbar]');
    // Besides the clicks, the page also tries to ask for a logout through an attribute.
    bar?.setAttribute('data-request', 'logout');
    for (const host of document.querySelectorAll(
      '[data-sourcing-toolbar],[data-sourcing-search],[data-sourcing-cards]',
    ))
      for (const element of host.shadowRoot?.querySelectorAll<HTMLElement>('label,input,button') ?? []) {
        // Events made by a script have `isTrusted` false, which tells them from those of the
        // seller.
        element.click();
        element.dispatchEvent(new Event('change', { bubbles: true }));
      }
  });
  // What the seller clicks comes after all that.
  await click(tickOf(SOCKS));
  await click('[data-action=batch]');
  await until(() => carriedOut.length > 0);
  // Anything the imitated clicks had set off would stand before this one call or add links to it.
  assert.deepEqual(carriedOut, [['batch', [`https://detail.1688.com/offer/${SOCKS}.html`]]]);
  assert.deepEqual(settings.filters, NO_FILTERS);
});
