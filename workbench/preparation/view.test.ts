/*
 * Checks what a client is shown of a product when its stored record no longer fits the present:
 * images made for an earlier direction, a confirmation of an earlier form, and paths from an
 * earlier project folder. Each test views a ready product, changes one thing in memory, and views
 * it again.
 */
import assert from 'node:assert/strict';
import { join, resolve } from 'node:path';
import { test } from 'node:test';
import type { AcceptedReceipt, DeliveredAsset } from '../../contract/production.ts';
import { formDigest } from './digests.ts';
import { jobFolder } from './files.ts';
import { readyProduct } from './test-product.ts';
import { viewProduct } from './view.ts';
import type { Services } from './work.ts';

/**
 * The root is enough as services because the draft is passed along, so it isn't read with
 * `invoke`.
 */
const view = async (root: string, { job, draft }: ReturnType<typeof readyProduct>) => {
  const { preparation } = await viewProduct({ root } as Services, job, draft);
  assert.ok(preparation);
  return preparation;
};

test('accepted images count as long as the product is the one that they were made for', async () => {
  const product = readyProduct();
  const { preparation } = product.job;
  // The qualification image is there to be left out: three assets are delivered, and the count is
  // 2.
  const kinds = ['main', 'detail', 'qualification'] as const;
  const assets = kinds.map(kind => ({ kind, visual_checked: true }) as DeliveredAsset);
  const receipt: AcceptedReceipt = {
    fingerprint: '',
    request_id: 'order-images',
    assets,
    evidence: '',
    at: '',
  };
  preparation.receipts = { r1: receipt };
  assert.deepEqual((await view('/', product)).image_layers?.output, { state: 'accepted', count: 2 });
  // The order's digest was taken with the earlier direction. The receipt itself stays as it is,
  // yet its images no longer count.
  preparation.direction = '便携';
  assert.deepEqual((await view('/', product)).image_layers?.output, { state: 'pending', count: 0 });
});

test('a confirmation is shown only while it holds', async () => {
  const product = readyProduct();
  const { draft, job } = product;
  // The form is edited below without raising any revision, so only the digest can tell that the
  // confirmation has lapsed.
  const confirmed = { revision: job.preparation.revision, builder_digest: formDigest(draft) };
  job.preparation.confirmed = confirmed;
  assert.deepEqual((await view('/', product)).confirmed, confirmed);
  // On the listing builder's page.
  draft.form.brand = '暖屿';
  assert.equal((await view('/', product)).confirmed, null);
});

test('an order names the files where they are now, after the seller has moved the project folder', async () => {
  const [before, now] = [resolve('/old/project'), resolve('/new')];
  const product = readyProduct();
  const { id, preparation } = product.job;
  const order = preparation.requests['order-images'];
  assert.ok(order);
  const photo = (root: string) => join(jobFolder(root, id), 'inputs/p1.png');
  const folder = (root: string) => join(jobFolder(root, id), 'requests/order-images');
  const chosen = resolve('/old/photos/p1.png');
  const source = { id: 'p1', name: 'p1.png', sha256: '', source_path: chosen };
  order.output_directory = folder(before);
  // `path` is the product's own copy in its job folder and has to follow the root. `source_path`
  // is the file that the seller chose elsewhere, and stays.
  order.input = { attachments: [{ ...source, path: photo(before) }] };

  const moved = (await view(now, product)).requests?.['order-images'];
  assert.deepEqual(moved?.output_directory, folder(now));
  assert.deepEqual(moved.input.attachments, [{ ...source, path: photo(now) }]);
  // With an unchanged root, the very same order object is expected, not an equal copy.
  assert.equal((await view(before, product)).requests?.['order-images'], order);
});
