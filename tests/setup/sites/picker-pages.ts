/*
 * Builds the pages of products whose price shows only after a choice in a picker. Prices and
 * pictures are derived from the product's groups, and the markup is static; the browser script
 * from `picker.page.ts` gets both with the product and brings the page to life. Script and markup
 * are tied together by class names and by the order of groups and values, so a change to one needs
 * the same change in the other.
 */
import { pageScript } from '../../../platform/page-script.ts';
import { escaped, page } from './page.ts';
import type { PickerPage, PickerProduct } from './picker.page.ts';
import { pictureAddress } from './pictures.ts';

/**
 * `soldOut` in the table below repeats one of these values. The page's script compares it with an
 * option's whole text, so the spelling must stay the same in both places.
 */
const SIZES = { name: '尺寸', values: ['小号 28L', '大号 60L'] };
const COLORS = { name: '颜色', values: ['奶油白', '雾霾蓝'] };

/**
 * Loaded once, while the module is being imported; importers wait for it, so `pickerPage` can work
 * without waiting.
 */
const script = await pageScript(new URL('./picker.page.ts', import.meta.url));

/** By the number of the product. */
export const PICKER_PRODUCTS: Record<string, PickerProduct> = {
  '700000000001': { name: '加厚折叠收纳箱', groups: [COLORS, SIZES] },
  '700000000002': { name: '一百种收纳箱', groups: [tenOf('颜色', '色'), tenOf('尺寸', '号')] },
  '700000000003': {
    name: '价格晚到的收纳箱',
    groups: [
      { name: '颜色', values: ['奶油白', '雾霾蓝', '墨绿'] },
      { name: '尺寸', values: ['大号 60L'] },
    ],
    price: 'flickers once',
  },
  '700000000004': { name: '价格一直变化的收纳箱', groups: [SIZES], isOpen: true, price: 'never settles' },
  '700000000005': { name: '部分售罄的收纳箱', groups: [COLORS, SIZES], isOpen: true, soldOut: '小号 28L' },
  '700000000006': {
    name: '图片在别处的收纳箱',
    groups: [SIZES],
    price: 'comes very late',
    pictureHost: 'cbu01.alicdn.com',
  },
  '700000000007': {
    name: '三组规格的收纳箱',
    groups: [COLORS, SIZES, { name: '盖子', values: ['带盖', '无盖'] }],
    isOpen: true,
  },
  '700000000008': {
    name: '一百一十种收纳箱',
    groups: [{ name: '颜色', values: [...tenOf('颜色', '色').values, '透明'] }, tenOf('尺寸', '号')],
    isOpen: true,
  },
  '700000000009': {
    name: '规格同名的收纳箱',
    groups: [SIZES, { ...COLORS, name: SIZES.name }],
    isOpen: true,
  },
  '700000000010': { name: '两个入口的收纳箱', groups: [SIZES], entries: 2 },
  '700000000011': { name: '规格变化的收纳箱', groups: [COLORS, SIZES], afterwards: 'offers more' },
  '700000000012': { name: '中途离开的收纳箱', groups: [COLORS, SIZES], afterwards: 'leaves' },
};

/** The prices of a product, in yuan, by the position of the SKU. No two are the same. */
function pickerPrices({ groups }: PickerProduct): string[] {
  // Each group multiplies the number of SKUs: two colours and two sizes make 4, and a group of
  // eleven with one of ten makes 110.
  const count = groups.reduce((product, { values }) => product * values.length, 1);
  // Counted in whole hundredths and divided at the end: 9.90, 10.97, 12.04, 13.11. The last
  // group's value changes fastest, as the page's script expects: second colour with first size is
  // position 1 * 2 + 0 = 2, so 12.04.
  return Array.from({ length: count }, (_, index) => ((990 + 107 * index) / 100).toFixed(2));
}

