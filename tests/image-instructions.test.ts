/*
 * Makes image instructions in the window, exports them, and reads the exported folder from disk.
 * One test starts from photos and typed text, the other from a planned product whose facts then
 * change. Both use the same program, and both export in the same way, so what counts is the
 * content of the folder and not only the message on the page.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { writeTestPhotos } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { proposePlan } from './setup/proposed-plan.ts';
import { invokeFrom } from './setup/sellers-program.ts';

let program: OpenProgram;
let page: Page;
const { button, fill, choose, says } = clicksOn(() => page);
const open = (name: string) => page.locator(`.nav-menu button[data-page=${name}]`).click();
/**
 * Finds the text area by its label: the div must have a label as a direct child with exactly this
 * text, so part of a label finds nothing.
 */
const field = (label: string) => `::-p-xpath(//div[label[.="${label}"]]//textarea)`;

before(async () => {
  program = await openProgram();
  page = await program.homePage();
});
after(() => program.end());

/** Makes the instruction, and hands it over. Answers its files, and what a person reads there. */
async function exportFolder(): Promise<{ files: string[]; tasks: string }> {
  await button('生成并预览指令').click();
  await button('导出资料包').click();
  await says('资料包已导出');
  // The page names the folder in its message, and the files are then looked up under that path.
  const folder = await page.$eval('.image-brief-bar .ant-alert-description', line => line.textContent ?? '');
  return {
    files: readdirSync(folder, { recursive: true, encoding: 'utf8' }),
    tasks: readFileSync(join(folder, '01_先看_逐张要求.txt'), 'utf8'),
  };
}

test('three photos become a folder for a designer, with what the seller typed before looking elsewhere', async () => {
  const names = ['正面.png', '侧面.png', '细节.png'];
  await open('image-prompt');
  await button('进入整套图').click();
  const chooser = page.waitForFileChooser();
  await button('添加照片与资料').click();
  await (await chooser).accept(await writeTestPhotos(program.root, names));
  await says('3 份素材');
  await fill(field('产品名称／款式'), '带提手玻璃饭盒');
  await fill(field('SKU'), '蓝色盖 640ml｜饭盒1个、保温袋1个\n蓝色盖 1040ml｜饭盒1个、保温袋1个');
  // The cursor is still in the field.
  await open('home');
  // Leaving and coming back shows whether the text was kept although the field never lost the
  // cursor by a click elsewhere.
  await open('image-prompt');
  await button('进入整套图').click();

  const { files, tasks } = await exportFolder();
  // Compares only the end of each path, so folders or prefixes before the photo's name don't
  // matter.
  for (const name of names) assert.ok(files.some(file => file.endsWith(name)));
  assert.match(tasks, /带提手玻璃饭盒/);
  assert.match(tasks, /蓝色盖 1040ml/);
});

test('a planned product becomes one without a form to fill in', async () => {
  const id = await proposePlan(page, { 产品名称: '玻璃保鲜盒', 材质: '高硼硅玻璃', 特点: '四面卡扣密封' });
  // The test before has left the image page open, so this one goes elsewhere first and then enters
  // it anew.
  await open('home');
  await open('image-prompt');
  await button('进入主图').click();
  await choose('商品', '使用方案：玻璃保鲜盒');
  await says('使用已保存方案资料');
  const { files, tasks } = await exportFolder();
  assert.ok(files.some(file => file.endsWith('正面.png')));
  assert.match(tasks, /四面卡扣密封/);
  assert.doesNotMatch(tasks, /29\.9/);

  await button('复制指令').click();
  await says('已复制并回读核对');

  // The selling points still say what was wrong.
  const invoke = invokeFrom(page);
  const { revision = 0, preparation } = await invoke('sop.get', { id });
  // Only 特点 gets another value; the other facts are handed over unchanged, because the whole list
  // is saved.
  const facts = preparation?.facts?.map(fact =>
    fact.field === '特点' ? { ...fact, value: '两面卡扣密封' } : fact,
  );
  // The revisions just read go along with the change, to say which state of the product it is
  // based on.
  const shown = { id, revision, preparation_revision: preparation?.revision ?? 0 };
  await invoke('sop.preparation_save', { ...shown, data: { facts } });
  await button('生成并预览指令').click();
  // The fact now says two sides and the selling points still four, and the new preview has to warn
  // of that.
  await says('图上会写旧文字');
});
