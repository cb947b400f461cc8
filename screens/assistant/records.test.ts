/*
 * Plays both sides of the first handover of products: the fake asks for a sync until it has
 * received one, then lists what it was sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RecordsRequest, RememberedProduct } from '../../contract/assistant.ts';
import { readRecords } from './records.ts';

test('the assistant hears once of the products that had a plan before', async () => {
  let items: RememberedProduct[] = [];
  let syncs = 0;
  // The second job has no preparation. It is missing from the expected products, so it must not be
  // handed over.
  const jobs = [{ id: 'a', preparation: { name: '玻璃保鲜盒' } }, { id: 'made-elsewhere' }];
  const invoke = async (type: string, request: RecordsRequest) => {
    if (type === 'commander.list') return [];
    if (type === 'sop.list') return jobs;
    if (request.action !== 'sync') return { items, epoch: 'e1', sync_required: syncs === 0 };
    assert.equal(request.epoch, 'e1');
    syncs += 1;
    items = request.items;
    return {};
  };
  Object.assign(window, { listingApp: { invoke } });
  const products = [{ id: 'a', name: '玻璃保鲜盒' }];
  assert.deepEqual(await readRecords(), { tasks: [], products });
  assert.deepEqual(await readRecords(), { tasks: [], products });
  // The second read finds `sync_required` false and sends nothing.
  assert.equal(syncs, 1);
});
