/*
 * Checks login attempts, the binding of a shop to a store, and the reading of the store table. The
 * tests put their own table into the fixture file, before the start or before a sync. Several
 * steps share one sidecar, so each sees what the steps before it have stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sampleStores } from './sample-stores.ts';
import { startSidecar, testRoot, writeIn, writeScript } from './test-process.ts';

test('a login check ends with the state that fits the logged-in shop', async t => {
  const root = testRoot();
  // The fixed time makes last_checked exact: 02:00 UTC on 1 March 2026, in seconds. In Date.UTC
  // below, month 2 is March.
  writeScript(root, { step_ms: 60_000, now: '2026-03-01T02:00:00Z' });
  const wrongShop = { platform_id: '1', platform_name: '别家店' };
  const stores = sampleStores(new Date()).map(store =>
    store.record_id === 'recstore04' ? { ...store, logged_in: wrongShop } : store,
  );
  writeIn(root, 'runtime/sidecar-fixtures/stores.json', stores);
  const sidecar = startSidecar(t, root);
  // The states are the answers to one start and two checks. The cases run in order on one sidecar,
  // and the second one for recstore04 relies on the mismatch of the first.
  const cases: [store: string, states: string[], text: string][] = [
    ['recstore01', ['checking', 'verified', 'verified'], '已登录'],
    ['recstore03', ['checking', 'identity_unbound', 'identity_unbound'], '身份待核实'],
    ['recstore04', ['checking', 'mismatch', 'mismatch'], '核验未通过'],
    // After the mismatch, the seller has switched the account.
    ['recstore04', ['checking', 'verified', 'verified'], '已登录'],
    // Only where nobody is logged in, the check waits for the seller.
    ['recstore06', ['checking', 'waiting', 'verified'], '已登录'],
  ];
  for (const [record_id, states, text] of cases) {
    const attempt = { record_id, attempt_id: `a-${record_id}` };
    const seen = [await sidecar.invoke('stores.login_verify', { ...attempt, action: 'start' })];
    for (let step = 0; step < 2; step += 1)
      seen.push(await sidecar.invoke('stores.login_verify', { ...attempt, action: 'check' }));
    assert.deepEqual(
      seen.map(({ status }) => status),
      states,
    );
    const store = (await sidecar.invoke('stores.list')).find(row => row.record_id === record_id);
    assert.deepEqual([store?.login_status, store?.last_checked], [text, Date.UTC(2026, 2, 1, 2) / 1000]);
  }
});

test('only the shop that was found can be bound, and the binding survives a sync of the stores', async t => {
  const root = testRoot();
  writeScript(root, { step_ms: 0 });
  const sidecar = startSidecar(t, root);
  const attempt = { record_id: 'recstore03', attempt_id: 'a1' };
  await sidecar.invoke('stores.login_verify', { ...attempt, action: 'start' });
  const found = await sidecar.invoke('stores.login_verify', { ...attempt, action: 'check' });
  const shop = { platform_id: found.actual_id, platform_name: found.actual_name };
  const bind = { ...attempt, ...shop, action: 'bind', confirmed: true } as const;

  // Neither another shop nor another attempt may be bound. Both refusals have to leave the attempt
  // usable, as the correct request follows.
  await assert.rejects(sidecar.invoke('stores.login_verify', { ...bind, platform_id: '1' }));
  await assert.rejects(sidecar.invoke('stores.login_verify', { ...bind, attempt_id: 'a0' }));
  const bound = await sidecar.invoke('stores.login_verify', bind);
  assert.deepEqual([bound.status, bound.expected_id], ['verified', found.actual_id]);
  // Sending the same binding again is no error and gives the same answer.
  assert.deepEqual(await sidecar.invoke('stores.login_verify', bind), bound);

  await sidecar.invoke('stores.group.set', { record_id: 'recstore03', group_name: ' 收纳 ' });
  // The row has no group, login status or identity, so those values below can only come from the
  // stored store. The name and the fields come from the row.
  const row = { record_id: 'recstore03', name: '新店名', fields: { 是否启用: '否' }, logged_in: shop };
  writeIn(root, 'runtime/sidecar-fixtures/stores.json', [row]);
  const [store, ...others] = await sidecar.invoke('stores.sync');
  // The table now lists one store, so the sync has removed the others.
  assert.deepEqual(others, []);
  assert.deepEqual(
    [store?.name, store?.是否启用, store?.local_group, store?.login_status, store?.platform_identity],
    ['新店名', '否', '收纳', '已登录', shop],
  );
});

test('with a damaged store table the program still starts, and the known stores stay as they are', async t => {
  const TABLE = 'runtime/sidecar-fixtures/stores.json';
  const root = testRoot();
  // The JSON is cut off. At the start this is only logged, and the list stays empty instead of
  // falling back to the sample stores.
  writeIn(root, TABLE, '[{"record_id": ');
  const { invoke } = startSidecar(t, root);
  assert.deepEqual(await invoke('stores.list'), []);
  writeIn(root, TABLE, [{ record_id: 'recstore01', name: '暖屿家居', fields: {} }]);
  const stores = await invoke('stores.sync');
  assert.equal(stores.length, 1);
  // Three kinds of damage: an empty file, JSON that is no list, and a row without record_id and
  // fields. The table is checked before the first store is written, so the known stores don't
  // change.
  for (const damaged of ['', '{}', '[{"name": "小满厨房"}]']) {
    writeIn(root, TABLE, damaged);
    await assert.rejects(invoke('stores.sync'), { message: '店铺表已损坏，无法读取' });
  }
  assert.deepEqual(await invoke('stores.list'), stores);
});

test('a cancelled login check stays cancelled', async t => {
  const sidecar = startSidecar(t, testRoot());
  const attempt = { record_id: 'recstore01', attempt_id: 'a1' };
  await sidecar.invoke('stores.login_verify', { ...attempt, action: 'start' });
  await sidecar.invoke('stores.login_verify', { ...attempt, action: 'cancel' });
  // The first test shows that a check would verify this store. After the cancel it must not.
  const { status } = await sidecar.invoke('stores.login_verify', { ...attempt, action: 'check' });
  assert.equal(status, 'cancelled');
});
