/*
 * Counts what React draws again while a page polls the sidecar. Each figure first writes its data
 * into a project folder, then has the program opened on it with faster polls and a log of renders,
 * and measures through the watched page. Reading that log also empties it, so a reading before the
 * measured stretch discards what opening the page has drawn. Progress is told by the sidecar's
 * request log and not by the clock.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { localDay } from '../contract/days.ts';
import { MARKED_CANCELLED, type ManualStatusRequest, taskKey } from '../contract/tasks.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { openRecords } from '../sidecar/database.ts';
import { saveTask } from '../sidecar/tasks/task-records.ts';
import { openProgram, projectFolder } from '../tests/setup/program.ts';
import { writePlannedProduct } from './plan-view.ts';
import { logRenders, takeRenders } from './render-log.ts';

const TASKS = 500;
/**
 * Has to be a page size that the table offers, and no more than TASKS: showRows waits for exactly
 * this many rows.
 */
const ROWS_A_PAGE = 100;
const STORES = Array.from({ length: 12 }, (_, index) => ({
  record_id: `store${index}`,
  name: `第${index + 1}店`,
  fields: { 店铺编号: `ST${index + 1}`, 店铺后台名称: `暖屿家居${index + 1}店`, 是否启用: '是' },
  logged_in: { platform_id: `${index}`, platform_name: '暖屿家居' },
}));

export interface WatchedPage {
  page: Page;
  /** How often the sidecar was asked for this. */
  requests(name: string): number;
  /** Waits until the page has read its data this many times. */
  waitForPolls(count: number): Promise<void>;
}

/** How many components are drawn again during ten polls of the publish tasks without changes. */
export function quietPollFigure(): Promise<number> {
  return withFullList(drawnInQuietPolls);
}

/** The same on the page of a large product's plan. */
export async function planQuietPollFigure(): Promise<number> {
  const { root } = await writePlannedProduct();
  return watch(root, { key: 'new-product', type: 'builder.list' }, async watched => {
    const { page } = watched;
    // Finds the button 展开 in the panel that has an element with the exact text 商品照片. The photos
    // are unfolded so that they take part in the measurement.
    const unfold = '//*[contains(@class, "panel")][.//*[.="商品照片"]]//button[normalize-space(.)="展开"]';
    await page.locator(`::-p-xpath(${unfold})`).click();
    await page.waitForSelector('.photo-grid img');
    return drawnInQuietPolls(watched);
  });
}

/**
 * Two polls let the page settle, and the first reading throws away their renders. The result
 * counts drawings, not different components: one that is drawn in three of the ten polls counts
 * three times.
 */
export async function drawnInQuietPolls({ page, waitForPolls }: WatchedPage): Promise<number> {
  await waitForPolls(2);
  await takeRenders(page);
  await waitForPolls(10);
  return (await takeRenders(page)).components.length;
}

/** How many rows are drawn again when one task changes. */
export function changedRowFigure(): Promise<number> {
  return withFullList(async ({ page, waitForPolls }) => {
    // Task 7 is product7 in store7. Its row has to be among those shown, which the check below
    // proves.
    const mark: ManualStatusRequest = { task_keys: [keyOf(7)], status: MARKED_CANCELLED, note: '' };
    await page.evaluate(mark => window.listingApp.invoke('tasks.manual_status', mark), mark);
    await waitForPolls(2);
    const { rows } = await takeRenders(page);
    // Without this, a change that never reached the page would give 0, which looks like the best
    // result.
    if (!rows.includes(recordId(7))) throw new Error('The row of the changed task was not drawn');
    return rows.length;
  });
}

async function withFullList(measure: (list: WatchedPage) => Promise<number>): Promise<number> {
  const root = projectFolder();
  await writeTasks(root);
  return watch(root, { key: 'tasks', type: 'tasks.list' }, async watched => {
    const { page, waitForPolls } = watched;
    await showRows(page, ROWS_A_PAGE);
    await waitForPolls(2);
    await takeRenders(page);
    return measure(watched);
  });
}

/** Opens a page that polls ten times as often. With each poll, the sidecar gets a request with this type or action. */
export async function watch(
  root: string,
  { key, type }: { key: string; type: string },
  measure: (watched: WatchedPage) => Promise<number>,
): Promise<number> {
  const program = await openProgram(root);
  const page = await pageOf(program.window);
  // Reads the whole log anew and counts the lines that contain the name in quotes, wherever it
  // stands in them.
  const requests = (name: string) => {
    const log = readFileSync(join(root, 'runtime/logs/sidecar-requests.jsonl'), 'utf8');
    return log.split('\n').filter(line => line.includes(`"${name}"`)).length;
  };
  const waitForPolls = async (count: number) => {
    // Counts from now on: with 12 requests in the log and a count of 2, it waits for the 14th.
    const wanted = requests(type) + count;
    while (requests(type) < wanted) await pause(100);
    // The page gets the answer a moment later.
    await pause(500);
  };
  try {
    // Works only on documents loaded later. It therefore has to stand before logRenders, which
    // reloads the page, and the click has to follow that reload.
    await page.evaluateOnNewDocument(speedUpPolls);
    await logRenders(page);
    await page.locator(`button[data-page=${key}]`).click();
    return await measure({ page, requests, waitForPolls });
  } finally {
    await program.end();
  }
}

/**
 * Runs before the program is opened, and closes the database again, so the program finds stores
 * and tasks at its start.
 */
async function writeTasks(root: string): Promise<void> {
  const fixtures = join(root, 'runtime/sidecar-fixtures');
  mkdirSync(fixtures, { recursive: true });
  writeFileSync(join(fixtures, 'stores.json'), JSON.stringify(STORES));
  const records = await openRecords(join(root, 'runtime/app.db'));
  records.change(() => {
    // Tasks 0, 9, 18 and so on up to 495 have failed, 56 in all; the others are waiting.
    for (let index = 0; index < TASKS; index += 1) {
      const { record_id: store_record_id, fields } = storeOf(index);
      saveTask(records, {
        key: keyOf(index),
        record_id: recordId(index),
        store_record_id,
        draft_id: '',
        publish_date: localDay(new Date()),
        number: `${index}`,
        product_code: `MUG-${index}`,
        product_name: '加厚陶瓷马克杯 350ml',
        store: { code: fields.店铺编号, platform_name: fields.店铺后台名称 },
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
  // The stores repeat after twelve, so task 14 belongs to store2. The remainder is always a valid
  // index, which is why the cast holds.
  return STORES[index % STORES.length] as (typeof STORES)[number];
}

async function showRows(page: Page, count: number): Promise<void> {
  await page.waitForSelector('tr[data-row-key]');
  await page.locator('.ant-pagination-options .ant-select').click();
  // The space after the number matters: without it, 10 would also match the title of 100.
  await page.locator(`.ant-select-item-option[title^="${count} "]`).click();
  await page.waitForFunction(
    count => document.querySelectorAll('tr[data-row-key]').length === count,
    {},
    count,
  );
}

/** Makes the page poll ten times as often. This doesn't change what it draws. */
function speedUpPolls(): void {
  // Keeps the browser's own function under this name. The replacement calls it with a tenth of the
  // time, 500 ms for 5000, and would call itself without it.
  const { setInterval } = window;
  Object.assign(window, { setInterval: (work: () => void, ms: number) => setInterval(work, ms / 10) });
}
