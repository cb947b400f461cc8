import type { StyleDomain } from '../images/source-images.ts';

/** What a photo of the product is used for. */
export type PhotoRole =
  | 'product_primary'
  | 'product_front'
  | 'product_back'
  | 'product_side'
  | 'product_detail'
  | 'style_reference'
  | 'qualification'
  | 'unused';

/** The seller reads these. */
export const PHOTO_ROLE_NAMES: Readonly<Record<PhotoRole, string>> = {
  product_primary: '主照片',
  product_front: '正面照片',
  product_back: '背面照片',
  product_side: '侧面照片',
  product_detail: '细节照片',
  style_reference: '参考图',
  qualification: '资质图',
  unused: '不用',
};

/** What a photo is used for, by the words that the template offers. The first are the most important. */
export const PHOTO_TYPES: Record<string, { role: PhotoRole; style_domain?: StyleDomain }> = {
  产品主图: { role: 'product_primary' },
  产品正面: { role: 'product_front' },
  产品背面: { role: 'product_back' },
  产品侧面: { role: 'product_side' },
  产品细节: { role: 'product_detail' },
  SKU图: { role: 'product_front' },
  白底图: { role: 'product_front' },
  详情图: { role: 'product_detail' },
  主图参考: { role: 'style_reference', style_domain: 'hero' },
  详情参考: { role: 'style_reference', style_domain: 'detail' },
  SKU参考: { role: 'style_reference', style_domain: 'sku' },
  风格参考: { role: 'style_reference' },
  资质图: { role: 'qualification' },
  不使用: { role: 'unused' },
};
