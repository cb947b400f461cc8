/*
 * Runs the picker reading in real windows against test sites, where the product number in the link
 * decides which page is served. Some tests call readDynamic directly on a loaded page; others go
 * through the whole reader, to check what it keeps between reads and what it refuses beforehand.
 * The tests run at the same time and share the sites with their list of asked addresses, but each
 * has its own window and profile folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { type ForeignWindow, openForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { productLink } from '../../tests/setup/sites/marketplace.ts';
import { pickerPage } from '../../tests/setup/sites/picker-pages.ts';
import { createReader, type ProductReader } from './index.ts';
import { readDynamic } from './sku-picker.ts';

let sites: Sites;

before(async () => {
  sites = await openSites();
  // Without a login.
  sites.answer = ({ searchParams }) => {
    const id = searchParams.get('goods_id') ?? '';
    // The link names product 1 while the window ends up on 700000000005, which is the mismatch
    // that the reader has to refuse.
    if (id === '1') return { status: 302, headers: { Location: productLink('700000000005') } };
    return pickerPage(id);
  };
});

after(() => sites.close());

async function inWindow(use: (window: ForeignWindow) => Promise<void>): Promise<void> {
  const profile = mkdtempSync(join(tmpdir(), 'sku-picker-'));
  const size = { width: 1100, height: 820 };
  const window = await openForeignWindow({ profile, title: '商品', ...size, mayOpen: () => true });
  try {
    await use(window);
  } finally {
    // The window is closed first, because its browser works in the folder that is deleted next.
    await window.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function withReader(use: (reader: ProductReader) => Promise<void>): Promise<void> {
  const profile = mkdtempSync(join(tmpdir(), 'sku-picker-'));
  const reader = createReader({ profile, writeDiagnostic: async () => true, exportPage: async () => {} });
  try {
    await use(reader);
  } finally {
    await reader.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function read(window: ForeignWindow, id: string) {
  await window.load(productLink(id));
  // The guard does nothing, since no login is ended during these reads.
  return readDynamic(window, id, () => {});
}

// Each in a window of its own, because most of the time goes by with waiting for prices.
describe('a product whose SKUs stand only in the picker of its page', { concurrency: true }, () => {
  test('has the price and the picture of each SKU, also when they come late', () =>
    inWindow(async window => {
      const goods = await read(window, '700000000003');
      // Flattens each SKU to its specifications, price and picture. The picture's address is
      // decoded, so that the expected names can stand in plain characters.
      const skus = goods?.skus?.map(({ specs, groupPrice, thumbUrl }) => [
        specs?.map(({ spec_key, spec_value }) => `${spec_key} ${spec_value}`).join(),
        groupPrice,
        decodeURI(thumbUrl ?? ''),
      ]);
      assert.deepEqual(skus, [
        ['颜色 奶油白,尺寸 大号 60L', 9.9, 'https://img.pddpic.com/sku/奶油白.jpg'],
        ['颜色 雾霾蓝,尺寸 大号 60L', 10.97, 'https://img.pddpic.com/sku/雾霾蓝.jpg'],
        ['颜色 墨绿,尺寸 大号 60L', 12.04, 'https://img.pddpic.com/sku/墨绿.jpg'],
      ]);
      assert.deepEqual([goods?.topGallery?.length, goods?.detailGallery?.length], [3, 2]);
      assert.deepEqual(goods?.goodsProperty, [{ key: '材质', values: ['PP'] }]);
    }));

  test('never has the price of another SKU, however late its own one comes', () =>
    inWindow(async window => {
      // Without a result, skus is undefined and the comparison below fails with a clear
      // difference, where destructuring undefined would throw.
      const { skus } = (await read(window, '700000000006')) ?? {};
      assert.deepEqual(
        skus?.map(({ groupPrice, thumbUrl }) => [groupPrice, thumbUrl]),
        [
          [9.9, ''],
          [10.97, ''],
        ],
      );
    }));

  test('stays in the window, so that the seller can put something right before the next read', () =>
    withReader(async reader => {
      // Another test loads the same product from the same sites. The extra &kept makes this
      // address its own, so that only the requests of this test are counted.
      const link = `${productLink('700000000005')}&kept`;
      for (const _ of [1, 2]) await assert.rejects(reader.read(link), /部分规格组合不可选/);
      // Both reads are refused, yet the page was asked for once: the second read found the
      // picker's page still in the window and didn't load it again.
      assert.equal(sites.asked.filter(address => address === link).length, 1);
    }));

  test("isn't touched when the link is that of another product", () =>
    withReader(reader => assert.rejects(reader.read(productLink('1')), /当前页面与请求商品不一致/)));

  test("isn't read while a price keeps changing", () =>
    inWindow(async window => {
      await assert.rejects(read(window, '700000000004'), /价格未稳定/);
    }));

  test("isn't read with any doubt about its SKUs", () =>
    inWindow(async window => {
      const refused: [id: string, reason: RegExp][] = [
        ['700000000005', /部分规格组合不可选/],
        ['700000000007', /规格结构无法完整确认/],
        ['700000000008', /来源SKU数量超过100/],
        ['700000000009', /规格结构无法完整确认/],
        ['700000000010', /未能唯一确认商品规格入口/],
        ['700000000011', /规格选项发生变化/],
        ['700000000012', /商品页面发生变化/],
      ];
      // One after the other, because they share a window; each read loads its own page first. The
      // number is passed as the message, so a failure names its product.
      for (const [id, reason] of refused) await assert.rejects(read(window, id), reason, id);
    }));
});
