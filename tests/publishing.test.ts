/*
 * Follows one product through the page, from a folder of photos and a pasted table to its listing
 * in three stores. A single long test builds on its own earlier steps: wrong input is entered and
 * corrected first, then publishing starts, is broken off by ending the sidecar, and is started
 * again. At the end, the stored draft, the list of runs and the counter on the home page have to
 * agree on what was published. Actions go through the page, while the state behind it is read with
 * invoke.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RUN_PUBLISHED } from '../contract/runs.ts';
import type { TaskExecutionStatus } from '../contract/tasks.ts';
import type { TaskHandoff } from '../screens/kit/task-handoff.ts';
import { png, writeFiles } from '../sidecar/drafts/test-draft.ts';
import { clicksOn } from './setup/clicks.ts';
import { openSellersProgram, type SellersProgram } from './setup/sellers-program.ts';

/** Fast steps, but slow enough for the page to show each of them. */
const SWITCHES = { step_ms: 150 };

let program: SellersProgram;
let page: Page;
let invoke: SellersProgram['invoke'];

before(async () => {
  program = await openSellersProgram();
  program.script(SWITCHES);
  ({ page, invoke } = program);
  page.setDefaultTimeout(20_000);
  await page.locator('.nav-menu button[data-page=builder]').click();
});
after(() => program.end());

const { button, press, answer, fill, choose, tick, says } = clicksOn(() => page);

/** Ends the sidecar as soon as a store's task has reached this stage. */
async function killSidecarAt(store: string, stage: string): Promise<void> {
  const reached = (entry: TaskExecutionStatus) => entry.store === store && entry.stage === stage;
  // The stage is asked for every 20 ms, well within a step of 150 ms, so that it isn't missed.
  while (!(await invoke('tasks.status')).some(reached)) await pause(20);
  // The speed is repeated because the script is handed over as a whole, with the rule that ends
  // the sidecar added.
  program.script({ ...SWITCHES, rules: [{ type: 'settings.get', do: 'exit' }] });
  await assert.rejects(invoke('settings.get'), /服务退出/);
}

test('photos and a pasted table become a listing, which is published once in every store that accepts it', async () => {
  const photos = writeFiles(join(program.root, '收纳箱'), {
    '主图/1.png': png('1'),
    '详情图/1.png': png('2'),
    'SKU/白色.png': png('3'),
    'SKU/黑色.png': png('4'),
  });
  await button('新建商品').click();
  await button('选择商品文件夹').click();
  await program.chooseFolder(photos);
  await says('SKU图 2 张');

  await fill('#builder-title', '折叠收纳箱家用大容量');
  await tick('ST01', 'ST03', 'ST04');
  await choose('一级类目', '家居日用');
  await choose('二级类目', '收纳整理');
  await choose('三级类目', '收纳箱');
  await fill('[aria-label="建议属性值-材质"]', '塑料');
  await page.keyboard.press('Enter');

  await page.locator('::-p-xpath(//summary[.="从表格批量添加SKU"])').click();
  // 101 rows are one more than is accepted. Tabs separate the columns: the first value, an empty
  // second value and the price.
  const rows = Array.from({ length: 101 }, (_, index) => `白色${index}\t\t19.9`);
  await fill('[aria-label=批量SKU内容]', rows.join('\n'));
  await button('添加SKU').click();
  await says('最多 100 个SKU');
  // These rows end in CR LF, as text copied from a spreadsheet can. The price of 2.5 is there to
  // cause the warning about less than 3元 later on.
  await fill('[aria-label=批量SKU内容]', '白色\t\t29.9\r\n黑色\t\t2.5');
  await button('添加SKU').click();
  for (const field of await page.$$('[data-sku-id][data-column=SKU编码]')) {
    await field.click();
    await page.keyboard.type('SNX');
  }

  // One store requires more attributes than the others.
  await button('检查填写').click();
  await says('（“云栖收纳专营店”要求）');
  // The button only matches while it is enabled, so this waits until the check is over.
  await button('检查填写').wait();
  for (const [name, value] of [
    ['产地', '浙江'],
    ['执行标准', 'QB/T 1870'],
  ]) {
    await fill(`[aria-label="建议属性值-${name}"]`, String(value));
  }

  // The typed text must count, although the click on the button is what ends the typing.
  await fill('[data-column=价格]', '1e3');
  await button('创建并开始上架').click();
  // As a JavaScript number, 1e3 would be 1000. The field has to refuse it instead of publishing at
  // that price.
  await says('金额“1e3”有误');
  // Until the price is right, the button leads back to it.
  await button('创建并开始上架').click();
  await page.waitForSelector('[data-column=价格]:focus');
  // The unit may be typed along with the price: the draft holds the number 29.9 in the end.
  await fill('[data-column=价格]', '29.9元');
  await button('创建并开始上架').click();
  await says('低于3元');
  await says('SNX');
  await press('确认预警并继续');

  // The publish tasks check and start it automatically, and ask about the same warnings again.
  await page.waitForSelector('main[data-action-page=tasks]');
  await answer('确认预警并继续', 'SKU预警人工确认');
  // The sidecar ends during the upload of the pictures, before the product is submitted, so this
  // store can be started again without a duplicate.
  await killSidecarAt('云栖收纳专营店', '上传图片');
  await says('商品没有提交上架，可以再次启动');

  // The first store has the product already, so its task isn't started again.
  await button('启动').click();
  await says('共 2 条任务');
  await answer('启动');
  await says('请先登录店铺“毛球宠物用品店”');
  // One store already had the product and one more takes it now. The third needs a login first,
  // hence 2 of 3.
  await page.waitForSelector('::-p-text(未全部完成，2/3 店铺已发布)');

  // The page leaves the ID of the draft in its session storage, which is the way from the listing
  // on the screen to the stored record.
  const handoff: TaskHandoff = await page.evaluate(() =>
    JSON.parse(String(sessionStorage.getItem('publish.handoff.last'))),
  );
  const draft = await invoke('builder.get', { id: handoff.item_id });
  // Only the two rows of the second paste are here, so the refused paste of 101 rows has left
  // nothing behind.
  assert.deepEqual(
    draft.form.skus?.map(({ value1, price }) => [value1, price]),
    [
      ['白色', 29.9],
      ['黑色', 2.5],
    ],
  );
  const runs = await invoke('runs.list', { limit: 20 });
  const published = runs.filter(({ status }) => status === RUN_PUBLISHED);
  const own = published.filter(({ product_code }) => product_code === draft.code);
  // A store that got the product twice would be in this list twice. Sorting makes the order of the
  // runs irrelevant.
  assert.deepEqual(own.map(({ store }) => store).toSorted(), ['ST01', 'ST03']);

  await button('查看运行记录').click();
  const row = `//tr[contains(., "${draft.code}") and contains(., "${RUN_PUBLISHED}")]`;
  // Besides the published run, a further row of the same product has to come later in the table.
  await page.waitForSelector(`::-p-xpath(${row}/following::tr[contains(., "${draft.code}")])`);
  await page.locator('.nav-menu button[data-page=home]').click();
  // The counter covers all published runs, not just those of this product.
  await page.waitForSelector(`.run-counter-ok ::-p-text(${published.length})`);
});
