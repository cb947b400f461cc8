/*
 * Follows the planned images of a product through refusal, pause, closing, redo, acceptance and a
 * later change, and compares the price shown with the requests that reach the image service. An
 * image is held at the service wherever the test needs one in progress, and released once the page
 * or the program has reacted. The number of images is read from the first question, and the later
 * expectations are worked out from it. The second program opens the same folder and must know what
 * was already paid.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { pageOf } from '../platform/desktop/index.ts';
import { clicksOn } from './setup/clicks.ts';
import { openImageService } from './setup/image-service.ts';
import { agree } from './setup/local-client.ts';
import { openProgram } from './setup/program.ts';
import { proposePlan } from './setup/proposed-plan.ts';
import { invokeFrom } from './setup/sellers-program.ts';

/** Few, so that some images wait for others. They aren't ordered. */
const FACTS = { 材质: '高硼硅玻璃', 特点: '盖子密封' };

test('the seller has images made, stopped, continued, made again and accepted, and pays only for what they agree to', async t => {
  const service = await openImageService();
  t.after(() => service.close());
  let program = await openProgram();
  t.after(() => program.end());
  let page = await program.homePage();
  const id = await proposePlan(page, FACTS);
  const { button, openSection, says } = clicksOn(() => page);
  const press = async (label: string) => (await button(label).waitHandle()).press('Enter');
  // Each request for an image counts as one payment.
  const paid = () => service.requests.images.length;
  /** Lets the image that is asked for next wait. */
  const hold = () => {
    const held = Promise.withResolvers<undefined>();
    service.next('images', held.promise);
    return () => held.resolve(undefined);
  };
  await openSection(id, '核对与采用');
  await press('下一步：商品图片');
  await press('开始做图');
  const question = await agree(page, '暂不制作');
  // If the text doesn't match, this is NaN and the next assertion fails. For a total of 9 the
  // question must name 9 to 27 payments.
  const total = Number(question.match(/这次制作 (\d+) 张/)?.[1]);
  assert.match(question, new RegExp(`付费 ${total} 至 ${3 * total} 次`));
  assert.equal(paid(), 0);
  let release = hold();
  await press('开始做图');
  await agree(page, '同意付费并开始');
  await service.taken('images', 1);
  // The image in progress is still finished and paid, so the count after the release is 1 and not
  // 0.
  await press('暂停');
  await says('这张做完后暂停');
  release();
  await says(`已暂停 · 1/${total} 张已完成 · 已付费 1 次`);
  // One payment is off both ends of the range: for a total of 9, 8 to 26 remain.
  await says(`做好的 1 张还没检查完，也可能重做，付费 ${total - 1} 至 ${3 * total - 1} 次`);

  release = hold();
  await press('继续做图');
  await agree(page, '同意付费并开始');
  // Counts from the opening of the service, so the second request is the first one after the
  // pause.
  await service.taken('images', 2);
  program.close();
  // Only the window is gone at this point. The program waits for the held image, which is counted
  // as the second after the restart.
  while (!program.window.closed) await pause(20);
  assert.match(program.lastWork() ?? '', /^关闭软件时还有商品图片正在制作。软件在后台等它做好，/);
  release();
  await program.ended;

  program = await openProgram(program.root);
  page = await pageOf(program.window);
  await openSection(id, '商品图片');
  await says(`已暂停 · 2/${total} 张已完成 · 已付费 2 次`);
  await press('继续做图');
  await agree(page, '同意付费并开始');
  await says(`${total} 张图片都通过了检查 · 共付费 ${total} 次`);

  await page.locator('.image-wall li:nth-child(2) > button').click();
  // The reason marks the second image for a redo, and the price for it is shown before anything is
  // sent.
  await page.locator('textarea[placeholder*=重做原因]').fill('字太小');
  await page.keyboard.press('Escape');
  await says('重做 1 张，付费 1 至 2 次');
  await press('重做 1 张');
  await agree(page, '同意付费并开始');
  await says(`共付费 ${total + 1} 次`);
  assert.equal(paid(), total + 1);

  await press('验收图片');
  await says(`${total} 张图片已放进商品`);
  const invoke = invokeFrom(page);
  const { assets = [], form, revision = 0, preparation } = await invoke('sop.get', { id });
  const [sku] = form?.skus ?? [];
  assert.ok(sku);
  assert.equal(assets.find(({ id }) => id === sku.image)?.category, 'sku');
  // The redone image takes the place of the old one, so the number in use is still the total.
  assert.equal(assets.filter(({ category }) => category !== 'unused').length, total);

  const shown = { id, revision, preparation_revision: preparation?.revision ?? 0 };
  // Changes only the value of the SKU, so one image has to be made again and the others are kept.
  await invoke('sop.preparation_save', { ...shown, form: { ...form, skus: [{ ...sku, value1: '720ml' }] } });
  await says('制作 1 张，付费 1 至 3 次');
  await press('开始做图');
  assert.match(await agree(page, '同意付费并开始'), /这次制作 1 张：SKU 1/);
  await says(`${total} 张图片都通过了检查 · 共付费 1 次`);
  // All images once, one redo and the new SKU image. The page speaks of one payment, as it counts
  // this round alone.
  assert.equal(paid(), total + 2);
});
