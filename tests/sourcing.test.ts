/*
 * Follows offers from the market's results through the program's dialog to finished plans, and
 * checks their prices, attachments and kinds of images. Two pages take part: `market` is the one
 * that the program opens for the market, and `page` is the program's own. The test sites are
 * opened before the program and closed after it, so they are there as long as it runs.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { ProductView } from '../contract/products/listing-jobs.ts';
import { foreignPageOf } from '../platform/desktop/foreign-window.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';
import { logIn, openSites, type Sites } from './setup/sites/index.ts';
import { SEARCH_LINK } from './setup/sites/wholesale.ts';
import { CUP_BRUSH, SOUP_BOWL, STORAGE_BOX } from './setup/sites/wholesale-offers.ts';

/** While it still grows, a click would miss. */
const DIALOG = '[role=dialog]:not([class*="-zoom-"])';

const root = projectFolder();
/**
 * The market's page is found by this folder, so it has to be the one that the program uses for it.
 */
const profile = join(root, 'runtime/app-data/sourcing-1688');
let sites: Sites;
let program: OpenProgram;
let page: Page;
/**
 * A function is passed because `page` gets its value only in `before`.
 */
const { button, press, says, fill } = clicksOn(() => page);

before(async () => {
  sites = await openSites();
  program = await openProgram(root);
  page = await program.homePage();
  await page.locator('.nav-menu button[data-page=sourcing-1688]').click();
});
after(async () => {
  await program.end();
  await sites.close();
});

/** Clicks what the program has put into the page of the market. */
async function clickIn(market: Page, selector: string): Promise<void> {
  // `>>>` also searches shadow roots, which a plain selector doesn't enter. The loop tries again
  // every 50 ms and has no limit of its own.
  for (;;) {
    const element = await market.$(`>>> ${selector}`);
    if (element) return element.click();
    await pause(50);
  }
}

test('offers that were ticked on the results become plans with the prices that the seller has last seen', async () => {
  await button('打开1688').click();
  // The lookup can fail while the window is still opening, so a failure counts as "not there yet".
  while (!(await foreignPageOf(profile).catch(() => undefined))) await pause(100);
  const market = await foreignPageOf(profile);
  await market.goto(SEARCH_LINK);
  await logIn(profile);
  await clickIn(market, '[data-filter=min]');
  await market.keyboard.type('15');
  for (const id of [STORAGE_BOX, CUP_BRUSH, SOUP_BOWL])
    await clickIn(market, `[data-offer-id="${id}"] input`);
  await clickIn(market, '[data-action=batch]');

  // The first plan takes so long that the second offer waits in the queue.
  program.script({ model_ms: 15_000 });
  await page.locator(`${DIALOG} [aria-label=图片用途]`).click();
  await page.locator('.ant-select-item[title=真实产品图]').click();
  await press('生成商品方案', '折叠收纳箱');
  await press('生成商品方案', '长柄杯刷');
  await press('跳过这款', '搪瓷汤盆');

  // The price is changed while this offer still waits. Its plan is made later and has to start
  // from 16.80, which the loop below expects as 16.8.
  await open('长柄杯刷');
  await fill(`${DIALOG} [aria-label^=售价]`, '16.80');
  await page.keyboard.press('Enter');
  await says('售价 16.80 元');
  await page.locator('[role=dialog] [aria-label=关闭]').click();
  // The delay ends only after the page has confirmed the new price, so the plan can't overtake the
  // change.
  program.script({ model_ms: 0 });

  // The brush has one SKU with the typed price. The box has six: three prices, 19.6, 25.2 and
  // 31.8, which come twice in the same order.
  for (const [name, prices] of [
    ['长柄杯刷', [16.8]],
    ['折叠收纳箱', [19.6, 25.2, 31.8, 19.6, 25.2, 31.8]],
  ] as const) {
    await page.locator('.nav-menu button[data-page=sourcing-1688]').click();
    // Name and state have to stand in the same row, otherwise another offer that is finished would
    // end the wait too early.
    await page.locator(`::-p-xpath(//tr[contains(., "${name}") and contains(., "已生成")])`).wait();
    await open(name);
    await page.waitForSelector('main[data-action-page=plan-check]');
    const { form, preparation } = await openedPlan();
    assert.deepEqual(
      form.skus?.map(({ price }) => price),
      prices,
    );
    const roles = preparation.attachments.map(({ role }) => role);
    assert.equal(roles.filter(role => role === 'product_primary').length, 1);
    const kinds = new Set(preparation.operation_plan?.proposed?.images?.map(({ kind }) => kind));
    // A set keeps the order of first appearance, so this also checks that main images come before
    // detail images, and those before SKU images.
    assert.deepEqual([...kinds], ['main', 'detail', 'sku']);
  }
});

/** Opens an offer of the list, or its plan. */
async function open(name: string): Promise<void> {
  // A dialog that is still closing would lie over the table and catch the click.
  await page.waitForSelector('.ant-modal-wrap:not([style*="display: none"])', { hidden: true });
  await page.locator(`main table ::-p-text(${name})`).click();
}

async function openedPlan(): Promise<ProductView> {
  // The id is what the page has stored as its selection, so the plan has to be open before this is
  // called.
  const id = await page.evaluate(() => localStorage.getItem('sop.selected') ?? '');
  return (await invokeFrom(page)('sop.get', { id })) as ProductView;
}
