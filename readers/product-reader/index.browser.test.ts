import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { foreignPageOf } from '../../platform/desktop/foreign-window.ts';
import { openSites, type Sites } from '../../tests/setup/sites/index.ts';
import { productLink } from '../../tests/setup/sites/marketplace.ts';
import { createReader, type StructureDiagnostic } from './index.ts';

const ID = '582914407315';

const profile = mkdtempSync(join(tmpdir(), 'product-reader-'));
const diagnostics: StructureDiagnostic[] = [];
const reader = createReader({
  profile,
  async writeDiagnostic(record) {
    diagnostics.push(record);
    return true;
  },
  exportPage: async () => {},
});
let sites: Sites;

before(async () => {
  sites = await openSites();
});

after(async () => {
  await reader.close();
  await sites.close();
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

/** Logs in as the seller does, in the reader's window. */
async function logIn(): Promise<void> {
  const page = await foreignPageOf(profile);
  await Promise.all([page.waitForNavigation(), page.click('#login')]);
}

test('a product is read after the seller has logged in, and again after the login was forgotten', async () => {
  const text = `【收纳箱】${productLink(ID)} 点击链接直接打开`;
  await assert.rejects(reader.read(text), /请先在商品窗口登录/);
  await logIn();
  const goods = await reader.read(text);
  assert.deepEqual([goods.goodsID, goods.skus?.length, goods.topGallery?.length], [ID, 6, 5]);
  // The seller has gone on to another product in the same window.
  await (await foreignPageOf(profile)).goto(productLink('700000000001'));
  assert.equal((await reader.read(text)).goodsID, ID);
  await reader.close();
  assert.equal((await reader.read(text)).goodsID, ID);

  sites.answer = () => new Promise(() => {});
  const reading = assert.rejects(reader.read(productLink('1')), /已强制退出账号，本次读取已取消/);
  while (!reader.busy) await new Promise(setImmediate);
  await assert.rejects(reader.read(text), /正在进行，请稍候/);
  const { note } = await reader.logout();
  assert.match(note, /已退出/);
  assert.equal(reader.busy, false);
  assert.equal(existsSync(profile), false);
  sites.answer = () => undefined;
  await assert.rejects(reader.read(text), /请先在商品窗口登录/);
  await reading;
});
