/*
 * Operates the desktop's dialogs as a seller would, in browser windows controlled with Puppeteer.
 * Each test first asks for a dialog without awaiting the answer, then finds the new window and
 * acts on it, and only then awaits the answer; awaiting it earlier would hang. The tests share one
 * desktop, one page and one temporary folder, so each must finish its dialogs before the next
 * begins.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { Page, Target } from 'puppeteer-core';
import { pageOf } from './index.ts';
import { testDesktop, testWindow } from './test-desktop.ts';

const folder = mkdtempSync(join(tmpdir(), '素材-'));
after(() => rmSync(folder, { recursive: true }));
/**
 * Spaces, brackets, # and Chinese characters would reveal a path that comes back escaped or cut.
 */
const images = ['主图 (1) #.png', '2.jpg'].map(name => join(folder, name));
/** Some systems put it beside the photo. */
const leftover = join(folder, '._2.jpg');
for (const file of [...images, leftover]) writeFileSync(file, '');
mkdirSync(join(folder, '空文件夹'));
// The folder tests below click names in this folder without navigating to it first, so the dialogs
// have to start here.
process.env.HOME = folder;

const desktop = testDesktop();
const page = await pageOf(await testWindow(desktop));
const question = { title: '删除草稿', message: '要删除草稿吗？', buttons: ['取消', '删除'] } as const;

/**
 * Dialogs that were already handled. waitForTarget also matches windows that exist already, so a
 * dialog that is still closing could be taken for the next one.
 */
const seen = new Set<Target>();

/** Waits for the next dialog. */
async function dialog(): Promise<Page> {
  const isNew = (target: Target) => target.url().startsWith('about:blank#') && !seen.has(target);
  const target = await page.browser().waitForTarget(isNew);
  seen.add(target);
  const opened = await target.page();
  assert.ok(opened);
  // The window can exist before its content does.
  await opened.waitForSelector('button');
  return opened;
}

async function press(dialog: Page, label: string): Promise<void> {
  await dialog.locator(`::-p-xpath(//button[.="${label}"])`).click();
}

test("the seller's chosen files are returned with their real paths, a cancelled choice as null", async () => {
  const filters = [{ name: '图片', extensions: ['png', 'jpg'] }];
  for (const chosen of [images, null]) {
    // Has to be waited for before the dialog is requested, or Puppeteer could miss its opening.
    const opened = page.waitForFileChooser();
    const answer = desktop.chooseFiles({ title: '选择图片', filters, multiple: true });
    const chooser = await opened;
    // The leftover is chosen too, but isn't expected in the answer: chooseFiles drops system files
    // when others remain.
    await (chosen ? chooser.accept([...chosen, leftover]) : chooser.cancel());
    assert.deepEqual(await answer, chosen);
  }
});

test('a question is answered by its buttons and keys; closing it counts as the first button', async () => {
  // The number is the index in the question's buttons: 0 is 取消, 1 is 删除. Only a click on the
  // second button may delete.
  const ways: [string, (dialog: Page) => Promise<unknown>, number][] = [
    ['second button', dialog => press(dialog, '删除'), 1],
    ['Enter', dialog => dialog.keyboard.down('Enter'), 0],
    ['Escape', dialog => dialog.keyboard.down('Escape'), 0],
    ['closed', dialog => dialog.close(), 0],
  ];
  for (const [name, act, index] of ways) {
    const answer = desktop.ask(question);
    // The window may be closed before it has confirmed the key.
    await act(await dialog()).catch(() => {});
    assert.equal(await answer, index, name);
  }
});

test('a long list hides neither the next paragraph nor the buttons', async () => {
  const lines = Array.from({ length: 100 }, (_, index) => `SKU ${index}`).join('\n');
  const answer = desktop.ask({ ...question, detail: `${lines}\n\n价格过低` });
  const opened = await dialog();
  const last = `[...document.querySelectorAll('p:last-of-type, button')]`;
  await opened.waitForFunction(`${last}.every(part => part.getBoundingClientRect().bottom <= innerHeight)`);
  // A hundred lines don't fit in this height, so the window can't simply have grown with the list.
  assert.ok(Number(await opened.evaluate('outerHeight')) < 600);
  await press(opened, '删除');
  assert.equal(await answer, 1);
});

test('a second dialog waits for the first, and the page takes no clicks meanwhile', async () => {
  const answers = [desktop.ask(question), desktop.ask({ ...question, title: '第二个' })];
  const first = await dialog();
  assert.equal(await first.title(), '删除草稿');
  // The page and the first dialog: the second question has no window until its turn comes.
  assert.equal((await page.browser().pages()).length, 2);
  // The blocking dialog has no size, but its modal backdrop covers the page and is what a click at
  // this point would hit.
  assert.equal(await page.evaluate(`document.elementFromPoint(50, 50).localName`), 'dialog');
  await press(first, '删除');
  assert.equal(await answers[0], 1);
  const second = await dialog();
  assert.equal(await second.title(), '第二个');
  await press(second, '取消');
  assert.equal(await answers[1], 0);
  // No wait is needed, as the blocker is removed before the answer settles.
  assert.equal(await page.evaluate(`document.querySelector('dialog')`), null);
});

const notOnWindows = { skip: process.platform === 'win32' && 'Windows has its own dialogs' };

test('an empty folder can be chosen, and a choice can be cancelled', notOnWindows, async () => {
  const answer = desktop.chooseFolder({ title: '选择素材文件夹' });
  const window = await dialog();
  await press(window, '空文件夹');
  // Without this wait, the next click could still choose the folder that was open before.
  await window.locator('::-p-text(这里没有其他文件夹)').wait();
  await press(window, '选择此文件夹');
  assert.equal(await answer, join(folder, '空文件夹'));

  const cancelled = desktop.chooseFolder({ title: '选择素材文件夹' });
  await press(await dialog(), '取消');
  assert.equal(await cancelled, null);
});

test(
  'a file gets its extension, and an existing one is replaced only after a second click',
  notOnWindows,
  async () => {
    // The suggested name has no extension, so it collides with this file only once .csv is added.
    writeFileSync(join(folder, '记录.csv'), '');
    const filters = [{ name: '表格', extensions: ['csv'] }];
    const answer = desktop.chooseSaveTarget({ title: '导出', suggestedName: '记录', filters });
    const window = await dialog();
    await press(window, '保存');
    await window.locator('::-p-text(已有同名文件)').wait();
    await press(window, '保存');
    assert.equal(await answer, join(folder, '记录.csv'));
  },
);
