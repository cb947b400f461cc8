/*
 * Reads a competitor's product from a simulated marketplace and follows its complaints into the
 * request for a plan. On the way it meets the two obstacles a seller can have: not being logged
 * in, and closing the product window during a read. The test sets `sites.answer` to decide how the
 * marketplace responds, and finally looks at what the sidecar was sent.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { ProductReference } from '../contract/products/marketplace-product.ts';
import type { PlanFacts } from '../contract/products/plan-proposal.ts';
import { sidecarRequests } from '../host/sop-api/test-service.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { logIn, openSites, type Sites } from './setup/sites/index.ts';
import { productLink } from './setup/sites/marketplace.ts';

let sites: Sites;
let program: OpenProgram;
let page: Page;
const { button, press, fill, says } = clicksOn(() => page);

before(async () => {
  sites = await openSites();
  program = await openProgram();
  page = await program.homePage();
});
after(async () => {
  // The program goes first, so it doesn't lose the sites while it still runs.
  await program.end();
  await sites.close();
});

test('a plan is told what buyers complain about at a competitor', async () => {
  await page.locator('.nav-menu button[data-page=new-product]').click();
  await page.waitForSelector('main[data-action-page=plan-basic]');
  await button('录入新商品资料').click();
  await press('参考拼多多商品');
  await fill('.intake [placeholder=粘贴拼多多参考商品链接]', productLink('582914407315'));
  await press('读取参考商品');
  await says('请先在商品窗口登录，再点“读取参考商品”');
  // Logs in with the folder that belongs to this program's product window, so the next read finds
  // the login there.
  const shop = await logIn(join(program.root, 'runtime/app-data/product-reader'));

  const asked = Promise.withResolvers<void>();
  // Reports that the request has come, and then never answers, so the read stays under way until
  // the window is closed.
  sites.answer = () => {
    asked.resolve();
    return new Promise(() => {});
  };
  await press('读取参考商品');
  await says('关闭那个窗口就停止读取');
  // Before that, closing the window wouldn't end a read: it would open another one.
  await asked.promise;
  await shop.close();
  await says('商品窗口已关闭，读取已停止。要继续，请再点“读取参考商品”');
  // Takes the hanging answer away, otherwise the next read would wait as well.
  sites.answer = () => undefined;

  await press('读取参考商品');
  await says('买家常说的不足：差评（36）、破损（12）、有异味（9）。');
  await says('买家的评价：容量很大（1045）。');
  await fill('.intake [placeholder^=已选商品自动带入]', '我的收纳箱');
  await press('创建并生成方案');
  await page.waitForSelector('.intake', { hidden: true });
  // The first order for a plan is examined, since the page alone doesn't show what was passed on.
  const [order] = sidecarRequests(program.root, 'builder.sop_plan') as { context?: PlanFacts }[];
  const reference = order?.context?.competitor_reference as ProductReference;
  const { tags, items } = reference.negative_reviews;
  // The order counts too: it is the one shown on the page, from 36 mentions down to 9.
  assert.deepEqual(
    tags.map(({ label }) => label),
    ['差评', '破损', '有异味'],
  );
  assert.match(items[0]?.text ?? '', /盖子第二天就裂了/);
});
