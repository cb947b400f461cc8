/*
 * Drives a page of the running program through a finished round of 3 links for 3 stores, and
 * checks that each link ends up once in each store whatever fails on the way. The setup writes the
 * stores, a product and the round into one project folder, and only then opens the program on it.
 * Both tests share that folder, the program and the page and have to run in order, because the
 * second copies the round that the first has published. Steps are taken on the page, while
 * progress is read by polling the task list through that same page.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { localDay } from '../contract/days.ts';
import type { RoundAnswer } from '../contract/rounds/actions.ts';
import type { MultiLinkTaskRow } from '../contract/rounds/publishing.ts';
import { RUN_PUBLISHED } from '../contract/runs.ts';
import { openRecords } from '../sidecar/database.ts';
import { writeFinishedRound } from '../sidecar/rounds/test-finished-round.ts';
import { sampleStores } from '../sidecar/sample-stores.ts';
import type { Store } from '../sidecar/stores.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { clicksOn } from './setup/clicks.ts';
import { listProduct } from './setup/listed-product.ts';
import { type OpenProgram, openProgram, projectFolder } from './setup/program.ts';
import { invokeFrom } from './setup/sellers-program.ts';

const STORES = ['recstore01', 'recstore02', 'recstore05'];
const LINKS = 3;

const root = projectFolder();
let program: OpenProgram;
let page: Page;
/**
 * A function is passed because the page has no value until the setup has run.
 */
const { button, press, answer, fill, choose, says } = clicksOn(() => page);

before(async () => {
  setStores({ recstore02: 'refuse' });
  const photo = async (shade: number) => Buffer.from((await testPhoto('照片.png', { shade })).data, 'base64');
  const parent_record_id = await listProduct(root, {
    title: '加厚陶瓷马克杯',
    stores: STORES,
    attributes: [{ name: '材质', value: '陶瓷' }],
    skus: [{ code: 'MUG', value1: '奶白', value2: '', price: 39.9, stock: 500 }],
    photos: [{ name: '照片.png', bytes: await photo(90) }],
  });
  const records = await openRecords(join(root, 'runtime/app.db'));
  await writeFinishedRound(root, records, {
    parent_record_id,
    store_record_ids: STORES,
    link_count: LINKS,
    photo,
  });
  records.close();
  program = await openProgram(root);
  page = await program.homePage();
  await page.locator('.nav-menu button[data-page=tasks]').click();
  await openTab('多链接任务');
});
after(() => program.end());

/** What each store does with what it gets. The others take it. */
function setStores(behaviour: Record<string, Store['on_submission']>): void {
  // The whole list is written each time, so a store that isn't named goes back to 'take', and an
  // empty object lets all stores accept.
  const stores = sampleStores(new Date()).map(store => ({
    ...store,
    on_submission: behaviour[store.record_id] ?? 'take',
  }));
  mkdirSync(join(root, 'runtime/sidecar-fixtures'), { recursive: true });
  writeFileSync(join(root, 'runtime/sidecar-fixtures/stores.json'), JSON.stringify(stores));
}

const openTab = (name: string) => page.locator(`[role=tab] ::-p-text(${name})`).click();

/** The newest round, when it has got so far. */
async function rowWhen(isReached: (row: MultiLinkTaskRow) => boolean): Promise<MultiLinkTaskRow> {
  const list = { action: 'v2_task_list', publish_date: localDay(new Date()) };
  // The loop has no limit of its own: a round that doesn't get that far keeps the test waiting. An
  // empty list gives no row and is asked for again.
  for (;;) {
    const answer = invokeFrom(page)('tasks.multi_link', list) as Promise<RoundAnswer<'v2_task_list'>>;
    const row = (await answer).rows.at(-1);
    if (row && isReached(row)) return row;
    await pause(50);
  }
}

/** In the middle of its work. The next request starts it again. */
async function endSidecar(): Promise<void> {
  // The exit is tied to settings.get, which is then asked for on purpose, so the sidecar ends at a
  // known moment. The long step keeps the work from being finished before that.
  program.script({ step_ms: 60_000, rules: [{ type: 'settings.get', do: 'exit' }] });
  await assert.rejects(invokeFrom(page)('settings.get'), /服务退出/);
  program.script({ step_ms: 20 });
}

/** How often the stores have got the product, in all of its rounds. */
async function countPublished({ product_code }: MultiLinkTaskRow): Promise<number> {
  // The limit leaves room for the 18 publications expected at the end and for the runs that
  // failed.
  const runs = await invokeFrom(page)('runs.list', { limit: 100 });
  return runs.filter(run => run.status === RUN_PUBLISHED && run.product_code === product_code).length;
}

const executionsOf = ({ links }: MultiLinkTaskRow) => links.flatMap(({ executions }) => executions);
/** The tick of what was started goes by itself. */
const tickRound = () =>
  page.locator('.rounds-card input[aria-label^=选择]:not(:checked):not([disabled])').click();

