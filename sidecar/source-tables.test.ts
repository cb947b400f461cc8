/*
 * Follows the sample product from the sidecar's answer to priced SKU rows, then changes one cost
 * and refreshes. The snapshot comes from the file that the sidecar has written, the live table
 * from a second form of the same command. Both go through the real pricing code, so the sidecar's
 * sample data has to fit what that code reads.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { LiveTable, ProductSource, SourceRecords } from '../contract/skus/source-tables.ts';
import { nativeImage } from '../platform/images.ts';
import { read } from '../skus/tables/sop-snapshot/index.ts';
import { prepare } from '../skus/tables/sop-source-refresh.ts';
import { matrix } from '../skus/tables/sop-source-skus/index.ts';
import { TEST_MAPPING, testProduct } from '../skus/tables/test-table.ts';
import { startSidecar, testRoot, writeIn } from './test-process.ts';

test('the sample product becomes priced SKUs, and a moved cost arrives with a refresh', async t => {
  const root = testRoot();
  const sidecar = startSidecar(t, root);
  const found = (await sidecar.invoke('builder.sop_sources', { product_entry: true })) as ProductSource;
  const snapshot = read(JSON.parse(readFileSync(found.source_path ?? '', 'utf8')));
  for (const path of found.image_paths ?? []) assert.ok((await nativeImage.decode(path)).width >= 800);
  // The loop above also passes when there are no images, so their number is checked as well.
  assert.equal(found.image_paths?.length, 3);

  const mapping = { ...TEST_MAPPING, scope_review: true };
  const request = {
    ...testProduct(),
    spu_codes: snapshot.spus.map(({ code }) => code),
    pricing: { mode: 'source_plus', multiplier: '2' } as const,
  };
  const before = matrix({ ...request, snapshot, mapping });
  assert.deepEqual([before.ready, before.rows.length, before.rows[0]?.price], [true, 10, 17.6]);

  const source_url = snapshot.sku_source_url;
  const table_id = new URL(source_url).searchParams.get('table') ?? '';
  const live = (await sidecar.invoke('builder.sop_sources', { source_url, table_id })) as LiveTable;
  assert.equal(prepare(snapshot, live).matched.length, 10);
  // Without source_url, the same command answers with bare records. They must be the ones in the
  // live table.
  const { records } = (await sidecar.invoke('builder.sop_sources', {
    table_id,
    limit: 100,
  })) as SourceRecords;
  assert.deepEqual(records, live.records);

  const [first] = live.records;
  // This changes the parsed answer in place, so it has to come after the comparison with the
  // records above.
  if (first) first.fields.整份成本元 = 6.6;
  writeIn(root, 'runtime/sidecar-fixtures/live-table.json', live);
  const moved = prepare(
    snapshot,
    (await sidecar.invoke('builder.sop_sources', { source_url, table_id })) as LiveTable,
  );
  const after = matrix({
    ...request,
    snapshot: moved.snapshot,
    mapping: { ...mapping, ...moved.proposed_mapping },
  });
  // Only the first row moves, from 17.6 to 19.6. The other nine keep their prices.
  assert.deepEqual(
    after.rows.map(({ price }) => price),
    [19.6, ...before.rows.slice(1).map(({ price }) => price)],
  );
  await assert.rejects(
    sidecar.invoke('builder.sop_sources', { table_id: 'tblOther', limit: 100 }),
    /找不到这张来源表/,
  );
});
