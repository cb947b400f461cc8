/*
 * Saves one listing for an active and an inactive link, takes the snapshot for two stores, and
 * checks the offers, images and certificates that the seller gets to read.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { DraftAsset } from '../../../contract/listings/drafts.ts';
import { openRecords } from '../../database.ts';
import { FORM, sku } from '../../drafts/test-draft.ts';
import { saveListing } from '../../tasks/link-listings.ts';
import { testRoot } from '../../test-process.ts';
import type { StoredLink } from '../records.ts';
import { snapshotOf } from './shown-published-round.ts';

const asset = (id: string, category: DraftAsset['category']) => ({
  id,
  category,
  name: `${id}.png`,
  file: id,
  sha256: id,
  path: id,
});

test('the seller reads for what each store sells a SKU, and sees only its own image beside it', async () => {
  const records = await openRecords(join(testRoot(), 'app.db'));
  const link = (display_index: number, active: boolean) =>
    ({ plan_id: 'plan', link_id: `link-${display_index}`, display_index, active }) as StoredLink;
  const links = [link(1, true), link(2, false)];
  const skus = [sku('红', { image: 'second' }), sku('蓝', { image: '' })];
  // Store a overrides only 红, so that SKU splits into two offers. The entry under elsewhere
  // belongs to a store outside the round, so its price of 1 must not show up and 蓝 stays one offer
  // for both stores.
  const store_overrides = { a: { 红: { price: 25.5 } }, elsewhere: { 蓝: { price: 1 } } };
  const form = { ...FORM, skus, store_overrides, qualifications: [{ name: '质检报告', image: 'report' }] };
  const assets = [asset('first', 'sku'), asset('second', 'sku'), asset('report', 'detail')];
  for (const one of links) saveListing(records, one, { form, assets, originals: [] });

  const { links: published, count } = snapshotOf({ store_record_ids: ['a', 'b'] }, links, records);
  // Both links have a saved listing, but just the active one is published. The 2 is its number of
  // SKU rows, not of links.
  assert.deepEqual([published.length, count], [1, 2]);
  const { sku_rows = [], media = [] } = published[0] ?? {};
  assert.deepEqual(
    sku_rows.map(({ offers }) => offers.map(({ stores, price, stock }) => [stores.length, price, stock])),
    [
      [
        [1, 25.5, 50],
        [1, 19.9, 50],
      ],
      [[2, 19.9, 50]],
    ],
  );
  // An image that no SKU names is still listed, without SKU ids. The certificate name comes from
  // the qualification whose image is the asset's id.
  assert.deepEqual(
    media.map(({ source_path, sku_ids, certificates }) => [source_path, sku_ids, certificates]),
    [
      ['first', [], []],
      ['second', ['红'], []],
      ['report', [], ['质检报告']],
    ],
  );
  records.close();
});
