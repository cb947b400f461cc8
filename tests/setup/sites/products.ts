/*
 * Builds the full data of a few shop products from short descriptions. Each entry of the table
 * gives texts, categories and specs; sampleProducts combines the spec values into SKUs, then asks
 * the entry for price, sale state and picture addresses by position. The order in which
 * combinations lists the SKUs is therefore what gives an index in the table its meaning. Nothing
 * is cached: each call builds new products.
 */
import { pictureAddress } from './pictures.ts';

/** A product as its page embeds it. */
export interface SampleProduct {
  goodsID: string;
  goodsName: string;
  shareDesc: string;
  catID1: number;
  catID2: number;
  catID3: number;
  catID4?: number;
  topGallery: { url: string }[];
  detailGallery: { url: string }[];
  skus: SampleSku[];
  goodsProperty: { key: string; values: string[] }[];
}

interface SampleSku {
  skuId: number;
  thumbUrl: string;
  /**
   * Missing where priceOf has no price for the position; the page then shows a text instead.
   */
  groupPrice?: string;
  isOnsale: number;
  specs: { spec_key: string; spec_value: string }[];
}

/** What differs from one product to the next. The other fields follow from it. */
interface Described {
  id: string;
  title: string;
  description: string;
  /** In its pictures. */
  name: string;
  categories: [number, number, number, number?];
  /** The values of each spec. */
  specs: Record<string, string[]>;
  /** In yuan, by the position of the SKU. The first spec changes last. */
  priceOf(index: number): string | undefined;
  attributes: Record<string, string[]>;
  /** The positions of the SKUs that buyers can't get any more. */
  offSale?: number[];
  /** Changes the address of a picture. */
  address?(usual: string, index: number): string;
}

const PHONES = ['14', '14 Pro', '15', '15 Pro', '15 Max', '16', '16 Pro', '16 Max', '17', '17 Pro'];
const COLORS = ['透明', '磨砂黑', '奶白', '雾蓝', '薄荷绿', '樱花粉', '香芋紫', '柠檬黄', '珊瑚橙', '石墨灰'];

