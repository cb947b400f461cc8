import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { localDay } from '../contract/days.ts';
import { MARKED_CANCELLED, type ManualStatusRequest, taskKey } from '../contract/tasks.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { openRecords } from '../sidecar/records.ts';
import { saveTask } from '../sidecar/tasks/rows.ts';
import { openProgram, projectFolder } from '../tests/setup/program.ts';
import { logRenders, takeRenders } from './render-log.ts';

const TASKS = 500;
const ROWS_A_PAGE = 100;
const STORES = Array.from({ length: 12 }, (_, index) => ({
  record_id: `store${index}`,
  name: `第${index + 1}店`,
  fields: { 店铺编号: `ST${index + 1}`, 店铺后台名称: `暖屿家居${index + 1}店`, 是否启用: '是' },
  logged_in: { platform_id: `${index}`, platform_name: '暖屿家居' },
}));

interface TaskList {
  page: Page;
  /** Waits until the tasks were read so many times. */
  polls(count: number): Promise<void>;
}

/** How many components ten polls draw anew that bring nothing new. */
export function quietPollFigure(): Promise<number> {
  return withFullList(async ({ page, polls }) => {
    await polls(10);
    return (await takeRenders(page)).components.length;
  });
}

/** How many rows are drawn anew when one task changes. */
export function changedRowFigure(): Promise<number> {
  return withFullList(async ({ page, polls }) => {
    const mark: ManualStatusRequest = { task_keys: [keyOf(7)], status: MARKED_CANCELLED, note: '' };
    await page.evaluate(mark => window.listingApp.invoke('tasks.manual_status', mark), mark);
    await polls(2);
    const { rows } = await takeRenders(page);
    if (!rows.includes(recordId(7))) throw new Error('The row of the changed task was not drawn');
    return rows.length;
  });
}

async function withFullList(measure: (list: TaskList) => Promise<number>): Promise<number> {
  const root = projectFolder();
  await keepTasks(root);
  const program = await openProgram(root);
  const page = await pageOf(program.window);
  const readCount = () =>
    readFileSync(join(root, 'runtime/logs/sidecar-requests.jsonl'), 'utf8').split('"tasks.list"').length;
  const polls = async (count: number) => {
    const enough = readCount() + count;
    while (readCount() < enough) await pause(100);
    // The answer still has to reach the page.
    await pause(500);
  };
  try {
    await page.evaluateOnNewDocument(hurryPolls);
    await logRenders(page);
    await page.locator('button[data-page=tasks]').click();
    await showRows(page, ROWS_A_PAGE);
    await polls(2);
    await takeRenders(page);
    return await measure({ page, polls });
  } finally {
    await program.end();
  }
}

async function keepTasks(root: string): Promise<void> {
  const fixtures = join(root, 'runtime/sidecar-fixtures');
  mkdirSync(fixtures, { recursive: true });
  writeFileSync(join(fixtures, 'stores.json'), JSON.stringify(STORES));
  const records = await openRecords(join(root, 'runtime/app.db'));
  records.change(() => {
    for (let index = 0; index < TASKS; index += 1) {
      const { record_id: store_record_id, name, fields } = storeOf(index);
      saveTask(records, {
        key: keyOf(index),
        record_id: recordId(index),
        store_record_id,
        draft_id: '',
        publish_date: localDay(new Date()),
        number: `${index}`,
        product_code: `MUG-${index}`,
        product_name: '加厚陶瓷马克杯 350ml',
        store: { code: fields.店铺编号, name, platform_name: fields.店铺后台名称 },
        status: index % 9 ? '待上架' : '发布失败',
        product_id: '',
        in_doubt: false,
        manual_state: null,
        dismissed: false,
      });
    }
  });
  records.close();
}

function keyOf(index: number): string {
  return taskKey(recordId(index), storeOf(index).record_id);
}

function recordId(index: number): string {
  return `product${index}`;
}

function storeOf(index: number) {
  return STORES[index % STORES.length] as (typeof STORES)[number];
}

async function showRows(page: Page, count: number): Promise<void> {
  await page.waitForSelector('tr[data-row-key]');
  await page.locator('.ant-pagination-options .ant-select').click();
  await page.locator(`.ant-select-item-option[title^="${count} "]`).click();
  await page.waitForFunction(
    count => document.querySelectorAll('tr[data-row-key]').length === count,
    {},
    count,
  );
}

/** What the page does every few seconds, it does ten times as often. What it draws then is the same. */
function hurryPolls(): void {
  const { setInterval } = window;
  Object.assign(window, { setInterval: (work: () => void, ms: number) => setInterval(work, ms / 10) });
}
