/*
 * Enters a product from a folder with one photo, has the photo processed for a store, and checks
 * the file that results. The first run loses its answer, so the same button is pressed again. The
 * page tells when a step is done, and the result is then read from the program's folder and
 * measured with sharp.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import sharp from 'sharp';
import { writeFiles } from '../sidecar/drafts/test-draft.ts';
import { clicksOn } from './setup/clicks.ts';
import { openSellersProgram, type SellersProgram } from './setup/sellers-program.ts';

let program: SellersProgram;
let page: Page;

before(async () => {
  program = await openSellersProgram();
  ({ page } = program);
  page.setDefaultTimeout(20_000);
});
after(() => program.end());

const { button, answer, fill, choose, says } = clicksOn(() => page);

test('the photos of a product that was entered here get the wanted size and a watermark', async () => {
  // One light colour all over, with a red value of 232, so dark pixels in the result can't come
  // from the photo.
  const photo = await sharp({ create: { width: 1200, height: 900, channels: 3, background: '#e8e4dc' } })
    .png()
    .toBuffer();
  await page.locator('.nav-menu button[data-page=builder]').click();
  await button('新建商品').click();
  await button('选择商品文件夹').click();
  await program.chooseFolder(writeFiles(join(program.root, '收纳箱'), { '主图/1.png': photo }));
  await says('主图 1 张');

  await page.locator('.nav-menu button[data-page=materials]').click();
  await choose('目标店铺', 'ST01 · 暖屿家居旗舰店');
  await fill('::-p-aria(宽)', '600');
  // The ampersand and the angle brackets have a meaning in markup, so this text would break a
  // watermark that is drawn from unescaped markup.
  await fill('::-p-aria(水印)', 'A&B <家居>');

  // The answer is lost. The photos are there all the same, and can be made again.
  program.script({ rules: [{ type: 'materials.import', do: 'exit_after' }] });
  await button('处理并写入飞书').click();
  await says('图片处理结果未知');
  program.script({});
  await button('处理并写入飞书').click();
  await answer('开始处理');
  await says('1 个商品的图片已处理');

  const folder = join(program.root, 'runtime/materials/ST01-SP-0001');
  // Both runs together leave one file. A second copy from the repetition would show up here.
  assert.deepEqual(readdirSync(folder), ['主图-01.jpg']);
  const finished = sharp(join(folder, '主图-01.jpg'));
  const { width, height } = await finished.metadata();
  assert.deepEqual([width, height], [600, 800]);
  // Covers the right half of the picture, from row 575 to row 624 of 800. It becomes a buffer
  // first, because stats in sharp reads the original input and would ignore the extract.
  const corner = await finished.extract({ left: 300, top: 575, width: 300, height: 50 }).toBuffer();
  const { channels } = await sharp(corner).stats();
  assert.ok(channels[0] && channels[0].min < 80, 'The watermark is missing');
});
