/*
 * Makes ten main images from a proposed plan, and disturbs the work with a broken connection, a
 * closed program, a faulty reading, a redo and an edit. The image service records its requests,
 * and the test compares them with what should have been paid. The program is opened a second time
 * on the same folder, so the second half shows what the first has kept. Eight images are then
 * accepted and published with the product.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { pageOf } from '../platform/desktop/index.ts';
import { clicksOn } from './setup/clicks.ts';
import { openImageService } from './setup/image-service.ts';
import { openProgram } from './setup/program.ts';
import { proposePlan } from './setup/proposed-plan.ts';
import { invokeFrom } from './setup/sellers-program.ts';
import { missesLine } from './setup/text-answers.ts';

const FACTS = { 材质: '高硼硅玻璃', 用途: '冷藏水果' };

test('photos become ten main images, and the eight that the seller wants are published', async t => {
  const service = await openImageService();
  t.after(() => service.close());
  let program = await openProgram();
  // Reads the variable when the test ends, so it ends the program that was opened last.
  t.after(() => program.end());
  program.script({ step_ms: 20 });
  let page = await program.homePage();
  const id = await proposePlan(page, FACTS);
  const { button, press, answer, fill, openSection, says } = clicksOn(() => page);
  const click = async (label: string) => (await button(label).waitHandle()).press('Enter');

  // The bodies of all requests of the five kinds as text, so that equal requests can be found by
  // comparing.
  const sent = () => {
    const { plans, texts, images, checks, readings } = service.requests;
    return [plans, texts, images, checks, readings].flat().map(({ body }) => JSON.stringify(body));
  };
  /** Lets the image that is asked for next wait. */
  const hold = async (begin: () => Promise<unknown>) => {
    const held = Promise.withResolvers<undefined>();
    // The number is taken before the work begins, because the list grows with each request. With 3
    // earlier images, the wait is for the fourth.
    const { length: earlier } = service.requests.images;
    service.next('images', held.promise);
    await begin();
    await service.taken('images', earlier + 1);
    return () => held.resolve(undefined);
  };

  await openSection(id, '商品图片');
  await click('生成一键主图');
  await click('全部确认，开始生成');
  // Nobody knows whether this one is paid.
  service.next('images', 'break-off');
  await click('确认，开始出图');
  await click('重发请求');
  let release = await hold(() => answer('重发并继续', '重发可能再扣一次'));
  program.close();
  // The window closes while the image is still held. The program itself ends only after the
  // release, so waiting for its end here would never finish.
  while (!program.window.closed) await pause(20);
  assert.match(program.lastWork() ?? '', /^关闭软件时还有一键主图正在制作。软件在后台等它做好，/);
  release();
  await program.ended;

  program = await openProgram(program.root);
  page = await pageOf(program.window);
  await openSection(id, '商品图片');
  service.next('readings', missesLine);
  await click('继续');
  await says('10 张图片已生成');
  // The set drops repeated bodies: of 30 requests with one sent twice, 29 remain.
  assert.equal(new Set(sent()).size, sent().length - 1, 'only the one with the question was sent again');
  release = await hold(() => click('重做第 1 张'));
  // The first image doesn't count as done while its redo is held.
  await says('已完成 9/10 张');
  release();
  await says('10 张图片已生成');
  await click('改第 2 张');
  await fill('.edit textarea', '把盖子改成蓝色');
  await press('提交局部修改');
  await says('版本 2 · 当前');
  await page.keyboard.press('Escape');
  await click('第 9 张不要');
  await click('第 10 张不要');
  await click('确认并放进商品');
  await says('8 张已放进商品');
  await openSection(id, '核对与采用');
  await page.locator('::-p-text(先用这 1 张照片)').click();
  await click('采用方案，去上架');
  await page.waitForSelector('main[data-action-page=builder]');
  await page.locator('::-p-text(ST01 · )').click();
  await click('准备内容');
  await click('确认发布');
  await says('全部店铺已发布');

  const { assets = [] } = await invokeFrom(page)('sop.get', { id });
  const main = assets.filter(({ category }) => category === 'main');
  // The first seven characters are the name and its two digits, such as '一键主图-01'. Refusing the
  // ninth and tenth leaves 01 to 08 in order.
  assert.deepEqual(
    main.map(({ name }) => name.slice(0, 7)),
    Array.from({ length: 8 }, (_, index) => `一键主图-0${index + 1}`),
  );

  const { length: made } = service.requests.images;
  assert.equal(made, 14, 'ten images, and one more each lost, repaired, redone and edited');
  const ledger = readFileSync(join(program.root, 'runtime/image-oneclick/ledger.json'), 'utf8');
  // The ledger has an entry for each request that was sent, the repeated one included.
  assert.equal(Object.keys(JSON.parse(ledger).entries).length, sent().length);
});
