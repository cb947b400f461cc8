/*
 * Lets the assistant write a new group to six stores, kills the sidecar in the middle, and has the
 * seller check and continue. A store that got another group in between shows whether the continued
 * work writes a store twice. The program and its page are opened once before the test and ended
 * after it.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { pageOf } from '../platform/desktop/index.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';
import { sidecarProcess } from './setup/sidecar-process.ts';

let program: OpenProgram;
let page: Page;
const { button, press, says, fill } = clicksOn(() => page);

before(async () => {
  program = await openProgram();
  page = await pageOf(program.window);
  page.setDefaultTimeout(20_000);
  await page.waitForSelector('main[data-action-page=home]');
});
after(() => program.end());

const open = (key: string) => page.locator(`.nav-menu button[data-page=${key}]`).click();

test('what the seller has agreed to is written once, although the sidecar ends half-way', async () => {
  program.script({ step_ms: 1000, rules: [{ type: 'agent.work.execute', do: 'lose' }] });
  await open('stores');
  await says('山野户外装备店');
  await open('agent');
  await fill('main textarea', '写入 元旦活动');
  await page.keyboard.press('Enter');
  await button('查看明细').click();
  await press('确认以上明细并写入飞书');
  // Any count from 1 to 4 of the 6 will do, so the kill finds some stores written and others not.
  // With slow steps and a look every 50 ms, the moment isn't missed.
  await page.waitForFunction(() => /已写入 [1-4]/.test(document.body.textContent), { polling: 50 });
  process.kill(sidecarProcess(), 'SIGKILL');

  await says('结果未知');
  program.script({ step_ms: 20 });
  // Meanwhile, the seller gives a store that is written already another group.
  await invokeFrom(page)('stores.group.set', { record_id: 'recstore01', group_name: '清仓' });
  await page.locator('.ant-drawer [data-action-label=核对并继续]').click();
  await says('已写入 6/6');
  await page.locator('.ant-drawer-close').click();
  await page.waitForSelector('.ant-drawer-mask', { hidden: true });
  await open('stores');
  await says('清仓');
  const groups = await page.$$eval('main tbody tr.ant-table-row', rows =>
    rows.map(row => row.children[3]?.textContent),
  );
  // The first store keeps the group it got in between. A second write would have put 元旦活动 there
  // again.
  assert.deepEqual(groups, ['清仓', ...Array(5).fill('元旦活动')]);
});
