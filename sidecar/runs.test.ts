/*
 * Checks the run commands from outside: each test starts a sidecar on a root of its own and calls
 * runs.list, runs.get or runs.export through invoke. The listing tests store no runs themselves
 * and rely on the samples that prepareRuns adds. The export test stores its own runs before the
 * sidecar starts, then compares the CSV text character by character.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { localDay } from '../contract/days.ts';
import type { RunRecord } from '../contract/runs.ts';
import { openRecords } from './database.ts';
import { startSidecar, testRoot, writeIn, writeScript } from './test-process.ts';

test('runs are listed newest first, filtered and in pages', async t => {
  const sidecar = startSidecar(t, testRoot());
  const all = await sidecar.invoke('runs.list', { status: '', date_from: '' });
  const times = all.map(run => run.updated_at);
  // ISO times in UTC sort as text in the order of time, so sorting and reversing gives newest
  // first.
  assert.deepEqual(times, times.toSorted().toReversed());
  // Offset 3 and limit 5 must return the indexes 3 to 7.
  assert.deepEqual(await sidecar.invoke('runs.list', { limit: 5, offset: 3 }), all.slice(3, 8));

  // Needs at least eleven runs in the list.
  const run = all[10];
  assert.ok(run);
  const { store, status } = run;
  const day = localDay(new Date(run.updated_at));
  const same = await sidecar.invoke('runs.list', { store, status, date_from: day, date_to: day });
  assert.ok(same.some(({ id }) => id === run.id));
  assert.ok(same.every(other => other.store === store && other.status === status));
  // With date_from one day after the run's own local day, the run must drop out.
  const nextDay = localDay(new Date(Date.parse(run.updated_at) + 24 * 3600 * 1000));
  const later = await sidecar.invoke('runs.list', { store, status, date_from: nextDay });
  assert.ok(!later.some(({ id }) => id === run.id));
  assert.deepEqual(await sidecar.invoke('runs.get', { id: run.id }), run);
  assert.equal(await sidecar.invoke('runs.get', { id: 'r9999' }), null);
});

test('a store is found however its code is written', async t => {
  const { invoke } = startSidecar(t, testRoot());
  const runs = await invoke('runs.list', { store: 'ST01' });
  assert.ok(runs.length > 0);
  for (const store of ['st01', 'STORE01']) assert.deepEqual(await invoke('runs.list', { store }), runs);
  // Part of a code finds nothing: codes are compared whole, not by their beginning.
  assert.deepEqual(await invoke('runs.list', { store: 'ST0' }), []);
});

test('a spreadsheet shows an export correctly, and earlier exports stay as they are', async t => {
  const root = testRoot();
  writeScript(root, { now: '2026-03-02T04:00:00Z' });
  const records = await openRecords(join(root, 'runtime/app.db'));
  const run: RunRecord = {
    id: 'r0001',
    store: 'ST01',
    product_code: '=HYPERLINK("https://x.invalid")',
    stage: '提交上架',
    status: '待确认',
    draft_id: '',
    product_id: '748200316508',
    save_clicked: true,
    submit_clicked: false,
    created_at: '2026-03-02T03:00:00.000Z',
    updated_at: '2026-03-02T03:05:09.000Z',
    error: '第1张,"主图"\ntoken=abcdef',
  };
  // With runs already stored, prepareRuns adds no samples. That is why the export without a filter
  // counts 2 further down.
  records.write({ name: 'runs' }, run.id, run);
  records.write({ name: 'runs' }, 'r0002', { ...run, id: 'r0002', status: '已发布' });
  records.close();

  const { invoke } = startSidecar(t, root, { TZ: 'Asia/Shanghai' });
  const first = await invoke('runs.export', { status: '待确认' });
  assert.deepEqual(first, { count: 1, path: join(root, 'runtime/exports/运行记录-2026-03-02.csv') });
  // Each rule of the export shows in this row: an apostrophe before the formula, a tab before the
  // 12 digits, doubled quotes, a masked token, and 03:00 UTC as 11:00 in Shanghai.
  assert.equal(
    readFileSync(first.path, 'utf8'),
    '\uFEFF"记录ID","店铺","商品编码","阶段","状态","草稿ID","商品ID","保存标记","提交标记","开始时间","更新时间","错误信息"\r\n' +
      `"r0001","ST01","'=HYPERLINK(""https://x.invalid"")","提交上架","待确认","","\t748200316508","是","否",` +
      '"2026-03-02 11:00:00","2026-03-02 11:05:09","第1张,""主图""\ntoken=[已隐藏]"\r\n',
  );

  // Both exports start together, so they compete for the next free name of the day. Three
  // different paths prove that none was shared.
  const [second, third] = await Promise.all([invoke('runs.export', {}), invoke('runs.export', {})]);
  assert.equal(new Set([first.path, second.path, third.path]).size, 3);
  assert.equal(second.count, 2);
  assert.match(readFileSync(first.path, 'utf8'), /^\uFEFF"记录ID".*\r\n"r0001"/);
});

test('an export that can’t be written says so', async t => {
  const root = testRoot();
  // With a file at this path, the folder can't be made. That isn't a full disk, so the export
  // answers with its own refusal.
  writeIn(root, 'runtime/exports', 'a file in the place of the folder');
  const { invoke } = startSidecar(t, root);
  await assert.rejects(invoke('runs.export', {}), { message: '磁盘不能写入，记录没有导出' });
});
