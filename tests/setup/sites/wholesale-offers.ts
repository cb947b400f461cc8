/*
 * Describes the offers of a wholesale market as plain data, from which their pages and search
 * cards are drawn. The optional fields switch a page to another form: attributes in a table,
 * pictures as backgrounds, a guarded page, or SKU data held by a script. What a page shows and
 * what its state holds are separate entries, so a change to one doesn't reach the other unless
 * both read the same constant, as those of the storage box do.
 */
import { pictureAddress } from './pictures.ts';

/** An offer as its page shows it. All prices are texts, as the page writes them. */
export interface SampleOffer {
  id: string;
  title: string;
  supplier: string;
  category: string;
  attributes: Record<string, string>;
  /** The page has its attributes in a table. */
  hasTable?: true;
  /**
   * One entry for each price tier, with its quantity in the label. A note names a condition such
   * as 首件优惠.
   */
  prices: { label: string; price: string; note?: string }[];
  /**
   * Without it the page leaves its consign block empty.
   */
  dropship?: string;
  shipping: string[];
  /**
   * Empty for an offer with nothing to choose.
   */
  dimensions: SampleDimension[];
  /** What the page keeps about its SKUs, where it keeps something. */
  state?: object;
  /**
   * The first one is also the picture on its search card.
   */
  pictures: string[];
  /** The page shows its pictures as backgrounds. */
  hasBackgrounds?: true;
  /**
   * Where its description comes from: it stands in the page, comes when it is scrolled into view, or is data. With the
   * second, the shipping fee comes late too.
   */
  description: 'shown' | 'late' | 'data';
  /** It is only shown to persons. */
  isGuarded?: true;
  /**
   * The kind becomes the class of the search card; an empty one makes the whole card a single
   * link. The price is printed as it stands, with or without a currency sign.
   */
  card: { kind: string; price: string; facts: string[] };
}

/** Either the values to choose from, the first of which is selected, or a row for each value. */
export type SampleDimension =
  { name: string; choices: string[] } | { name: string; rows: { value: string; price: string }[] };

/**
 * Fixes the picture host, so callers give just the kind and the text.
 */
export const offerPicture = (kind: string, text: string) => pictureAddress(kind, text, 'cbu01.alicdn.com');
const pictures = (name: string) => [1, 2, 3, 4].map(number => offerPicture('main', `${name}主图${number}`));

/** The ids of the sample offers. */
export const STORAGE_BOX = '712034518806';
/**
 * Has no dimensions, yet its state lists one SKU, without any spec.
 */
export const CUP_BRUSH = '698215540317';
/**
 * Its first two tiers, 0.99 and 1.80, carry conditions and lie below the regular 2.60. The last of
 * its five pictures comes from another host. It has no state.
 */
export const SOCKS = '655871203994';
/**
 * The choices of 款式 have no prices and there is no state, so prices are known by 口径 alone.
 */
export const SOUP_BOWL = '721990463158';
/**
 * Page and state differ: 10条装 costs 8.80 on the page and 8.5, a number, in the state. 5条装 has an
 * empty price in the state but 4.90 on the page, and 20条装 stands only in the state.
 */
export const CLOTH = '687402115523';
/**
 * One of its prices has a thousands separator, 1,180.00, which Number would turn into NaN. The
 * kind of its card is empty.
 */
export const HEADLAMP = '734560982271';
/**
 * Needs the check for persons besides the login.
 */
export const KEYRING = '700118845630';

/**
 * Both the dimension and the state of the storage box read these colors, which keeps the two in
 * agreement.
 */
const BOX_COLORS = ['奶油白', '雾霾蓝'];
const BOX_SIZES = { '小号 28L': '9.80', '中号 45L': '12.60', '大号 60L': '15.90' };

/**
 * The SKU ids of the storage box count three sizes to a color: 雾霾蓝 in 大号 60L has row 1 and column
 * 2, so 5_120_000_001 + 1 * 3 + 2 = 5_120_000_006. With a fourth size the factor 3 would have to
 * grow, or ids would repeat.
 */
