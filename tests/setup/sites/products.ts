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
  groupPrice: string;
  isOnsale: number;
  specs: { spec_key: string; spec_value: string }[];
}

const STORAGE_BOX = {
  colors: ['奶油白', '雾霾蓝'],
  sizes: { '小号 28L': '19.90', '中号 45L': '25.90', '大号 60L': '29.90' },
};

export function sampleProducts(): SampleProduct[] {
  return [storageBox()];
}

function storageBox(): SampleProduct {
  const skus = STORAGE_BOX.colors.flatMap(color =>
    Object.entries(STORAGE_BOX.sizes).map(([size, groupPrice]) => ({
      thumbUrl: pictureAddress('sku', color),
      groupPrice,
      isOnsale: 1,
      specs: [
        { spec_key: '颜色', spec_value: color },
        { spec_key: '尺寸', spec_value: size },
      ],
    })),
  );
  return {
    goodsID: '582914407315',
    goodsName: '加厚折叠收纳箱大号家用带盖衣服玩具整理箱',
    shareDesc: '加厚带盖，折叠后只有5厘米高',
    ...{ catID1: 15543, catID2: 16548, catID3: 16574 },
    topGallery: [1, 2, 3, 4, 5].map(number => ({ url: pictureAddress('main', `收纳箱主图${number}`) })),
    detailGallery: [1, 2, 3].map(number => ({ url: pictureAddress('detail', `收纳箱详情${number}`) })),
    skus: skus.map((sku, index) => ({ skuId: 1_540_000_001 + index, ...sku })),
    goodsProperty: [
      { key: '材质', values: ['PP'] },
      { key: '是否带盖', values: ['是'] },
    ],
  };
}
