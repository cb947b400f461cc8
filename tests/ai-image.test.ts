/*
 * Drives the program's window as a seller would: a new listing gets one photo, and the image
 * feature makes more pictures from it. Each test opens a program of its own into the shared
 * `program` and `page`, and the hook after it ends that program. The listing has to be opened
 * first, because the click helpers and the reading of stored images work on the current `page`.
 * Where an image service takes part, a test refuses or holds back its next answer, and tells from
 * the keys that arrived what was asked for.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { Draft } from '../contract/listings/drafts.ts';
import { sidecarRequests } from '../host/sop-api/test-service.ts';
import { prepareImageSimulation } from '../scripts/image-simulation/index.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { openImageService } from './setup/image-service.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';
import { chooseInWindow, invokeFrom } from './setup/sellers-program.ts';

const PHOTO = '照片/主图/正面.png';
const SIMULATED = '--image-simulation';

let program: OpenProgram;
let page: Page;
/**
 * The helpers get a function instead of the page, which is undefined here and is another one in
 * each test.
 */
const { button, answer, says } = clicksOn(() => page);
afterEach(() => program.end());

/** Opens the program, and a new listing with one photo. */
async function openListing(root: string): Promise<void> {
  program = await openProgram(root);
  page = await program.homePage();
  await page.locator('.nav-menu button[data-page=builder]').click();
  await button('新建商品').click();
  await button('选择商品文件夹').click();
  const { data } = await testPhoto('正面.png');
  mkdirSync(join(root, '照片/主图'), { recursive: true });
  writeFileSync(join(root, PHOTO), Buffer.from(data, 'base64'));
  await chooseInWindow(page, join(root, '照片'));
  await says('主图 1 张');
}

async function giveKey(way: string, key: string): Promise<void> {
  await button(way).click();
  // The dialog opens with the cursor in this field.
  await page.waitForSelector('[role=dialog] input[type=password]:focus');
  // The text goes to whatever has the focus, so without the wait above the key could miss the
  // field.
  await page.keyboard.sendCharacter(key);
  await answer('保存');
}

/** The names of the stored main images, in their order. Those of new images begin with “single-”. */
async function mainImages(): Promise<string[]> {
  const invoke = invokeFrom(page);
  const [{ id } = { id: '' }] = await invoke('builder.list');
  const { assets }: Draft = await invoke('builder.get', { id });
  return assets.filter(({ category }) => category === 'main').map(({ name }) => name);
}

test('without an account, one click makes a simulated picture from a photo', async t => {
  process.argv.push(SIMULATED);
  // The tests of this file share one process, so the switch has to leave its arguments again when
  // this test ends.
  t.after(() => process.argv.splice(process.argv.indexOf(SIMULATED), 1));
  const root = projectFolder();
  prepareImageSimulation(root);
  await openListing(root);
  await button('AI制作一张图片').click();
  await says('模拟图片，不会真的生成，也不收费');
  await button('生成图片').click();
  await says('新图片已放进主图');
  // An array as a string has commas between its items, so one pattern checks number, order and
  // names. As `[^,]+` can't cross a comma, a third image would fail.
  assert.match(String(await mainImages()), /^正面\.png,single-[^,]+-模拟图片\.png$/);
});

test('with a typed key, a picture is paid once and joins the listing that the seller goes on with', async t => {
  const service = await openImageService();
  t.after(() => service.close());
  const keys = () => service.requests.images.map(({ key }) => key);
  await openListing(projectFolder());
  await button('AI制作一张图片').click();
  await giveKey('填写密钥', 'first-key');
  await button('生成图片').click();
  await says('新图片已放进主图');
  assert.deepEqual(keys(), ['first-key']);

  // The refused request carries the first key as well, which is why the list at the end has that
  // key twice.
  service.next('images', { status: 401 });
  await button('生成图片').click();
  await giveKey('更换密钥', 'second-key');
  // As long as this promise is open, the service's next answer is too, so the test decides when
  // the picture arrives.
  const held = Promise.withResolvers<undefined>();
  service.next('images', held.promise);
  await button('生成图片').click();
  // The third request is the held one, after one that made a picture and one that was refused.
  await service.taken('images', 3);
  // The picture comes while the seller is choosing the photo of a SKU.
  const chooser = page.waitForFileChooser();
  await page.locator('.sku-picture').click();
  await page.locator('.sku-image-upload button').click();
  const dialog = await chooser;
  held.resolve(undefined);
  // Three are the photo, the first picture and the held one, as the refused request adds none.
  // Only then is the file chosen, so the page saves a SKU photo into a listing that has changed
  // meanwhile.
  while ((await mainImages()).length < 3) await pause(50);
  await dialog.accept([join(program.root, PHOTO)]);
  await says('SKU图 1/1');
  await says('主图 3 张');
  assert.deepEqual(keys(), ['first-key', 'first-key', 'second-key']);
});

test('a picture under way when the window is closed still joins its listing, and a second start says why it waits', async t => {
  const service = await openImageService();
  t.after(() => service.close());
  await openListing(projectFolder());
  await button('AI制作一张图片').click();
  await giveKey('填写密钥', 'key');
  const held = Promise.withResolvers<undefined>();
  service.next('images', held.promise);
  await button('生成图片').click();
  await service.taken('images', 1);
  program.close();
  // The picture is let go only after the window has closed, otherwise it could join the listing in
  // the ordinary way.
  while (!program.window.closed) await pause(20);
  assert.match(program.lastWork() ?? '', /^关闭软件时还有图片正在制作。软件在后台等它做好，/);
  held.resolve(undefined);
  await program.ended;
  // Read after the program has ended. One request means that the picture was added, and not twice.
  assert.equal(sidecarRequests(program.root, 'builder.add_images').length, 1);
});