export const SAMPLE_OFFERS: SampleOffer[] = [
  {
    id: STORAGE_BOX,
    title: '加厚折叠收纳箱带盖衣服玩具整理箱 工厂直供',
    supplier: '台州市黄岩晨禾塑料制品厂',
    category: '家居百货 > 收纳整理 > 收纳箱',
    attributes: { 材质: 'PP', 是否带盖: '是', 产地: '浙江台州' },
    prices: [
      { label: '2-49个', price: '9.80' },
      { label: '≥50个', price: '9.20' },
    ],
    shipping: ['浙江台州 送至 北京', '包邮', '承诺48小时发货'],
    dimensions: [
      { name: '颜色', choices: BOX_COLORS },
      { name: '尺寸', rows: Object.entries(BOX_SIZES).map(([value, price]) => ({ value, price })) },
    ],
    state: {
      saleOptions: { beginAmount: 2 },
      featureItems: [{ featureName: '颜色' }, { featureName: '尺寸' }],
      skuItems: BOX_COLORS.flatMap((color, row) =>
        Object.entries(BOX_SIZES).map(([size, price], column) => ({
          skuId: 5_120_000_001 + row * 3 + column,
          price,
          threeSaleProp: [
            { name: '颜色', value: color, imageUrl: `img/sku/${encodeURIComponent(color)}.jpg` },
            { name: '尺寸', value: size },
          ],
        })),
      ),
    },
    pictures: pictures('收纳箱'),
    description: 'late',
    card: {
      kind: 'search-offer-wrapper',
      price: '¥9.80',
      facts: ['包邮', '全网2.4万+件', '回头率 38%', '发货地 浙江台州', '承诺48小时内发货'],
    },
  },
  {
    id: CUP_BRUSH,
    title: '长柄杯刷 硅胶奶瓶清洁刷',
    supplier: '义乌市沐语日用品商行',
    category: '家居百货 > 清洁用具 > 杯刷',
    attributes: { 材质: '硅胶' },
    prices: [{ label: '≥10个', price: '3.20' }],
    shipping: ['浙江金华 送至 北京', '运费 ¥4.50', '72小时内发货'],
    dimensions: [],
    state: { saleOptions: { beginAmount: 10 }, skuItems: [{ skuId: 5_130_000_001, price: '3.20' }] },
    pictures: pictures('杯刷'),
    description: 'shown',
    card: { kind: 'offer-list-row', price: '3.20', facts: ['运费 ¥4.50', '一件代发', '已售860件'] },
  },
  {
    id: SOCKS,
    title: '男士中筒袜纯色棉袜四季款',
    supplier: '诸暨市大唐暖足袜业有限公司',
    category: '服饰配件 > 袜子 > 男袜',
    attributes: { 成分: '棉80% 聚酯纤维17% 氨纶3%', 适用季节: '四季' },
    hasTable: true,
    prices: [
      { label: '首件', price: '0.99', note: '首件优惠' },
      { label: '1件起批', price: '1.80', note: '新人专享' },
      { label: '5-99件', price: '2.60' },
      { label: '≥100件起批', price: '2.30' },
    ],
    dropship: '3.50',
    shipping: ['浙江绍兴 送至 北京', '运费 ¥3 起'],
    dimensions: [
      { name: '颜色', rows: ['黑色', '白色', '深灰', '藏青'].map(value => ({ value, price: '2.60' })) },
    ],
    pictures: [...pictures('中筒袜'), 'https://elsewhere.example/main/advert.jpg'],
    hasBackgrounds: true,
    description: 'data',
    card: { kind: 'card-container', price: '¥2.60', facts: ['运费¥3起', '1件代发', '成交 1200笔'] },
  },
  {
    id: SOUP_BOWL,
    title: '搪瓷汤盆带盖加厚复古搪瓷盆',
    supplier: '淄博市博山红叶搪瓷厂',
    category: '餐饮用具 > 盆 > 汤盆',
    attributes: { 材质: '搪瓷' },
    prices: [{ label: '≥3个', price: '15.80' }],
    shipping: ['山东淄博 送至 北京', '运费 ¥8'],
    dimensions: [
      { name: '款式', choices: ['无盖', '带盖'] },
      {
        name: '口径',
        rows: [
          { value: '20cm', price: '15.80' },
          { value: '24cm', price: '19.80' },
        ],
      },
    ],
    pictures: pictures('汤盆'),
    description: 'shown',
    card: { kind: 'offer-card', price: '¥15.80', facts: ['运费 ¥8', '回头率 12.5%'] },
  },
  {
    id: CLOTH,
    title: '洗碗布加厚吸水不沾油木纤维抹布',
    supplier: '保定市洁品纺织有限公司',
    category: '家居百货 > 清洁用具 > 抹布',
    attributes: { 材质: '木纤维' },
    prices: [{ label: '≥20包', price: '4.90' }],
    shipping: ['河北保定 送至 北京', '包邮'],
    dimensions: [
      {
        name: '规格',
        rows: [
          { value: '5条装', price: '4.90' },
          { value: '10条装', price: '8.80' },
        ],
      },
    ],
    state: {
      saleOptions: {},
      featureItems: [
        {
          featureName: '规格',
          dataList: [{ label: '5条装', imageUrl: offerPicture('sku', '5条装') }, { label: '10条装' }],
        },
      ],
      skuItems: [
        { specId: 'a1', specAttrs: '5条装', price: '' },
        { specId: 'a2', specAttrs: '10条装', price: 8.5 },
        // Its price is nowhere on the page.
        { specId: 'a3', specAttrs: '20条装', price: '' },
      ],
    },
    pictures: pictures('洗碗布'),
    description: 'data',
    card: { kind: 'offer-wrapper', price: '¥4.90', facts: ['包邮', '销量 3.1万+件'] },
  },
  {
    id: HEADLAMP,
    title: '头灯强光充电超亮头戴式夜钓露营照明灯',
    supplier: '宁波市海曙光逸照明电器厂',
    category: '户外用品 > 照明 > 头灯',
    attributes: { 电源: '锂电池' },
    prices: [{ label: '≥2只', price: '18.50' }],
    dropship: '21.00',
    shipping: ['浙江宁波 送至 北京', '运费 ¥5'],
    dimensions: [
      {
        name: '型号',
        rows: [
          { value: '单锂电', price: '18.50' },
          { value: '双锂电', price: '26.00' },
          { value: '礼盒装', price: '1,180.00' },
        ],
      },
    ],
    pictures: pictures('头灯'),
    description: 'shown',
    card: { kind: '', price: '¥18.50', facts: ['200+人加购', '一件代发'] },
  },
  {
    id: KEYRING,
    title: '手工牛皮钥匙扣汽车挂件',
    supplier: '广州市花都匠心皮具厂',
    category: '箱包皮具 > 配件 > 钥匙扣',
    attributes: { 材质: '头层牛皮' },
    prices: [{ label: '≥5个', price: '6.80' }],
    shipping: ['广东广州 送至 北京', '包邮'],
    dimensions: [{ name: '颜色', rows: [{ value: '棕色', price: '6.80' }] }],
    pictures: pictures('钥匙扣'),
    description: 'shown',
    isGuarded: true,
    card: { kind: 'offer-card', price: '¥6.80', facts: ['包邮', '发货地 广东广州'] },
  },
];
