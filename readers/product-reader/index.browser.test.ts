/*
 * Runs the product reader against sites that the tests open themselves. All tests share one
 * reader, one profile folder and one list of diagnostics, and steer the replies through
 * `sites.answer`, where undefined leaves the usual reply; `sites.asked` tells what was requested.
 * They have to run in this order, because later ones build on the login, the window and the answer
 * that earlier ones left behind.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { foreignPageOf } from '../../platform/desktop/foreign-window.ts';
import { logIn, openSites, type SiteReply, type Sites } from '../../tests/setup/sites/index.ts';
import { productLink } from '../../tests/setup/sites/marketplace.ts';
import { page } from '../../tests/setup/sites/page.ts';
import { sampleProducts } from '../../tests/setup/sites/products.ts';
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
  // The reader is closed first, since its window uses this folder. `force` accepts that a logout
  // has already removed it.
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
});

test('a product is read after the seller has logged in, and again after the login was forgotten', async () => {
  const text = `【收纳箱】${productLink(ID)} 点击链接直接打开`;
  await assert.rejects(reader.read(text), /请先在商品窗口登录/);
  await logIn(profile);
  const goods = await reader.read(text);
  assert.deepEqual([goods.goodsID, goods.skus?.length, goods.topGallery?.length], [ID, 6, 5]);
  // The seller has gone on to another product in the same window.
  await (await foreignPageOf(profile)).goto(productLink('700000000001'));
  assert.equal((await reader.read(text)).goodsID, ID);
  // After closing, the next read has to succeed without another `logIn`, from what the profile
  // keeps.
  await reader.close();
  assert.equal((await reader.read(text)).goodsID, ID);

  // A reply that never comes keeps the reader busy, so that the second read and the logout meet a
  // read under way. Its rejection is expected from the start and awaited at the end, so it never
  // goes unhandled.
  sites.answer = () => new Promise(() => {});
  const reading = assert.rejects(reader.read(productLink('1')), /已强制退出账号，本次读取已取消/);
  // Waiting with `setImmediate` lets the read go on; an empty loop would block it for good.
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

/** The page of a product with other data than usual. */
function pageWith(changes: object | string): string {
  // An object replaces single fields of the sample product. A string takes the place of all the
  // data, so that it can be broken JSON, and `goods` is then unused.
  const goods = { ...sampleProducts()[0], ...Object(changes) };
  const data = typeof changes === 'string' ? changes : { store: { initDataObj: { goods } } };
  return page(
    '',
    `<script>window.rawData = ${typeof data === 'string' ? data : JSON.stringify(data)};</script>`,
  );
}

test('what a page answers is refused or mended before anything uses it', async () => {
  const link = productLink(ID);
  // The first page never closes its string, so parsing fails. The next two have a wrong type where
  // nothing may be left out, and the fourth is a well-formed product with another number than the
  // link.
  const refused: [SiteReply, RegExp][] = [
    [pageWith(`{"store": "${'长'.repeat(100)}`), /数据已损坏/],
    [pageWith({ goodsName: ['收纳箱'] }), /资料有误/],
    [pageWith({ skus: [{ specs: [{ spec_key: '颜色', spec_value: { text: '红' } }] }] }), /资料有误/],
    [pageWith({ goodsID: '611200830047' }), /不是这个商品/],
    [{ status: 302, headers: { Location: 'https://elsewhere.example/' } }, /拼多多以外的网站，没有打开/],
    [{ status: 302, headers: { Location: '/login.html' } }, /请先在商品窗口登录/],
  ];
  for (const [reply, message] of refused) {
    // Only the product page is replaced, so a redirect to `/login.html` still finds the usual
    // login page.
    sites.answer = ({ pathname }) => (pathname === '/goods.html' ? reply : undefined);
    await assert.rejects(reader.read(link), { message });
  }
  assert.equal(sites.asked.includes('https://elsewhere.example/'), false);

  // A wrong form is mended here: `skus` that is no list becomes empty, and the image with the
  // number 7 as its address is dropped.
  sites.answer = () =>
    pageWith({ skus: 'none', topGallery: [{ url: 7 }, { url: '//img.pddpic.com/1.jpg' }] });
  const { skus, topGallery } = await reader.read(link);
  assert.deepEqual([skus, topGallery], [[], [{ url: '//img.pddpic.com/1.jpg' }]]);

  const specs = [{ spec_key: '鞋码', spec_value: 38 }, { spec_key: '颜色' }];
  const shoes = pageWith({ skus: [{ specs }], shareDesc: '“}”"' });
  // The first script has no brace behind its assignment and has to be passed over. In the second,
  // the JSON must end before `start()`, and neither the brace nor the escaped quote inside
  // `shareDesc` may count as its end.
  sites.answer = () =>
    shoes
      .replace('<script>', '<script>window.rawData = null;</script>$&')
      .replace(/;(?=<\/script>$)/, '; start();');
  // The added parameter makes this a new address; the page already read would otherwise be used
  // again.
  const shoe = await reader.read(`${link}&numbers`);
  assert.deepEqual(
    shoe.skus?.[0]?.specs?.map(({ spec_value }) => spec_value),
    ['38', ''],
  );
});

