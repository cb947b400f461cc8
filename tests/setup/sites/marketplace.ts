/*
 * Answers every request for one host, by its path: the start page, the login, and for all other
 * paths a product chosen by `goods_id`. A visitor without the cookie is led to the login page,
 * whose form passes the wanted address on to `/login`, and from there goes back to it with the
 * cookie set. Product numbers are looked up among the faulty products first, then the samples,
 * then those with a picker.
 */
import type { Site } from './index.ts';
import { escaped, leadTo } from './page.ts';
import { PICKER_PRODUCTS, pickerPage } from './picker-pages.ts';
import { type SampleProduct, sampleProducts } from './products.ts';
import { reviewArea } from './review-pages.ts';
import { FAULTY_PRODUCTS, shopPage, shownProduct } from './shop-pages.ts';

const HOST = 'mobile.yangkeduo.com';
const LOGIN = 'sample_login';

/** What a person can see at the products. The others are as they should be. */
const REMARKS: Record<string, string> = {
  '611200830047': '100个SKU',
  '700000000002': '100个SKU，要读几分钟',
  '598310226604': '只有一个SKU，没有规格',
  '604477195120': '有一个SKU没有价格',
  '620058841936': '标题和规格都很长',
  '587736014482': '图片地址没有写 https:',
  '593820471158': '有一张图片不在商品网站上，不会下载',
  '628417730956': '标题和规格有表情符号，有一个SKU已停售',
};

/** The marketplace. It shows products only to buyers who have logged in. */
export const marketplace: Site = (url, { cookies }) => {
  // Undefined hands the request on to the next site in the list of `openSites`.
  if (url.hostname !== HOST) return undefined;
  const { pathname, searchParams } = url;
  if (pathname === '/') return startPage();
  if (pathname === '/login.html') return loginPage(searchParams.get('from') ?? '/');
  if (pathname === '/login') return leadTo(searchParams.get('from') ?? '/', `${LOGIN}=yes`);
  // Only the cookie's presence counts, not its value. The wanted address is encoded as a whole, so
  // that its own `?` and `=` stay inside `from`: `/goods.html?goods_id=1` becomes
  // `%2Fgoods.html%3Fgoods_id%3D1`.
  if (!cookies.has(LOGIN)) return leadTo(`/login.html?from=${encodeURIComponent(pathname + url.search)}`);
  const id = searchParams.get('goods_id') ?? '';
  const faulty = FAULTY_PRODUCTS[id];
  if (faulty) return shopPage(faulty.name, faulty.body);
  const product = sampleProducts().find(({ goodsID }) => goodsID === id);
  const shown = product ? productPage(product) : pickerPage(id);
  // An unknown number gives undefined here, which must not turn into text by the addition; the
  // request then ends as a 404.
  return shown && shown + reviewArea(searchParams.get('reviews'));
};

/** The link to a product, as a browser shows it. */
export function productLink(id: string): string {
  return `https://${HOST}/goods.html?goods_id=${id}`;
}

/** All products, with the text that the phone's app would copy for each of them. */
function startPage(): string {
  const usual = sampleProducts().map(({ goodsID, goodsName, topGallery }) =>
    entry(goodsID, goodsName, REMARKS[goodsID], topGallery[0]?.url),
  );
  const picked = Object.entries(PICKER_PRODUCTS).map(([id, { name }]) => entry(id, name, REMARKS[id]));
  const faulty = Object.entries(FAULTY_PRODUCTS).map(([id, { name, shows }]) => entry(id, name, shows));
  return shopPage(
    '小河集市',
    `<p>这些商品都是编的。点一下文案就会复制，再到“商品填写”里粘贴。</p>${usual.join('')}
    <h2>要逐个点选SKU的商品</h2>${picked.join('')}
    <h2>读不到的商品</h2>${faulty.join('')}`,
  );
}

/** What the phone's app copies for somebody who shares a product. */
export function shareText(id: string, name: string): string {
  return `【小河集市】${name} ${productLink(id)} 点击链接直接打开`;
}

function entry(id: string, name: string, remark = '', picture = ''): string {
  // Without a picture this stays an empty string, so the entry has no `img` at all.
  const image = picture && `<img src="${picture}" alt="">`;
  return `<a class="product" href="${productLink(id)}">${image}<span>${escaped(name)}<br><small>${remark}</small></span></a>
    <textarea readonly onclick="this.select(); document.execCommand('copy')">${escaped(shareText(id, name))}</textarea>`;
}

function loginPage(from: string): string {
  return shopPage(
    '登录',
    `<form action="/login"><input type="hidden" name="from" value="${escaped(from)}">
      <h1>手机登录</h1><input name="phone" type="tel" placeholder="手机号，可以不填"><button id="login">登录</button></form>`,
  );
}

function productPage(product: SampleProduct): string {
  const data = JSON.stringify({ store: { initDataObj: { goods: product } } }).replaceAll('<', '\\u003c');
  return shopPage(product.goodsName, `${shownProduct(product)}<script>window.rawData=${data};</script>`);
}
