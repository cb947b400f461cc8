import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { type ForeignWindow, openForeignWindow } from '../../platform/desktop/foreign-window.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { productLink } from '../../tests/setup/sites/marketplace.ts';
import { pickerPage } from '../../tests/setup/sites/picker-pages.ts';
import { readDynamic } from './sku-picker.ts';

let sites: Sites;

before(async () => {
  sites = await openSites();
  // Without a login.
  sites.answer = ({ searchParams }) => pickerPage(searchParams.get('goods_id') ?? '');
});

after(() => sites.close());

async function inWindow(use: (window: ForeignWindow) => Promise<void>): Promise<void> {
  const profile = mkdtempSync(join(tmpdir(), 'sku-picker-'));
  const size = { width: 1100, height: 820 };
  const window = await openForeignWindow({ profile, title: '商品', ...size, mayOpen: () => true });
  try {
    await use(window);
  } finally {
    await window.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

async function read(window: ForeignWindow, id: string) {
  await window.load(productLink(id));
  return readDynamic(window, id, () => {});
}

// Each in a window of its own, because most of the time goes by with waiting for prices.
describe('a product whose SKUs stand only in the picker of its page', { concurrency: true }, () => {
  test('has the price and the picture of each SKU, also when they come late', () =>
    inWindow(async window => {
      const goods = await read(window, '700000000003');
      const skus = goods?.skus?.map(({ specs, groupPrice, thumbUrl }) => [
        specs?.map(({ spec_key, spec_value }) => `${spec_key} ${spec_value}`).join(),
        groupPrice,
        decodeURI(thumbUrl ?? ''),
      ]);
      assert.deepEqual(skus, [
        ['颜色 奶油白,尺寸 大号 60L', 9.9, 'https://img.pddpic.com/sku/奶油白.jpg'],
        ['颜色 雾霾蓝,尺寸 大号 60L', 10.97, 'https://img.pddpic.com/sku/雾霾蓝.jpg'],
      ]);
      assert.deepEqual([goods?.topGallery?.length, goods?.detailGallery?.length], [3, 2]);
      assert.deepEqual(goods?.goodsProperty, [{ key: '材质', values: ['PP'] }]);
    }));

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
      for (const [id, reason] of refused) await assert.rejects(read(window, id), reason, id);
    }));
});
