/*
 * Counts how many rows of the task list render after a single round is changed through the page.
 * The rounds are written and the database is closed before `watch` gets the folder. The id that
 * `writeRounds` returns ties both ends together: the change is sent for that plan, and the same id
 * has to be among the rows rendered afterwards.
 */
import { join } from 'node:path';
import { MOST_ROUND_LINKS } from '../contract/limits.ts';
import { openRecords } from '../sidecar/database.ts';
import { createRound } from '../sidecar/rounds/new-round.ts';
import type { Sidecar } from '../sidecar/sidecar.ts';
import { listProduct } from '../tests/setup/listed-product.ts';
import { projectFolder } from '../tests/setup/program.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { watch } from './poll-renders.ts';
import { takeRenders } from './render-log.ts';

const ROUNDS = 200;
const STORE = 'recstore01';

/** How many rows are drawn again when one of the day's rounds changes. */
export async function changedRoundFigure(): Promise<number> {
  const root = projectFolder();
  const plan_id = await writeRounds(root);
  return watch(root, { key: 'tasks', type: 'v2_task_list' }, async ({ page, waitForPolls }) => {
    await page.locator('[role=tab] ::-p-text(多链接任务)').click();
    await page.waitForFunction(
      count => document.querySelectorAll('tr[data-row-key]').length === count,
      {},
      ROUNDS,
    );
    await waitForPolls(2);
    // The result is dropped: rows drawn while loading or switching tabs are no part of the figure.
    await takeRenders(page);
    const change = { action: 'v2_link_disable', plan_id, link_id: 'link-7' };
    await page.evaluate(change => window.listingApp.invoke('tasks.multi_link', change), change);
    await waitForPolls(2);
    const { rows } = await takeRenders(page);
    // Without this check, a list that missed the change could return 0, which would look like the
    // best result.
    if (!rows.includes(plan_id)) throw new Error('The row of the changed round was not drawn');
    return rows.length;
  });
}

/** Writes the rounds of a day. Returns the id of one of them. */
async function writeRounds(root: string): Promise<string> {
  const { data } = await testPhoto('photo.png');
  const parent_record_id = await listProduct(root, {
    title: '折叠收纳箱家用大容量衣物整理箱',
    stores: [STORE],
    photos: [{ name: '正面.png', bytes: Buffer.from(data, 'base64') }],
    skus: [{ code: 'BOX', value1: '20升', value2: '', price: 39.9, stock: 500 }],
  });
  const records = await openRecords(join(root, 'runtime/app.db'));
  // The cast hides from the type checker that only these three members exist. If `createRound`
  // reads another one, it finds undefined.
  const sidecar = { root, records, script: () => ({}) } as Sidecar;
  const order = { parent_record_id, store_record_ids: [STORE], link_count: MOST_ROUND_LINKS };
  // The orders differ only in `request_key`, which runs from "0" to "199".
  const rounds = records.change(() =>
    Array.from({ length: ROUNDS }, (_, index) => createRound({ ...order, request_key: `${index}` }, sidecar)),
  );
  records.close();
  return rounds[7]?.plan_id ?? '';
}
