/*
 * Tests `readBenchmark` with an opened product and a fake page reader that counts its calls and
 * can be made to fail. The steps build on one another, from refused requests to a first, a
 * repeated and a forced read, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReferencePreview } from '../../contract/products/marketplace-product.ts';
import { reference } from '../../readers/product-reference.ts';
import { openProduct } from '../../workbench/preparation/test-opened-product.ts';
import { readBenchmark } from './benchmark-product.ts';

type Entry = Parameters<typeof readBenchmark>[1]['entry'];

const PAGE = 'https://mobile.yangkeduo.com/goods.html?goods_id=1';

test('a benchmark is read once, and a page that fails is noted', async t => {
  const { service, id, read } = await openProduct(t);
  let pages = 0;
  let failure: Error | undefined;
  const reader: Entry = {
    async referencePreview({ url }) {
      pages += 1;
      if (failure) throw failure;
      return { reference: reference({ goodsID: '1', goodsName: '收纳箱' }, url) } as ReferencePreview;
    },
  };
  // Takes the revisions afresh for each call, so that a request is current unless `changes` makes
  // it stale.
  const open = async (changes = {}) => {
    const { revision, preparation } = await read();
    const shown = { id, revision, preparation_revision: preparation.revision ?? 0, url: PAGE, ...changes };
    return (await readBenchmark(shown, { jobs: service, entry: reader })).preparation?.benchmark_reference;
  };

  const before = await read();
  await assert.rejects(open({ url: 'https://example.com/goods.html?goods_id=1' }), /不是拼多多的链接/);
  await assert.rejects(open({ preparation_revision: 9 }), /商品方案已变化，请刷新后重试/);
  assert.deepEqual(await read(), before);

  const first = await open({ url: `看看这个 ${PAGE}` });
  assert.equal(first?.status, 'ready');
  // The first call had words around the link and this one hasn't, yet the saved reference answers
  // both, and `pages` stays at 1.
  assert.deepEqual(await open(), first);
  assert.equal(pages, 1);
  failure = new Error('页面打不开');
  // `rerun` passes over the ready reference. The page's own error must come out, and the product
  // must then hold `failed`.
  await assert.rejects(open({ rerun: true }), failure);
  const { benchmark_reference } = (await read()).preparation;
  assert.deepEqual([benchmark_reference?.status, pages], ['failed', 2]);
});
