/*
 * Follows a product from a filled template and photos through a generated plan to publication in
 * two stores. On the way the sidecar ends once and an adoption is slow, and the product must come
 * through both. The page is worked with clicks and keys, while readProduct looks at the stored
 * state behind it. The product is the only one in the program, which readProduct relies on, so a
 * test that adds another would break it.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { JobView } from '../contract/products/listing-jobs.ts';
import { sidecarRequests } from '../host/sop-api/test-service.ts';
import { writeTemplate } from '../sidecar/product-template/write.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { type OpenProgram, openProgram } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';

const TITLE = '高硼硅玻璃保鲜盒家用密封带盖冰箱收纳盒食品级微波炉饭盒便当盒';

let program: OpenProgram;
let page: Page;
const { button, press, fill, tick, says } = clicksOn(() => page);

before(async () => {
  process.env.SOP_API_ENABLE = '1';
  program = await openProgram();
  page = await program.homePage();
});
after(() => program.end());

/** Brings files that the seller has on their computer. */
async function bring(button: string, files: Record<string, Buffer>): Promise<void> {
  // The files are written into the program's folder first, because an upload needs paths and not
  // contents.
  const paths = Object.entries(files).map(([name, content]) => {
    const path = join(program.root, name);
    writeFileSync(path, content);
    return path;
  });
  // The file input comes directly after its button. Giving it the paths needs no file chooser.
  const input = await page.waitForSelector(`[data-action-label=${button}] + input`);
  await (input as ElementHandle<HTMLInputElement>).uploadFile(...paths);
}

async function photo(shade: number): Promise<Buffer> {
  return Buffer.from((await testPhoto('照片.png', { shade })).data, 'base64');
}

/** Presses a button of the page with the keyboard. What is read meanwhile may move it, and a click would miss. */
async function take(step: string): Promise<void> {
  await (await button(step).waitHandle()).press('Enter');
}

/** The only product that there is. */
async function readProduct(): Promise<JobView> {
  const invoke = invokeFrom(page);
  const products = await invoke('sop.list', { rows: true });
  // Makes sure that the first entry is the right one. The empty id in the next line only satisfies
  // the type.
  assert.equal(products.length, 1);
  return invoke('sop.get', { id: products[0]?.id ?? '' });
}

test('a filled template and photos become a product that two stores publish', async () => {
  await page.locator('.nav-menu button[data-page=new-product]').click();
  // The page before has this button, too.
  await page.waitForSelector('main[data-action-page=plan-basic]');
  await button('录入新商品资料').click();
  // The second SKU, 320 ml, has neither a price nor the name of a photo. Its price is typed in
  // later, as 19.9.
  const template = await writeTemplate({
    商品: [
      ['商品名称', '玻璃保鲜盒', ''],
      ['材质', '高硼硅玻璃', ''],
    ],
    SKU: [
      ['640', 'ml', 1, '带盖', 29.9, 800, '', '', '', 'B-1', '大号.png', ''],
      ['320', 'ml', 1, '带盖', '', 800, '', '', '', 'B-2', '', ''],
    ],
  });
  await bring('上传已填写模板', { '保鲜盒.xlsx': template });
  await bring('添加照片', {
    '正面.png': await photo(1),
    '大号.png': await photo(2),
    '小号.png': await photo(3),
  });
  await says('已识别 3 张照片');

  // The sidecar ends while the plan is generated.
  program.script({ step_ms: 20, rules: [{ type: 'builder.sop_plan', do: 'exit' }] });
  await press('创建并生成方案');
  await says('生成中断了');
  // Without the rule the sidecar no longer ends, so the same product can be given its plan at the
  // second attempt.
  program.script({ step_ms: 20 });
  await press('生成商品方案');
  await page.waitForSelector('main[data-action-page=plan-basic] .plan');
  await page.waitForSelector('.intake', { hidden: true });
  assert.equal((await readProduct()).preparation?.operation_plan?.state, '待审核方案');

  // The last row is the SKU that came without a price.
  await fill('tr:last-child [data-column="SKU价格"]', '19.9');
  await take('下一步：核对与采用');
  await take('改文案');
  await take('编辑 平台标题');
  await fill('main [aria-label=最终平台标题文案]', TITLE);
  await take('保存');
  await take('下一步：核对与采用');

  // An adoption that takes long doesn't bring the seller back from where they have gone meanwhile.
  program.script({ step_ms: 20, rules: [{ type: 'builder.add_images', do: 'late', delay_ms: 1000 }] });
  await take('采用方案，去上架');
  await says('正在采用方案');
  await page.locator('.nav-menu button[data-page=stores]').click();
  await page.waitForSelector('main[data-action-page=stores]');
  // Waits for the adoption through the stored state, because the page that is open now doesn't
  // show it.
  while ((await readProduct()).preparation?.operation_plan?.state !== '已采用方案') await pause(50);
  // Leaves the page time to jump away wrongly. The short limit in the next line then demands that
  // the stores page is still there, and doesn't wait for it to return.
  await pause(500);
  await page.waitForSelector('main[data-action-page=stores]', { timeout: 100 });
  await page.locator('.nav-menu button[data-page=new-product]').click();
  await take('继续上架');

  await says('还没有填好：');
  await tick('ST01', 'ST02');
  await take('准备内容');
  await says('可以发布');
  await page.locator('[role=tab] ::-p-text(ST02)').click();
  // Entered on the tab of ST02, so it must become a price of that store alone. The content is
  // prepared once more afterwards, before it is published.
  await fill('[aria-label^=店铺价格]', '31.5');
  await page.keyboard.press('Enter');
  await take('准备内容');
  await take('确认发布');
  await says('全部店铺已发布');

  const { form, builder_id } = await readProduct();
  // The shared prices are still 29.9 from the template and 19.9 from the table. The 31.5 appears
  // only among the overrides of recstore02.
  assert.deepEqual([form?.title, form?.skus?.map(({ price }) => price)], [TITLE, [29.9, 19.9]]);
  assert.deepEqual(Object.values(form?.store_overrides?.recstore02 ?? {}), [{ price: 31.5 }]);
  // Two stores are published with a single commit for this product.
  const commits = sidecarRequests(program.root, 'builder.commit').filter(({ id }) => id === builder_id);
  assert.equal(commits.length, 1);
});
