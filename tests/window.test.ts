/*
 * Runs the program in its window and checks what all work in it rests on: menu, appearance,
 * display size, the Feishu connection, recovery of the sidecar, access to files and the layout of
 * the top bar. Most steps go through the page, while files, logs and `program.router` show what
 * happened behind it. The tests share one program and one page, so settings and window size that
 * one test leaves are there for the next.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import type { Page } from 'puppeteer-core';
import { localImageUrl } from '../screens/kit/local-image.ts';
import { EXPECTED_TABLES } from '../sidecar/feishu-template.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { sidecarProcess } from './setup/sidecar-process.ts';

let program: OpenProgram;
let page: Page;

before(async () => {
  program = await openProgram();
  page = await program.homePage();
});
after(() => program.end());

async function openPage(key: string): Promise<void> {
  await page.click(`.nav-menu button[data-page=${key}]`);
  // The menu's `new-product` leads to a page that calls itself `plan-basic`; for the other keys
  // both names are the same. A page that is still busy doesn't count as shown.
  const shown = key === 'new-product' ? 'plan-basic' : key;
  await page.waitForSelector(`main[data-action-page=${shown}]:not([aria-busy=true])`);
}

/** Waits until a part of the page contains the text. */
async function says(selector: string, text: string): Promise<void> {
  // The function runs inside the page and can't see variables from here, so both values are handed
  // over as arguments. An element that doesn't exist yet counts as "not yet" and isn't an error.
  await page.waitForFunction(
    (selector, text) => document.querySelector(selector)?.textContent?.includes(text),
    { polling: 50 },
    selector,
    text,
  );
}

/** Replaces the text of a field with the keyboard. */
async function enter(field: string, text: string): Promise<void> {
  // Three clicks select the text that is there. Without that, the new text would be added to the
  // old one.
  await page.click(field, { count: 3 });
  await page.keyboard.press('Backspace');
  await page.keyboard.type(text);
}

test('the home page counts the past runs, and the menu leads to every page', async () => {
  await says('.run-counter', '20');
  // The keys come from the menu itself, so a new page is visited without being listed here. The
  // count makes an entry that is added or lost show up.
  const keys = await page.$$eval('.nav-menu button[data-page]', buttons =>
    buttons.map(button => button.dataset.page),
  );
  assert.equal(keys.length, 12);
  for (const key of keys) {
    await openPage(String(key));
    assert.equal(await page.$('.region-error'), null, `${key} failed`);
    assert.equal(await page.$('.template-notice'), null, `${key} begins with an upgrade`);
    assert.ok(await page.$('main .panel'), `${key} is empty`);
  }
  // Comes after the tour, to find errors that were logged although the page still looked complete.
  assert.doesNotMatch(program.log(), /ui-error/);
});

test('colours and display size change at once and are saved', async () => {
  await openPage('settings');
  for (const [index, palette] of ['blue', 'teal', 'gold', 'business'].entries()) {
    // `nth-child` counts from 1 and the index from 0, so blue is option 1 and business option 4.
    await page.click(`.appearance-option:nth-child(${index + 1})`);
    await page.waitForSelector(`html[data-appearance=${palette}]`);
  }

  // A larger display leaves fewer CSS pixels in the same window: at 110%, a width of 1100 would
  // become 1000. Control+0 has to bring back exactly the width measured here.
  const width = await page.evaluate(() => innerWidth);
  await page.click('[data-action-label="较大（110%）"]');
  await page.waitForFunction(before => innerWidth < before, { polling: 50 }, width);
  assert.equal(readFileSync(join(program.root, 'runtime/display-size.json'), 'utf8'), '{"percent":110}\n');
  await page.keyboard.down('Control');
  await page.keyboard.press('0');
  await page.keyboard.up('Control');
  await page.waitForFunction(before => innerWidth === before, { polling: 50 }, width);
});

