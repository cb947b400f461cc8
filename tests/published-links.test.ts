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
import { pageOf } from '../platform/desktop/index.ts';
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
const { button, press, answer, fill, choose, says } = clicksOn(() => page);

before(async () => {
  setStores({ recstore02: 'refuse' });
  const photo = async (shade: number) => Buffer.from((await testPhoto('照片.png', { shade })).data, 'base64');
  const parent_record_id = await listProduct(root, {
    ...{ title: '加厚陶瓷马克杯', stores: STORES, attributes: [{ name: '材质', value: '陶瓷' }] },
    skus: [{ code: 'MUG', value1: '奶白', value2: '', price: 39.9, stock: 500 }],
    photos: [{ name: '照片.png', bytes: await photo(90) }],
  });
  const records = await openRecords(join(root, 'runtime/app.db'));
  await writeFinishedRound(root, records, {
    ...{ parent_record_id, store_record_ids: STORES, link_count: LINKS, photo },
  });
  records.close();
  program = await openProgram(root);
  page = await pageOf(program.window);
  page.setDefaultTimeout(20_000);
  await page.waitForSelector('main[data-action-page=home]');
  await page.locator('.nav-menu button[data-page=tasks]').click();
  await page.locator('[role=tab] ::-p-text(多链接任务)').click();
});
after(() => program.end());

/** What each store does with what it gets. The others take it. */
function setStores(behaviour: Record<string, Store['on_submission']>): void {
  const stores = sampleStores(new Date()).map(store => ({
    ...store,
    on_submission: behaviour[store.record_id] ?? 'take',
  }));
  mkdirSync(join(root, 'runtime/sidecar-fixtures'), { recursive: true });
  writeFileSync(join(root, 'runtime/sidecar-fixtures/stores.json'), JSON.stringify(stores));
}

async function rowWhen(isReached: (row: MultiLinkTaskRow) => boolean): Promise<MultiLinkTaskRow> {
  const list = { action: 'v2_task_list', publish_date: localDay(new Date()) };
  for (;;) {
    const answer = invokeFrom(page)('tasks.multi_link', list) as Promise<RoundAnswer<'v2_task_list'>>;
    const [row] = (await answer).rows;
    if (row && isReached(row)) return row;
    await pause(50);
  }
}

const executionsOf = ({ links }: MultiLinkTaskRow) => links.flatMap(({ executions }) => executions);
/** The tick of what was started goes by itself. */
const tickRound = () => page.locator('main input[aria-label^=选择]:not(:checked):not([disabled])').click();

test('each link is in each store once, whatever the stores, the sidecar and a lost answer do', async () => {
  await tickRound();
  await choose('发布店铺', 'ST01 · 暖屿家居旗舰店', 'ST02 · 小满厨房生活馆', 'ST05 · 拾光文具');
  await says('3 个链接 · 3 家店铺 · 共 9 条任务');
  const lost = { type: 'tasks.multi_link', action: 'v2_task_start', do: 'lose' };
  program.script({ step_ms: 50, rules: [lost] });
  await button('启动').click();
  await rowWhen(row => executionsOf(row).some(({ state }) => state === 'failed'));
  program.script({ step_ms: 50, rules: [{ type: 'settings.get', do: 'exit' }] });
  await assert.rejects(invokeFrom(page)('settings.get'), /服务退出/);
  program.script({ step_ms: 50 });
  await says('软件中断过一次');

  setStores({ recstore05: 'never_answer' });
  await invokeFrom(page)('stores.sync', {});
  await tickRound();
  await says('3 个链接 · 2 家店铺 · 共 6 条任务');
  await button('启动').click();

  // Two of the three that nobody knows about are there.
  await button('去核对').click();
  await page.keyboard.press('Enter');
  await press('保存结果');
  await says('请填写平台商品 ID');
  await fill('[role=dialog] #settle-link_goods_id', '7001');
  await answer('保存结果');
  await button('核对结果 链接 2').click();
  await fill('[role=dialog] #settle-link_goods_id', '7001');
  await press('保存结果');
  await says('这个平台商品 ID 是');
  await fill('[role=dialog] #settle-link_goods_id', '7002');
  await answer('保存结果');
  await button('核对结果 链接 3').click();
  await page.locator('[role=dialog] .ant-select').click();
  await page.locator('.ant-select-item[title=没上架]').click();
  await answer('保存结果');

  setStores({});
  await invokeFrom(page)('stores.sync', {});
  await button('重试 链接 3').click();
  const row = await rowWhen(({ state }) => state === 'success');
  assert.equal(new Set(executionsOf(row).map(({ goods_id }) => goods_id)).size, LINKS * STORES.length);
  const runs = await invokeFrom(page)('runs.list', { limit: 100 });
  const published = runs.filter(
    ({ status, product_code }) => status === RUN_PUBLISHED && product_code === row.product_code,
  );
  assert.equal(published.length, LINKS * STORES.length);
});
