/*
 * Checks which addresses `platformURL` gives back and which it refuses, in the strict form for
 * pasted text and in the loose one for pages that are open. The tests call it directly and tell
 * refusals apart by their message, so the order of its checks matters here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { platformURL } from './product-link.ts';

const PRODUCT = 'https://mobile.yangkeduo.com/goods.html?goods_id=123';

test('the link to a product is found in what the seller pastes', () => {
  const texts = [
    PRODUCT,
    `我在拼多多发现一个好物：${PRODUCT}，快来看看！`,
    `看${PRODUCT}这款`,
    `${PRODUCT}🔥快来看`,
    `“${PRODUCT}”、(${PRODUCT}).`,
    `[收纳箱](${PRODUCT}) | ${PRODUCT}* | ${PRODUCT}: 19.9元`,
    `${PRODUCT}\n${PRODUCT}`,
    'https://MOBILE.yangkeduo.com:443/goods.html?goods_id=123',
  ];
  // Punctuation behind a link is cut off, two equal links count as one, and parsing lowers the
  // host and drops port 443.
  for (const text of texts) assert.equal(platformURL(text, true), PRODUCT, text);
  const others = [
    'https://mobile.yangkeduo.com/goods.html?goods_name=%E6%9D%AF&goods_id=123',
    'https://mobile.yangkeduo.com/goods2.html?ps=Ab&x=1',
    'https://mobile.yangkeduo.com/goods_new.html?goods_id=123',
    'https://mobile.pinduoduo.com/duo_coupon_landing.html?goods_id=123',
    'https://pinduoduo.com/t/?code=Ab',
  ];
  // Unless `&amp;` becomes `&` again, the first link has a parameter `amp;goods_id` and is no
  // product.
  for (const link of others) assert.equal(platformURL(link.replace('&', '&amp;'), true), link);
  // Decoded, the name is bare Chinese text, which stays in the link only because `&` follows it.
  assert.equal(platformURL(decodeURI(others[0] ?? ''), true), others[0]);
});

test('none, or several different links are refused', () => {
  // The last text links to 123 and 1234, which must count as two although one begins the other.
  const texts = ['', 'mobile.yangkeduo.com/goods.html', `${PRODUCT}、${PRODUCT}4`];
  for (const text of texts) assert.throws(() => platformURL(text, true), /请粘贴一个商品链接/, text);
});

test('only pages of the marketplace are opened', () => {
  // The parsed host decides: a backslash is read as a slash there, so the last link's host ends
  // before `.pinduoduo.com`.
  const refused = [
    'http://mobile.yangkeduo.com/goods.html?goods_id=123',
    'https://mobile.yangkeduo.com:8443/goods.html?goods_id=123',
    'https://me@mobile.yangkeduo.com/goods.html?goods_id=123',
    'https://:secret@mobile.yangkeduo.com/goods.html?goods_id=123',
    'https://mobile.yangkeduo.com@evil.example/goods.html?goods_id=123',
    'https://pinduoduo.com.evil.example/goods.html?goods_id=123',
    'https://evilpinduoduo.com/goods.html?goods_id=123',
    'https://evil.example/goods.html?goods_id=123&from=pinduoduo.com',
    'https://evil.example\\.pinduoduo.com/goods.html?goods_id=123',
  ];
  for (const link of refused)
    for (const strict of [true, false])
      assert.throws(() => platformURL(link, strict), /这不是拼多多的链接/, `${link}, ${strict}`);
  // Only the loose form is tried, since the strict one finds no link in these texts and refuses
  // them with another message.
  for (const link of ['javascript:alert(1)//pinduoduo.com', 'file:///pinduoduo.com', 'about:blank'])
    assert.throws(() => platformURL(link), /这不是拼多多的链接/, link);
  assert.throws(() => platformURL('https://detail.1688.com/offer/1.html', true), /请到“1688选品”/);
  assert.throws(() => platformURL('pinduoduo.com'), /请输入完整的拼多多商品链接/);
});

test('other pages of the marketplace may be open, but the seller has to paste a product', () => {
  // `goods_new.html` needs a `goods_id` of digits, so `new` isn't enough.
  const pages = [
    'https://mobile.yangkeduo.com/login.html',
    'https://mobile.yangkeduo.com/goods.html?from=home',
    'https://mobile.yangkeduo.com/goods_new.html?goods_id=new',
  ];
  for (const page of pages) {
    assert.equal(platformURL(page), page);
    assert.throws(() => platformURL(page, true), /这不是商品链接/, page);
  }
});