test('the Feishu connection is saved, and older tables are upgraded after a question', async () => {
  const fixtures = join(program.root, 'runtime/sidecar-fixtures');
  mkdirSync(fixtures);
  // Only 上架任务 differs from the expected tables: it lacks its last entry, which is enough for the
  // program to offer an upgrade.
  const older = { ...EXPECTED_TABLES, 上架任务: EXPECTED_TABLES.上架任务?.slice(0, -1) };
  writeFileSync(join(fixtures, 'feishu-tables.json'), JSON.stringify(older));
  await openPage('home');
  await openPage('settings');
  await page.locator('[data-action-label=填写连接]').click();
  // No field is clicked before typing, so the form itself has to put the focus into the right one.
  await page.keyboard.type('cli_new');
  await page.click('[data-action-label=保存设置]');
  // With only the first value filled in, saving has to be refused, and the card asks for the link.
  await says('.connection-card', '请粘贴飞书多维表格完整链接');
  await enter('#feishu-connection_feishu_base_url', 'https://example.feishu.cn/base/new');
  await enter('#feishu-connection_feishu_app_secret', 's3cret-value');
  await page.click('[data-action-label=保存设置]');
  await says('.ant-message', '飞书连接已保存');
  await says('.connection-card', '连接已保存');
  const stored = await program.router.invoke('settings.get');
  assert.equal(stored.feishu_base_url, 'https://example.feishu.cn/base/new');

  // On the other pages, a notice in the top bar leads back here.
  await openPage('home');
  await page.locator('.page-heading [data-action-label=去升级]').click();
  // `page.click` doesn't wait until a button is enabled, so that has to be awaited first.
  await page.waitForSelector('[data-action-label=升级模板]:not([disabled])');
  await page.click('[data-action-label=升级模板]');
  // After the dialog has stopped moving.
  await page.locator('.ant-modal-confirm:not([class*="-zoom-"]) [data-ui-role=primary]').click();
  await page.waitForFunction(() => document.querySelector('main')?.textContent?.includes('备份与执行记录'));
  // Read at the end, when the secret has been through saving and upgrading, and neither file may
  // contain it.
  for (const file of ['startup.log', 'sidecar-requests.jsonl']) {
    assert.doesNotMatch(readFileSync(join(program.root, 'runtime/logs', file), 'utf8'), /s3cret-value/);
  }
});

test('when the sidecar is killed, its open request fails, and the next one is answered', {
  skip: process.platform !== 'linux' && 'Only Linux lists processes in files',
}, async () => {
  program.script({ rules: [{ type: 'category.sync', do: 'hang' }] });
  // Not awaited here, since the answer is to stay out until the kill. Both outcomes become a text,
  // so a rejection is handled at once, and "answered" would fail the match below.
  const synced = page.evaluate(() =>
    window.listingApp.invoke('category.sync').then(
      () => 'answered',
      (error: Error) => error.message,
    ),
  );
  // This call and the next one let the hanging request get on its way. If the kill came earlier,
  // there might be no open request that could fail.
  await page.evaluate(() => {});
  await program.router.invoke('settings.get');
  process.kill(sidecarProcess(), 'SIGKILL');
  assert.match(await synced, /服务退出/);

  await openPage('home');
  await says('.run-counter', '20');
});

test('the page can load images of the project, but no other files except its own', async () => {
  // The space and the # in the name test the encoding: a bare # would begin a fragment, and the
  // path would end before it.
  const image = join(program.root, 'runtime/task-builder/主图 #1.png');
  copyFileSync(new URL('../docs/images/home.png', import.meta.url), image);
  const outside = fileURLToPath(new URL('../docs/images/home.png', import.meta.url));
  // The second address has the same picture as the first, so its place decides and not its
  // content. The database shows that lying in the project isn't enough either. In the fifth
  // address, %2f keeps the browser from resolving the dots itself, so they reach the program.
  const cases: [address: string, seen: boolean][] = [
    [localImageUrl(image), true],
    [localImageUrl(outside), false],
    [localImageUrl(join(program.root, 'runtime/app.db')), false],
    [localImageUrl('/etc/hostname'), false],
    ['/..%2f..%2fpackage.json', false],
    ['https://example.com/', false],
  ];
  for (const [address, seen] of cases) {
    // A fetch that is rejected and an answer with an error status both count as not seen.
    const fetched = await page.evaluate(
      address =>
        fetch(address).then(
          answer => answer.ok,
          () => false,
        ),
      address,
    );
    assert.equal(fetched, seen, address);
  }
});

test('a long status pushes nothing out of the top bar', async () => {
  await page.setViewport({ width: 1080, height: 680 });
  // `padEnd` repeats the filler and cuts it off, so both texts are exactly 60 characters long.
  const message = 'ST02 · 小满厨房生活馆：正在上传第 4/10 张图片'.padEnd(60, '，请不要关闭店铺窗口');
  const stage = '正在上架'.padEnd(60, '，请稍候');
  const line = { type: 'task.progress', stage, message, execution_live: true };
  program.script({ emit: [{ id: 'long', after_ms: 0, line }] });
  await program.router.invoke('settings.get');
  await says('.status-pill', message);
  const parts = '.page-heading h4, .status-pill-message, .update-button';
  // The elements come in the order of the document, not of the selector, so these three names rely
  // on their order in the page.
  const [title, status, button] = await page.$$eval(parts, found =>
    found.map(part => part.getBoundingClientRect().toJSON()),
  );
  // Each part has to end before the next one begins, and the last one inside the width of 1080.
  // The scroll width then shows that nothing else sticks out.
  assert.ok(title.right < status.left && status.right < button.left && button.right < 1080);
  assert.equal(await page.evaluate(() => document.documentElement.scrollWidth), 1080);
});