/** Undefined for a product that has no such page. */
export function pickerPage(id: string): string | undefined {
  const product = PICKER_PRODUCTS[id];
  if (!product) return undefined;
  const { name, groups, entries = 1, pictureHost } = product;
  // One picture for each value of the first group, in the same order, because the script picks it
  // by the position chosen there. Other groups don't change the picture. Without a `pictureHost`,
  // `pictureAddress` falls back to its usual host.
  const pictures = groups[0]?.values.map(value => pictureAddress('sku', value, pictureHost)) ?? [];
  // The whole product goes along, since the script also reads how it shall behave, such as
  // `price`, `afterwards` and `isOpen`.
  const data: PickerPage = { ...product, prices: pickerPrices(product), pictures };
  const gallery = (kind: string, label: string, count: number) =>
    Array.from({ length: count }, (_, index) => pictureAddress(kind, `${name}${index + 1}`))
      .map(address => `<img aria-label="${label}" data-src="${address}" src="${address}">`)
      .join('');
  // Repeated `entries` times in the page. The script lets each button in that bar open the picker,
  // the one for buying alone included.
  const entry = '<div role="button"><span class="HyShlaxD">发起拼单</span></div>';
  // The picker starts hidden, and the script shows it at once if `isOpen` is set. The script
  // element comes last because it looks up its elements as soon as it runs.
  return page(
    name,
    `<style>${STYLE}</style><a href="/">小河集市</a>
    <div class="PPuOGFfM">${gallery('main', '商品大图', 3)}</div>
    <h1 class="tLYIg_Ju enable-select">${escaped(name)}</h1>
    <p class="iUUH2sOQ"><span class="rMnkPxwx">材质</span> <span class="KjtdjVU2">PP</span></p>
    <div class="Blmqu2TV">${gallery('detail', '查看图片', 2)}</div>
    <div class="Rrut_NDL"><div class="AANc1tSj">
      <div role="button"><span class="HyShlaxD">单独购买</span></div>${entry.repeat(entries)}
    </div></div>
    <div class="m4HArFRm sku-plus1" hidden><div class="HidQ9ROd">
      <div class="top"><img><b class="ujEqGzEB"></b> <span class="Mbx2m60G"></span></div>
      <div class="list">${groups.map(groupOf).join('')}</div>
      <div class="bottom">确定</div>
    </div></div>
    <script>(${script})(${JSON.stringify(data)})</script>`,
  );
}

/**
 * The script knows a value by its button's position in the group, so the buttons keep the order of
 * `values`. No space may surround the text, as it is compared with `soldOut` exactly.
 */
function groupOf({ name, values }: PickerProduct['groups'][number]): string {
  const options = values.map(value => `<div role="button" aria-label="${value}">${value}</div>`).join('');
  return `<div class="bIhLWVqm"><div class="sku-specs-key">${name}</div><div class="s1O5M5fO">${options}</div></div>`;
}

/**
 * Has to remain a function declaration: the table of products above calls it while the module is
 * still loading, when a `const` down here would not be set yet. With `色` as its unit, it gives
 * `1色` to `10色`.
 */
function tenOf(name: string, unit: string): PickerProduct['groups'][number] {
  return { name, values: Array.from({ length: 10 }, (_, index) => `${index + 1}${unit}`) };
}

/** The picker slides in from below. Its list scrolls under a top and a bottom that cover it. */
const STYLE = `
  body { margin: 0 auto; max-width: 480px; padding-bottom: 80px; font: 15px sans-serif }
  img { width: 150px; height: 150px }
  .Rrut_NDL { position: fixed; bottom: 0; left: 0; right: 0; background: #eee; padding: 12px }
  .AANc1tSj { display: flex; gap: 12px; justify-content: center }
  [role=button] { border: 1px solid #999; border-radius: 6px; padding: 10px 14px; cursor: pointer }
  .m4HArFRm { position: fixed; inset: 0; background: #0008; overflow: hidden }
  .HidQ9ROd { position: absolute; bottom: 0; left: calc(50% - 240px); width: 480px; height: 360px; background: #fff;
    animation: slide 0.4s }
  @keyframes slide { from { transform: translateY(100%) } }
  .top, .bottom { position: absolute; left: 0; right: 0; background: #fffe; z-index: 1 }
  .top { top: 0; height: 100px } .bottom { bottom: 0; height: 60px }
  .top img { width: 80px; height: 80px }
  .list { height: 100%; overflow-y: auto; box-sizing: border-box; padding: 100px 12px 60px }
  .s1O5M5fO { display: flex; flex-wrap: wrap; gap: 12px }
  .s1O5M5fO [role=button] { min-width: 120px }
  .hr353bdX { color: #e02e24; border-color: #e02e24 } [aria-disabled] { color: #bbb }`;