test('data that comes late is waited for, and a page that was read stays as it is', async () => {
  // The escapes keep the outer script from ending at the inner closing tag, and from looking like
  // the data itself before the 700 ms are over.
  const late = JSON.stringify(pageWith({})).replace('rawData', 'raw\\u0044ata').replaceAll('<', '\\u003c');
  sites.answer = () => page('', `<script>setTimeout(() => document.write(${late}), 700)</script>`);
  const link = productLink(ID);
  await reader.read(`${link}&late`);
  const before = sites.asked.length;
  await reader.read(`${link}&late`);
  assert.equal(sites.asked.length, before);
});

test('an unknown page is described without its content, and the seller is told that this was saved', async () => {
  // The secret words stand in the title, the text, a JSON value and the link. Of the JSON, only
  // the key `user` may reach the record.
  sites.answer = () => page('秘密', '<p>秘密</p><script type="application/json">{"user": "秘密"}</script>');
  await assert.rejects(reader.read(`${productLink('x')}&token=secret`), /结构诊断已保存到本机/);
  const record = diagnostics.at(-1);
  assert.deepEqual([record?.page, record?.goodsId], ['https://mobile.yangkeduo.com/goods.html', 'x']);
  assert.doesNotMatch(JSON.stringify(record), /秘密|secret/);
  assert.match(JSON.stringify(record?.structure), /"jsonKeys":\["user"\]/);
});

test('a page that never comes is given up, and then asked for again', async t => {
  const link = `${productLink(ID)}&slow`;
  sites.answer = () => new Promise(() => {});
  // The clock is replaced before the read starts, so that its time limit hangs on it.
  // `setImmediate` stays real, and the loop can still see the request arrive.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const reading = assert.rejects(reader.read(link), /连接中断或加载超时/);
  while (!sites.asked.includes(link)) await new Promise(setImmediate);
  t.mock.timers.tick(25_000);
  await reading;
  t.mock.timers.reset();
  sites.answer = () => pageWith({});
  assert.equal((await reader.read(link)).goodsID, ID);
});

test('closing the window ends a read, and the next one finds the login again', async () => {
  const shown = await foreignPageOf(profile);
  sites.answer = () => new Promise(() => {});
  const link = productLink('2');
  const reading = assert.rejects(reader.read(link), /窗口已关闭/);
  while (!sites.asked.includes(link)) await new Promise(setImmediate);
  await shown.close().catch(() => {});
  await reading;
  sites.answer = () => undefined;
  // Nobody has logged in since the logout in the first test; the pages read in between were
  // answered directly.
  await assert.rejects(reader.read(productLink(ID)), /请先在商品窗口登录/);
  await logIn(profile);
  await (await foreignPageOf(profile)).close().catch(() => {});
  assert.equal((await reader.read(productLink(ID))).goodsID, ID);
});

test('logging out also ends a read whose window is only being opened', async () => {
  // With the window closed, the read has to open one, and the logout comes without waiting for
  // that.
  await reader.close();
  const reading = assert.rejects(reader.read(productLink(ID)), /已强制退出账号/);
  await reader.logout();
  await reading;
  assert.equal(existsSync(profile), false);
  await assert.rejects(reader.read(productLink(ID)), /请先在商品窗口登录/);
});

test('a read waits for the login that the seller has just sent', async () => {
  // The login takes a second to answer, while the read starts right after the click and must not
  // report the login page that is still shown.
  sites.answer = async ({ pathname }) => {
    if (pathname === '/login') await pause(1000);
    return undefined;
  };
  // The window still shows the login page on which the previous test ended.
  const shop = await foreignPageOf(profile);
  await shop.type('[name=phone]', '13800138000');
  await shop.click('#login');
  assert.equal((await reader.read(productLink(ID))).goodsID, ID);
});
