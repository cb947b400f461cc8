/*
 * Starts sidecars on test folders and checks through their commands how settings, table upgrades
 * and the category sync behave. Shipped settings are written before the start, because they only
 * count while no connection is stored. Later steps build on the answers or stored state of earlier
 * ones, so the order inside a test matters.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { NO_TABLES_YET, SETUP_REQUIRED_PHRASE } from '../contract/recognized-messages.ts';
import { EXPECTED_TABLES } from './feishu-template.ts';
import { startSidecar, testRoot, writeIn, writeScript } from './test-process.ts';

const LINK = 'https://x.feishu.cn/base/x';

test('the first settings are the shipped ones; a damaged file stays and leaves Feishu unconnected', async t => {
  // With no file, or one without feishu_app_id, nothing is stored and the sample stores stay open.
  // An empty id is stored as a connection that lacks its parts, so stores.list refuses. The
  // cut-off JSON ends the same way, because empty settings are stored in its place.
  const cases: [shipped: unknown, appId: string, connected: boolean][] = [
    [undefined, '', true],
    [{ update_feed_url: '' }, '', true],
    ['{"feishu_app_id": "cli', '', false],
    [{ feishu_app_id: '', feishu_base_url: '' }, '', false],
    [{ feishu_app_id: 'cli_1', feishu_base_url: LINK, feishu_app_secret: 's' }, 'cli_1', true],
  ];
  await Promise.all(
    cases.map(async ([shipped, appId, connected]) => {
      const root = testRoot();
      if (shipped !== undefined) writeIn(root, 'config/settings.json', shipped);
      const sidecar = startSidecar(t, root);
      const { feishu_app_id } = await sidecar.invoke('settings.get');
      assert.equal(feishu_app_id, appId);

      const stores = sidecar.invoke('stores.list');
      if (connected) assert.equal((await stores).length, 6);
      else await assert.rejects(stores, { message: SETUP_REQUIRED_PHRASE });

      await sidecar.end();
      // Only the damaged case is given as a string. Its text must still be in the file afterwards,
      // so the fallback may not be written over it.
      const damaged = typeof shipped === 'string';
      assert.equal(sidecar.errors().includes('settings.json stays as it is'), damaged);
      if (damaged) assert.equal(readFileSync(join(root, 'config/settings.json'), 'utf8'), shipped);
    }),
  );
});

test('saved settings survive a restart, an empty secret keeps the old one, and no secret is written to a file', async t => {
  const root = testRoot();
  // The empty id makes the sidecar begin unconnected, so the stores listed after the restart prove
  // that the saved connection is used and not the shipped one.
  writeIn(root, 'config/settings.json', { feishu_app_id: '' });
  const first = startSidecar(t, root);
  const change = { feishu_app_id: 'cli_2', feishu_base_url: LINK };
  await first.invoke('settings.save', { ...change, feishu_app_secret: 'open-sesame' });
  // has_secret stays true here: the new secret is empty, but the stored flag already says that
  // there is one.
  await first.invoke('settings.save', { ...change, feishu_app_secret: '' });
  await first.end();

  const second = startSidecar(t, root);
  assert.deepEqual(await second.invoke('settings.get'), { ...change, feishu_name: '', has_secret: true });
  assert.equal((await second.invoke('stores.list')).length, 6);
  for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    // The content stays a Buffer, so files that aren't text are searched for the secret too.
    const content = readFileSync(join(entry.parentPath, entry.name));
    assert.ok(!content.includes('open-sesame'), entry.name);
  }
});

test('an upgrade of older tables is refused once they have changed', async t => {
  const root = testRoot();
  writeScript(root, { step_ms: 0 });
  const sidecar = startSidecar(t, root);
  const fresh = await sidecar.invoke('template.check');
  assert.deepEqual([fresh.current, fresh.actions, fresh.version, fresh.note], [true, [], '', NO_TABLES_YET]);

  // Two entries are missing at the end of one table, which gives the two actions expected below.
  const older = { ...EXPECTED_TABLES, 商品资料: EXPECTED_TABLES.商品资料?.slice(0, -2) };
  writeIn(root, 'runtime/sidecar-fixtures/feishu-tables.json', older);
  const before = await sidecar.invoke('template.check');
  assert.deepEqual([before.compatible, before.current, before.actions?.length], [true, false, 2]);

  const after = await sidecar.invoke('template.upgrade', before);
  assert.deepEqual([after.current, after.actions, after.last_run?.applied.length], [true, [], 2]);
  assert.ok(readFileSync(String(after.backup_path)).length > 0);
  // The same check result is sent a second time. The first upgrade has changed the tables since,
  // so it no longer fits them, and the refusal must leave the state as it was.
  await assert.rejects(sidecar.invoke('template.upgrade', before), {
    message: '飞书表格刚才有变化，请重新检查',
  });
  assert.deepEqual(await sidecar.invoke('template.check'), after);
});

test('a category sync runs for three steps and ends with a new version', async t => {
  const root = testRoot();
  writeScript(root, { step_ms: 0 });
  const sidecar = startSidecar(t, root);
  const before = await sidecar.invoke('category.status');
  assert.equal((await sidecar.invoke('category.sync')).running, true);
  const seen = [];
  // The reads go one after the other, because their order is what is tested: the third one has to
  // find the sync ended.
  for (let step = 0; step < 3; step += 1) seen.push(await sidecar.invoke('category.status'));
  assert.deepEqual(
    seen.map(({ running }) => running),
    [true, true, false],
  );
  assert.notEqual(seen.at(-1)?.data?.version, before.data?.version);
  assert.ok(Number(before.data?.count) > 150);
});
