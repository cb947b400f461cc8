/*
 * Publishes a product in two stores, plans a discount for it and hands the plan over twice,
 * because the first attempt is cut off. The product is put into the project folder first, and the
 * program then opens on that same folder. The test works by clicks and by the texts that the page
 * shows; only the final count of tasks is read with a command. Scripted rules decide how the
 * sidecar behaves at each stage.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { localDay } from '../contract/days.ts';
import type { MarketingTask } from '../contract/marketing.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { listProduct } from './setup/listed-product.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';

const SWITCHES = { step_ms: 50, marketing_executor: 'done' } as const;

const root = projectFolder();
let program: OpenProgram;
let page: Page;
/**
 * Takes a function, because the page is only assigned in the hook before the tests. Passing the
 * variable itself would hand over undefined.
 */
const { button, press, answer, fill, choose, says } = clicksOn(() => page);
const open = (name: string) => page.locator(`.nav-menu button[data-page=${name}]`).click();

before(async () => {
  const photo = Buffer.from((await testPhoto('照片.png', { shade: 90 })).data, 'base64');
  await listProduct(root, {
    title: '加厚陶瓷马克杯',
    stores: ['recstore01', 'recstore02'],
    attributes: [{ name: '材质', value: '陶瓷' }],
    skus: [{ code: 'MUG', value1: '奶白', value2: '', price: 39.9, stock: 500 }],
    photos: [{ name: '照片.png', bytes: photo }],
  });
  program = await openProgram(root);
  program.script(SWITCHES);
  page = await program.homePage();
});
after(() => program.end());

async function publish(): Promise<void> {
  await open('tasks');
  await button('同步任务').click();
  // Takes a checkbox that is neither ticked nor disabled, so a click never takes a selection back.
  await page.locator('main input[aria-label^=选择]:not(:checked, :disabled)').click();
  await choose('目标店铺', 'ST01 · 暖屿家居旗舰店', 'ST02 · 小满厨房生活馆');
  await button('启动').click();
  await answer('启动');
  await says('2 成功');
}

test('a discount for what was published in two stores is found again, and registered once', async () => {
  await publish();
  await open('marketing');
  await button('新建方案').click();
  await button('限时限量购').click();
  await fill('[aria-label=活动名称]', '元旦限时购');
  // Counts from the current time, so the period from day 1 to day 3 doesn't run out as fixed dates
  // would.
  const day = (days: number) => localDay(new Date(Date.now() + days * 24 * 3600_000));
  await fill('[aria-label=时间1]', `${day(1)} 08:00`);
  await fill('[aria-label=时间2]', `${day(3)} 23:59`);
  await button('选择商品').click();
  for (const store of ['ST01', 'ST02']) {
    await press(store);
    await page.locator('[role=dialog] ::-p-text(加厚陶瓷马克杯)').wait();
    await press('全部加入');
  }
  await answer('确认选择');
  await fill('[aria-label=全部商品优惠1]', '5');
  await button('应用到全部').click();

  // Leaving the page and coming back shows that the plan was kept, and isn't just still on the
  // screen.
  await open('home');
  await page.waitForSelector('main[data-action-page=home]');
  await open('marketing');
  await says('限时限量购 · 元旦限时购');
  // The price of 39.9 less the discount of 5.
  await says('¥34.90');
  // The seller's own program may tell no more than this.
  const untold = { errors: null, warnings: null, message: null, reason: null };
  program.script({ ...SWITCHES, rules: [{ type: 'marketing.check', do: 'merge', result: untold }] });
  await button('检查方案').click();
  await says('方案检查通过');

  // Hits only the dispatch action, so other marketing.manage requests still pass. The script
  // without rules, further down, lets the second handover through.
  const lost = { type: 'marketing.manage', action: 'dispatch', do: 'exit_after' };
  program.script({ ...SWITCHES, step_ms: 60_000, rules: [lost] });
  await button('交给AI智能助手').click();
  await says('软件中途关闭了，没有提交平台');
  program.script(SWITCHES);
  await button('交给AI智能助手').click();
  await says('活动已报名');
  const tasks = await invokeFrom(page)('marketing.manage', { action: 'task_list' });
  // One task with four product results, although the button was pressed twice. A task left over
  // from the first attempt would be a second pair here.
  assert.deepEqual(
    (tasks as MarketingTask[]).map(({ submitted, product_results }) => [submitted, product_results.length]),
    [[true, 4]],
  );
});
