/*
 * Pastes the text a phone shares into the builder page, has the product read, and takes its data
 * over into a saved draft. Both tests use one program, one page and one set of test sites. They
 * must run in this order, because the second relies on the login that the first one made and on
 * its surviving a restart. Where a test needs time during a read, it holds back the product page
 * and releases it later.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { Draft } from '../contract/listings/drafts.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';
import { logIn, openSites, type Sites } from './setup/sites/index.ts';
import { productLink } from './setup/sites/marketplace.ts';

const ID = '582914407315';
const SHARED = `【加厚折叠收纳箱大号家用带盖衣服玩具整理箱】${productLink(ID)} 点击链接直接打开`;
const TITLE = '加厚折叠收纳箱大号家用带盖衣服玩具整理箱';

const root = projectFolder();
let sites: Sites;
let program: OpenProgram;
let page: Page;
/**
 * The page is passed as a function because open() replaces it after a restart, and these helpers
 * must then act on the new one.
 */
const { button, answer, fill, says, tick } = clicksOn(() => page);

async function open(): Promise<void> {
  program = await openProgram(root);
  page = await program.homePage();
  await page.locator('.nav-menu button[data-page=builder]').click();
}

before(async () => {
  sites = await openSites();
  await open();
});
after(async () => {
  await program.end();
  await sites.close();
});

/** Reads the product, whose page comes only after the returned function was called. */
async function readSlowly(): Promise<() => void> {
  const { promise, resolve } = Promise.withResolvers<undefined>();
  // A pending promise holds up only the product page, and undefined leaves the other requests
  // unanswered by this hook. Returning once the page says it is reading lets the caller act in the
  // middle of the read.
  sites.answer = ({ pathname }) => (pathname === '/goods.html' ? promise : undefined);
  await button('读取商品').click();
  await says('正在读取，可以接着填写');
  return () => {
    sites.answer = () => undefined;
    resolve(undefined);
  };
}

async function listing(): Promise<Draft> {
  const invoke = invokeFrom(page);
  const [{ id } = { id: '' }] = await invoke('builder.list');
  return invoke('builder.get', { id });
}

test('the text that a phone shares becomes a filled listing, while the seller goes on with it', async () => {
  await button('新建商品').click();
  await tick('ST01', 'ST03');
  await fill('[aria-label=发布日期]', '2027-02-14');
  await page.keyboard.press('Enter');
  await fill('.link-card textarea', SHARED);
  await button('读取商品').click();
  await says('请先在商品窗口登录，再点“读取商品”');
  await logIn(join(root, 'runtime/app-data/product-reader'));

  const showProduct = await readSlowly();
  await fill('#builder-title', '折叠箱');
  // A typed title reaches the stored draft with a delay. Waiting for it here proves that it was
  // saved before the product's own title replaces it below.
  while ((await listing()).form.title !== '折叠箱') await pause(50);
  showProduct();
  await button('确认使用这些资料').click();
  await answer('确认填入');
  while ((await listing()).form.title !== TITLE) await pause(50);

  const { form, assets } = await listing();
  assert.deepEqual([form.title, form.store_ids?.length, form.publish_date], [TITLE, 2, '2027-02-14']);
  assert.equal(form.skus?.length, 6);
  const kinds = Object.groupBy(assets, ({ category }) => category);
  assert.deepEqual([kinds.main?.length, kinds.detail?.length, kinds.sku?.length], [5, 3, 2]);

  // What is typed after this must not land in the field before.
  await page.locator('[aria-label^=价格]').click();
  await button('检查填写').click();
  await button('去处理').click();
  await page.waitForSelector('[aria-label=一级类目]:focus');
});

test('the login outlasts a restart, until the seller logs out, which also ends a read', async () => {
  // The old program has to be gone before open() starts another on the same folder.
  program.close();
  await program.ended;
  await open();
  await fill('.link-card textarea', SHARED);
  await button('读取商品').click();
  await button('确认使用这些资料').wait();
  // The reading window has stood before the program's.
  await page.waitForFunction(() => document.hasFocus());

  await fill('.link-card textarea', productLink('1'));
  const showProduct = await readSlowly();
  await button('强制退出读取账号').click();
  await answer('强制退出');
  await says('请重新登录');
  // The held page is released only after the logout, so its late arrival must not bring the login
  // back.
  showProduct();
  await button('读取商品').click();
  await says('请先在商品窗口登录，再点“读取商品”');
});
