/*
 * Builds the HTML of the phone shop: a frame with styles and a header, the inside of a product
 * page, and a table of products without usable data. shownProduct returns only the inside, in the
 * form that shopPage takes as its body. The frame inserts that body unchanged, so it has to be
 * finished markup.
 */
import { escaped, page } from './page.ts';
import type { SampleProduct } from './products.ts';

/** Products whose pages have no usable data, by their numbers. */
export const FAULTY_PRODUCTS: Record<string, { name: string; shows: string; body: string }> = {
  '500000000001': {
    name: '夏凉被',
    shows: '商品已下架',
    body: '<p class="empty">商品已经下架，去看看别的吧</p>',
  },
  '500000000002': {
    name: '电热水壶',
    shows: '页面里的资料已损坏',
    body: '<h1>电热水壶</h1><script>window.rawData={"store":{"initDataObj":</script>',
  },
  '500000000003': {
    name: '蓝牙耳机',
    shows: '页面转到另一个网站，不会打开',
    body: '<h1>蓝牙耳机</h1><script>location.href = "https://elsewhere.example/"</script>',
  },
};

/**
 * The rule for h1 + .price enlarges just the price right after the title; those in the SKU list
 * keep the normal size. The list scrolls within 300 pixels, however many SKUs there are.
 */
const STYLE = `
  body { margin: 0 auto; max-width: 520px; min-height: 100vh; background: #fff; color: #2b2f33; font: 15px/1.6 sans-serif }
  html { background: #eef1ef }
  header { padding: 12px 16px; background: #1f7a5c; color: #fff; font-weight: 600 }
  header a, .product { color: inherit; text-decoration: none }
  main { padding: 16px } section { padding: 0 16px 24px }
  h1 { margin: 8px 0; font-size: 18px } h2 { margin: 24px 0 8px; font-size: 15px }
  small, .empty { color: #6c757d }
  .gallery { display: flex; gap: 8px; overflow-x: auto; margin: -16px -16px 0 }
  .gallery img { width: 320px; height: 320px }
  .price { color: #c2571a; font-weight: 600 } h1 + .price { font-size: 22px }
  .skus { max-height: 300px; overflow-y: auto }
  .skus div, .product { display: flex; gap: 12px; align-items: center; padding: 8px 0; border-bottom: 1px solid #eef1ef }
  .skus span, .product span { flex: 1 }
  .skus img { width: 44px } .product img { width: 72px }
  dl { display: grid; grid-template-columns: 96px 1fr; gap: 4px; margin: 0 } dt { color: #6c757d } dd { margin: 0 }
  .details img { display: block; width: 100% }
  form { display: grid; gap: 12px; padding: 48px 16px }
  input, textarea, button { box-sizing: border-box; width: 100%; padding: 10px 12px; border: 1px solid #ccd3cf; border-radius: 8px; font: inherit }
  textarea { field-sizing: content; resize: none; color: #6c757d; font-size: 13px }
  button { border: 0; background: #1f7a5c; color: #fff }`;

/** A page of the shop, made for phones. */
export function shopPage(title: string, body: string): string {
  return page(title, `<style>${STYLE}</style><header><a href="/">小河集市</a></header><main>${body}</main>`);
}

export function shownProduct(product: SampleProduct): string {
  const { goodsName, shareDesc, topGallery, detailGallery, skus, goodsProperty } = product;
  const images = (gallery: { url: string }[]) =>
    gallery.map(({ url }) => `<img src="${url}" alt="">`).join('');
  // SKUs without a price are left out, because Number(undefined) is NaN and would make the minimum
  // NaN too. Prices of 12.90, 9.90 and 23.50 show as ¥9.90 起. At least one SKU needs a price,
  // since Math.min of nothing is Infinity.
  const prices = skus.flatMap(({ groupPrice }) => (groupPrice ? [Number(groupPrice)] : []));
  const choices = skus.map(({ thumbUrl, groupPrice, specs }) => {
    // Without specs the join gives an empty text, which || replaces by 默认 and ?? would keep.
    const name = specs.map(({ spec_value }) => spec_value).join(' · ') || '默认';
    return `<div><img src="${thumbUrl}" alt="" loading="lazy"><span>${escaped(name)}</span><b class="price">${groupPrice ?? '暂无报价'}</b></div>`;
  });
  // Each pair fills one row of the two-column grid, so dt and dd have to alternate.
  const attributes = goodsProperty.map(({ key, values }) => `<dt>${key}</dt><dd>${values.join('、')}</dd>`);
  return `<div class="gallery">${images(topGallery)}</div>
    <h1>${escaped(goodsName)}</h1><div class="price">¥${Math.min(...prices).toFixed(2)} 起</div><small>${escaped(shareDesc)}</small>
    <h2>选择规格</h2><div class="skus">${choices.join('')}</div>
    <h2>商品参数</h2><dl>${attributes.join('')}</dl>
    <h2>商品详情</h2><div class="details">${images(detailGallery)}</div>`;
}
