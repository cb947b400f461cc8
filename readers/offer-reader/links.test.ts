import assert from 'node:assert/strict';
import { test } from 'node:test';
import { imageURL, isOnWholesaleSites, offerURL, wholesaleURL } from './links.ts';

const OFFER = 'https://detail.1688.com/offer/712034518806.html';

test('links to the same offer become one, and no other link passes', () => {
  for (const link of [OFFER, ` ${OFFER}?spm=a1&x=2#top `, OFFER.replace('https', 'http')])
    assert.equal(offerURL(link), OFFER);
  assert.equal(wholesaleURL('http://s.1688.com/?keywords=a'), 'https://s.1688.com/?keywords=a');
  const refused = {
    'https://detail.1688.com/offer/abc.html': /不是1688商品详情链接/,
    'https://s.1688.com/offer/1.html': /不是1688商品详情链接/,
    'https://detail.1688.com:8443/offer/1.html': /不是1688的链接/,
    'https://me:secret@detail.1688.com/offer/1.html': /不是1688的链接/,
    'https://detail.not1688.com/offer/1.html': /不是1688的链接/,
    'https://detail.1688.com.example.com/offer/1.html': /不是1688的链接/,
    收纳箱: /请输入完整的1688链接/,
  };
  for (const [link, message] of Object.entries(refused)) assert.throws(() => offerURL(link), { message });
});

test('pictures come from one host only', () => {
  const link = 'https://cbu01.alicdn.com/img/a.jpg';
  assert.equal(imageURL(link), link);
  for (const other of [
    'http://cbu01.alicdn.com/a.jpg',
    'https://127.0.0.1/a.jpg',
    'https://x.alicdn.com/a.jpg',
  ])
    assert.throws(() => imageURL(other));
});

test('the window goes to the market and its logins, and nowhere else', () => {
  const may = ['http://detail.1688.com/offer/1.html', 'https://login.taobao.com/', 'https://1688.com/'];
  const mayNot = ['https://elsewhere.example/', 'file:///etc/passwd', 'https://1688.com.example/', ''];
  assert.deepEqual([...may, ...mayNot].filter(isOnWholesaleSites), may);
});
