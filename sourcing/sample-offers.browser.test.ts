/*
 * Reads offers from the test sites through the offer reader and follows them into rows with
 * prices. The hooks and tests share one temporary directory, one reader and one set of sites.
 * `collect` reads an offer, prepares it with a multiplier of 2 and gives it a category. The tests
 * then turn on packs or fill in a missing cost and compare the rows that `templateRows` returns.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { createOfferReader } from '../readers/offer-reader/index.ts';
import { logIn, openSites, type Sites } from '../tests/setup/sites/index.ts';
import { offerLink } from '../tests/setup/sites/wholesale.ts';
import { CLOTH, CUP_BRUSH, STORAGE_BOX } from '../tests/setup/sites/wholesale-offers.ts';
import { prepare } from './new-offer.ts';
import { revise } from './offer-edits.ts';
import { templateRows } from './packs.ts';
import { applyRows } from './row-edits.ts';

const root = mkdtempSync(join(tmpdir(), 'sample-offers-'));
const reader = createOfferReader({ root });
let sites: Sites;

before(async () => {
  sites = await openSites();
  // Without a login the reader has to refuse, so this comes before `logIn`.
  await assert.rejects(reader.readOffer(offerLink(STORAGE_BOX)), /请先在1688窗口登录/);
  await logIn(join(root, 'runtime', 'app-data', 'sourcing-1688'));
});

// The reader is closed before the sites it reads from, and the directory goes last.
after(async () => {
  await reader.close();
  await sites.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

async function collect(id: string) {
  const offer = await reader.readOffer(offerLink(id));
  const preview = prepare(offer, { multiplier: 2, image_mode: 'product' });
  return revise(preview, { category_path: '家居日用 → 收纳整理 → 收纳箱' });
}

test('offers are read into rows with the right prices, also in packs of three and five', async () => {
  const box = revise(await collect(STORAGE_BOX), { bundle: true });
  // A pack is priced at the piece price times its size: 19.6 × 3 = 58.8 and 19.6 × 5 = 98.
  assert.deepEqual(
    templateRows(box)
      .filter(({ value1 }) => value1 === '雾霾蓝')
      .map(({ value2, price }) => [value2, price]),
    [
      ['小号 28L 1件装', 19.6],
      ['小号 28L 3件装', 58.8],
      ['小号 28L 5件装', 98],
      ['中号 45L 1件装', 25.2],
      ['中号 45L 3件装', 75.6],
      ['中号 45L 5件装', 126],
      ['大号 60L 1件装', 31.8],
      ['大号 60L 3件装', 95.4],
      ['大号 60L 5件装', 159],
    ],
  );

  // The colour may be percent-encoded in the address. A missing image becomes an empty text and
  // fails the match.
  for (const { value1, image_url } of box.skus)
    assert.match(decodeURI(image_url ?? ''), new RegExp(`/${value1}\\.jpg$`));

  // It has no specs, and its shipping costs 4.50.
  const brush = templateRows(await collect(CUP_BRUSH));
  assert.deepEqual(
    brush.map(({ value1, price }) => [value1, price]),
    [['默认', 15.4]],
  );
});

test('the seller fills in what a page doesn’t tell', async () => {
  const cloth = await collect(CLOTH);
  assert.deepEqual(cloth.missing, ['per_sku_cost']);
  assert.deepEqual(cloth.errors, ['20条装：请补齐成本、运费和加价系数']);
  const [, , last] = cloth.expanded_skus;
  // Without an operation, the fields themselves are the edit: a cost of 16 times 2 gives 32.
  const filled = applyRows(cloth, { row_updates: [{ row_key: String(last?.row_key), cost: 16 }] });
  assert.deepEqual(
    templateRows(filled).map(({ value1, price }) => [value1, price]),
    [
      ['5条装', 9.8],
      ['10条装', 17],
      ['20条装', 32],
    ],
  );
  assert.equal(filled.can_generate, true);
});