test('each link is in each store once, whatever the stores, the sidecar and a lost answer do', async () => {
  await tickRound();
  await choose('发布店铺', 'ST01 · 暖屿家居旗舰店', 'ST02 · 小满厨房生活馆', 'ST05 · 拾光文具');
  await says('3 个链接 · 3 家店铺 · 共 9 条任务');
  // The start is carried out although its answer gets lost: the failed execution awaited below can
  // only come from tasks that run.
  const lost = { type: 'tasks.multi_link', action: 'v2_task_start', do: 'lose' };
  program.script({ step_ms: 50, rules: [lost] });
  await button('启动').click();
  await rowWhen(row => executionsOf(row).some(({ state }) => state === 'failed'));
  await endSidecar();
  await says('软件中断过');

  // ST02 isn't named here, so it stops refusing, while ST05 now leaves the outcome of its tasks
  // open.
  setStores({ recstore05: 'never_answer' });
  await invokeFrom(page)('stores.sync', {});
  await tickRound();
  // The 3 tasks of one store are no longer offered, which leaves 9 − 3 = 6.
  await says('3 个链接 · 2 家店铺 · 共 6 条任务');
  await button('启动').click();

  // Two of the three that nobody knows about are there.
  await button('去核对').click();
  // Enter goes to whatever has the focus after 去核对, so the dialog has to open from the keyboard.
  await page.keyboard.press('Enter');
  await press('保存结果');
  await says('请填写平台商品 ID');
  await fill('[role=dialog] #settle-link_goods_id', '7001');
  await answer('保存结果');
  await button('核对结果 链接 2 ST05').click();
  // The ID just saved for link 1 is refused for link 2, because one product can't stand for two
  // links.
  await fill('[role=dialog] #settle-link_goods_id', '7001');
  await press('保存结果');
  await says('这个平台商品 ID 已经用于');
  await fill('[role=dialog] #settle-link_goods_id', '7002');
  await answer('保存结果');
  await button('核对结果 链接 3 ST05').click();
  await page.locator('[role=dialog] .ant-select').click();
  await page.locator('.ant-select-item[title=没上架]').click();
  await answer('保存结果');
  await openTab('单链接任务');
  // Links 1 and 2 were settled with 7001 and 7002 and link 3 as not there, hence 2 of 3.
  await says('ST05：失败（2/3 条）');
  await openTab('多链接任务');

  setStores({});
  await invokeFrom(page)('stores.sync', {});
  // Only the link that was settled as not there is sent again. Repeating the other two would
  // publish them twice.
  await button('重试 链接 3 ST05').click();
  const row = await rowWhen(({ state }) => state === 'success');
  // Two executions with the same product ID would make the set smaller than 3 × 3 = 9.
  assert.equal(new Set(executionsOf(row).map(({ goods_id }) => goods_id)).size, LINKS * STORES.length);
  assert.equal(await countPublished(row), LINKS * STORES.length);
});

test('what was published can only be read, and a copy of it waits for its time, also while the sidecar ends', async () => {
  await page.locator('.rounds-card [aria-label^=详情]').click();
  await says('发布内容快照（只读）');
  // Finding no field proves something only now that the snapshot is on the page. Before that, the
  // result would be null as well.
  assert.equal(await page.$('.reviewed-link :is(input, [data-action-label=换标题])'), null);
  await button('复制后修改').click();
  await retitle('短标题');

  await button('关闭').click();
  await tickRound();
  await button('启动').click();
  await says('标题有 3 个字');
  await answer('复制并修改');
  await retitle('加厚陶瓷马克杯带盖勺大容量办公室家用早餐牛奶咖啡水杯新款式样');
  await button('去上架').click();
  // The round is planned for the next local day, so it can't become due by itself during the test.
  const tomorrow = localDay(new Date(Date.now() + 24 * 3600_000));
  await fill('[aria-label=定时启动时间]', `${tomorrow} 09:00`);
  await button('定时启动').click();
  await answer('确认继续', '再次上架会产生重复商品');
  await rowWhen(({ state }) => state === 'planned');
  await endSidecar();
  // The new script has to be there before the next request starts the sidecar again. A time
  // without a zone is read as local time, so the clock stands exactly at the planned 09:00.
  program.script({ step_ms: 1, now: new Date(`${tomorrow}T09:00`).toISOString() });
  const row = await rowWhen(({ state }) => state === 'success');
  // The product now has the 9 publications of the first round and 9 of the copy.
  assert.equal(await countPublished(row), 2 * LINKS * STORES.length);
});

/** Gives the first link of the round that is open another title. */
async function retitle(title: string): Promise<void> {
  await page.locator('[aria-label="链接 1"] summary ::-p-text(高级)').click();
  await fill('[aria-label=新标题]', title);
  await page.keyboard.press('Enter');
  await button('保存并采用').click();
  // The page shows the title with its length right behind it, such as 短标题 with 3. Spreading the
  // string counts characters rather than UTF-16 units.
  await says(`${title}${[...title].length} 字`);
}
