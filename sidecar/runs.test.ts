import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localDay } from './clock.ts';
import { startSidecar, testRoot } from './test-process.ts';

test('runs are listed newest first, filtered and in pages', async t => {
  const sidecar = startSidecar(t, testRoot());
  const all = await sidecar.invoke('runs.list', { status: '', date_from: '' });
  const times = all.map(run => run.updated_at);
  assert.deepEqual(times, times.toSorted().toReversed());
  assert.deepEqual(await sidecar.invoke('runs.list', { limit: 5, offset: 3 }), all.slice(3, 8));

  const run = all[10];
  assert.ok(run);
  const { store, status } = run;
  const day = localDay(new Date(run.updated_at));
  const same = await sidecar.invoke('runs.list', { store, status, date_from: day, date_to: day });
  assert.ok(same.some(({ id }) => id === run.id));
  assert.ok(same.every(other => other.store === store && other.status === status));
  const nextDay = localDay(new Date(Date.parse(run.updated_at) + 24 * 3600 * 1000));
  const later = await sidecar.invoke('runs.list', { store, status, date_from: nextDay });
  assert.ok(!later.some(({ id }) => id === run.id));
  assert.deepEqual(await sidecar.invoke('runs.get', { id: run.id }), run);
  assert.equal(await sidecar.invoke('runs.get', { id: 'r9999' }), null);
});