const PRODUCTS: Described[] = [
  {
    id: '582914407315',
    title: '加厚折叠收纳箱大号家用带盖衣服玩具整理箱',
    description: '加厚带盖，折叠后只有5厘米高',
    name: '收纳箱',
    categories: [15543, 16548, 16574],
    specs: { 颜色: ['奶油白', '雾霾蓝'], 尺寸: ['小号 28L', '中号 45L', '大号 60L'] },
    // Six SKUs with the sizes changing fastest, so the remainder picks the size: index 4 is 雾霾蓝 in
    // 中号 45L, 4 % 3 = 1, which gives 25.90.
    priceOf: index => ['19.90', '25.90', '29.90'][index % 3],
    attributes: { 材质: ['PP'], 是否带盖: ['是'] },
  },
  {
    id: '611200830047',
    title: '磨砂防摔手机壳全包镜头软边不发黄',
    description: '十种机型，十种颜色',
    name: '手机壳',
    categories: [1543, 1547, 1561],
    specs: { 机型: PHONES.map(phone => `星河 ${phone}`), 颜色: COLORS },
    // Each phone has ten colors, so the tens of the index pick the phone: index 37 belongs to the
    // fourth one and costs 9.9 + 3, written as 12.90.
    priceOf: index => (9.9 + Math.floor(index / 10)).toFixed(2),
    attributes: { 材质: ['TPU', 'PC'], 款式: ['全包'], 功能: ['防摔', '防指纹'] },
  },
  {
    id: '598310226604',
    title: '手工黄油曲奇饼干500克铁盒装下午茶点心',
    description: '当天烤，当天发',
    name: '曲奇',
    categories: [6398, 6410, 6433],
    specs: {},
    priceOf: () => '36.80',
    attributes: { 净含量: ['500克'], 保质期: ['60天'], 口味: ['原味'] },
  },
  {
    id: '604477195120',
    title: '316不锈钢保温杯大容量男女学生便携水杯',
    description: '早上的热水，晚上还烫嘴',
    name: '保温杯',
    categories: [15543, 16602, 16611],
    specs: { 容量: ['350ml', '500ml', '750ml'] },
    // Two prices for three sizes: index 2, the 750ml one, gives undefined and so a SKU without a
    // price.
    priceOf: index => ['39.00', '45.00'][index],
    attributes: { 材质: ['316不锈钢'], 保温时长: ['12小时'] },
  },
  {
    id: '620058841936',
    title:
      '2027春季新款法式复古碎花连衣裙女收腰显瘦气质长裙小个子高级感泡泡袖雪纺裙子甜美温柔风度假沙滩裙大码宽松遮肚子',
    description: '按平时的尺码拍就好',
    name: '连衣裙',
    categories: [8439, 8508, 8512],
    specs: {
      颜色分类: [
        '杏色底紫藤小碎花（不透，有内衬，送同色系发带一条）',
        '雾蓝底白色雏菊（面料稍薄，建议搭配浅色内搭）',
      ],
      尺码: ['S（建议80到95斤）', 'M（建议95到110斤）', 'L（建议110到125斤）'],
    },
    priceOf: index => (index < 3 ? '89.00' : '92.00'),
    attributes: { 面料: ['雪纺'], 裙长: ['长裙'], 袖型: ['泡泡袖'], 适用季节: ['春季', '夏季'] },
  },
  {
    id: '587736014482',
    title: '儿童积木桌多功能大颗粒拼装玩具3到6岁',
    description: '桌子也是收纳箱',
    name: '积木桌',
    categories: [2974, 2981, 3010, 3012],
    specs: { 套餐: ['积木桌', '积木桌 + 1把椅子', '积木桌 + 2把椅子'] },
    priceOf: index => ['128.00', '158.00', '188.00'][index],
    attributes: { 适用年龄: ['3岁', '4岁', '5岁', '6岁'], 材质: ['ABS'] },
    // Drops the scheme, so an https address begins with two slashes and takes the scheme of the
    // page it stands in.
    address: usual => usual.replace('https:', ''),
  },
  {
    id: '593820471158',
    title: '瓦楞纸猫抓板窝耐磨不掉屑大号磨爪器',
    description: '猫抓坏了，再翻一面',
    name: '猫抓板',
    categories: [13176, 13190, 13204],
    specs: { 形状: ['圆形', '骨头形', '沙发形'] },
    priceOf: index => ['12.90', '9.90', '23.50'][index],
    attributes: { 适用对象: ['猫'] },
    // Index 1 is the second picture of each gallery. Thumbnails pass 0 and keep their usual
    // address.
    address: (usual, index) => (index === 1 ? 'https://127.0.0.1/router/logo.jpg' : usual),
  },
  {
    id: '615593308271',
    title: '四川丑橘当季新鲜水果整箱现摘现发',
    description: '坏果包赔',
    name: '丑橘',
    categories: [13, 8030, 8051],
    specs: { 重量: ['3斤', '5斤', '9斤'], 果径: ['中果', '大果'] },
    priceOf: index => ['15.80', '18.80', '22.80', '27.80', '36.80', '45.80'][index],
    attributes: { 产地: ['四川'], 包装方式: ['纸箱'] },
  },
  {
    id: '628417730956',
    title: '🔥【送隔热手套】手持挂烫机家用小型蒸汽熨斗 ⚡30秒出汽',
    description: '出差放行李箱也不占地方',
    name: '挂烫机',
    categories: [6128, 6150, 6177],
    specs: { 颜色分类: ['🤍奶油白', '💚墨绿色', '🌸樱花粉【停产】'] },
    priceOf: () => '69.00',
    offSale: [2],
    attributes: { 额定功率: ['1200W'], 水箱容量: ['150ml'] },
  },
];

export function sampleProducts(): SampleProduct[] {
  return PRODUCTS.map(({ id, title, description, name, categories, attributes, ...product }) => {
    const { address = usual => usual, offSale = [] } = product;
    const gallery = (kind: string, text: string, count: number) =>
      Array.from({ length: count }, (_, index) => ({
        url: address(pictureAddress(kind, `${name}${text}${index + 1}`), index),
      }));
    const [catID1, catID2, catID3, catID4] = categories;
    // SKU ids start again at the same number in each product, so they are unique only within one.
    // A thumbnail depends on the first spec alone, so the three sizes of a box color share a
    // picture; without specs, trim leaves just the name. The value lists in goodsProperty belong
    // to the table, so changing them would reach later calls.
    return {
      goodsID: id,
      goodsName: title,
      shareDesc: description,
      catID1,
      catID2,
      catID3,
      catID4,
      topGallery: gallery('main', '主图', 5),
      detailGallery: gallery('detail', '详情', 3),
      skus: combinations(product.specs).map((specs, index) => ({
        skuId: 1_540_000_001 + index,
        thumbUrl: address(pictureAddress('sku', `${name} ${specs[0]?.spec_value ?? ''}`.trim()), 0),
        groupPrice: product.priceOf(index),
        isOnsale: offSale.includes(index) ? 0 : 1,
        specs,
      })),
      goodsProperty: Object.entries(attributes).map(([key, values]) => ({ key, values })),
    };
  });
}

function combinations(specs: Described['specs']): SampleSku['specs'][] {
  // Extends each combination found so far by every value of the next spec: two colors and three
  // sizes grow from one empty list to 2, then 6 lists, the last spec changing fastest. Without
  // specs the start value remains, so the product still gets one SKU.
  return Object.entries(specs).reduce<SampleSku['specs'][]>(
    (found, [spec_key, values]) =>
      found.flatMap(before => values.map(spec_value => [...before, { spec_key, spec_value }])),
    [[]],
  );
}
