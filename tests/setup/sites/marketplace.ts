import type { Site, SiteReply } from './index.ts';
import { pickerPage } from './picker-pages.ts';
import { type SampleProduct, sampleProducts } from './products.ts';
import { reviewArea } from './review-pages.ts';
import { FAULTY_PRODUCTS, shopPage, shownProduct, startPage } from './shop-pages.ts';

const HOST = 'mobile.yangkeduo.com';
const LOGIN = 'sample_login';
const A_YEAR = 365 * 24 * 60 * 60;

/** The marketplace. It shows products only to buyers who have logged in. */
export const marketplace: Site = (url, { cookies }) => {
  if (url.hostname !== HOST) return undefined;
  const { pathname, searchParams } = url;
  if (pathname === '/') return startPage();
  if (pathname === '/login.html') return loginPage(searchParams.get('from') ?? '/');
  if (pathname === '/login') return loggedIn(searchParams.get('from') ?? '/');
  if (!cookies.has(LOGIN)) {
    const from = encodeURIComponent(pathname + url.search);
    return { status: 302, headers: { Location: `/login.html?from=${from}` } };
  }
  const id = searchParams.get('goods_id') ?? '';
  const faulty = FAULTY_PRODUCTS[id];
  if (faulty) return shopPage(faulty.name, faulty.body);
  const product = sampleProducts().find(({ goodsID }) => goodsID === id);
  const shown = product ? productPage(product) : pickerPage(id);
  return shown && shown + reviewArea(searchParams.get('reviews'));
};

/** The link to a product, as a browser shows it. */
export function productLink(id: string): string {
  return `https://${HOST}/goods.html?goods_id=${id}`;
}

function loginPage(from: string): string {
  return shopPage(
    '登录',
    `<form action="/login"><input type="hidden" name="from" value="${escaped(from)}">
      <h1>手机登录</h1><input name="phone" type="tel" placeholder="手机号，可以不填"><button id="login">登录</button></form>`,
  );
}

function loggedIn(from: string): SiteReply {
  const headers = {
    Location: from,
    'Set-Cookie': `${LOGIN}=yes; Path=/; Max-Age=${A_YEAR}; Secure; HttpOnly`,
  };
  return { status: 302, headers };
}

function productPage(product: SampleProduct): string {
  const data = JSON.stringify({ store: { initDataObj: { goods: product } } }).replaceAll('<', '\\u003c');
  return shopPage(product.goodsName, `${shownProduct(product)}<script>window.rawData=${data};</script>`);
}

/** More can be added at its end. */
export function page(title: string, body: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${escaped(title)}</title><body>${body}`;
}

export function escaped(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
}
