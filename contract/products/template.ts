import { withoutPictureEnding } from '../images/formats.ts';
import type { StyleDomain } from '../images/source-images.ts';
import type { PhotoRole } from './attachments.ts';
import type { ProductFact } from './preparation.ts';

/** What the seller has filled into 商品资料模板.xlsx. */
export interface ProductTemplate {
  /** There is no error among the issues. */
  valid: boolean;
  name: string;
  brand: string;
  description: string;
  skus: TemplateSku[];
  materials: TemplateMaterial[];
  facts: Omit<ProductFact, 'id'>[];
  issues: TemplateIssue[];
  warnings: string[];
  reference: unknown;
  source: { name: string; sha256: string; format: 'xlsx' };
}

export interface TemplateSku {
  /** The number of its row in the sheet. */
  row: number;
  image_name: string;
  code: string;
  specification: string;
  unit: string;
  quantity: number | null;
  /** What the seller has written after the quantity, such as "双". */
  quantity_unit?: string;
  lid: string;
  /** In yuan. */
  price: number | null;
  stock: number;
  stock_source: string;
  cost: number | null;
  shipping_fee: number | null;
  pricing_factor: string;
  note: string;
}

/** What a SKU keeps of its row in the template. */
export interface FromTemplate {
  /** The number of the row. A SKU that was only recognised may have none. */
  source_template_row: string | number | null;
  shipping_fee: number | null;
  pricing_factor: string | null;
  source_lid: string;
  reference_image_name: string;
  source_note: string;
}

/** Words in which goods are counted. Sellers also write them where the unit of a size belongs, such as “米白 / 条”. */
const COUNTED_IN = /^[个只件条台支把根套块包口双瓶盒袋片张对副顶本卷桶罐箱枚朵束颗粒组床盏株]$/;

type Sized = Pick<TemplateSku, 'specification' | 'unit'>;

/** The size with its unit, such as "640 ML". Sellers often write the unit in both columns. */
export function sizeText(sku: Sized): string {
  const { specification, unit } = sku;
  const hasUnit = specification.toLowerCase().endsWith(unit.toLowerCase());
  return [specification, hasUnit || countsGoods(sku) ? '' : unit].filter(Boolean).join(' ');
}

function countsGoods({ specification, unit }: Sized): boolean {
  return COUNTED_IN.test(unit) && (!/\d$/.test(specification) || isSize(specification, unit));
}

/**
 * Nobody sells 1.8 pieces, and the numbers of clothes and shoes are sizes: "165-170 / 件", "藏青 39 / 双". A number can also
 * belong to a name: "苹果15" and "iPhone 15".
 */
function isSize(specification: string, unit: string): boolean {
  const isName = /(?:\p{L}|[a-z]{2} )\d+$/iu.test(specification);
  const isRange = /\d\s*[-~—～至]\s*\d+$/.test(specification);
  const isShoe = /(?<![\d.])(?:3[3-9]|4[0-8])$/.test(specification);
  return (
    isName ||
    /\d\.\d+$/.test(specification) ||
    (isRange && /[件条套双]/.test(unit)) ||
    (isShoe && unit === '双')
  );
}

/** In what the goods of a pack are counted, such as 双; empty when nobody has said it. */
export function countedIn(sku: Sized & Pick<TemplateSku, 'quantity_unit'>): string {
  return sku.quantity_unit || (countsGoods(sku) ? sku.unit : '');
}

type Packed = Sized & Pick<TemplateSku, 'quantity' | 'quantity_unit' | 'lid'>;

/** How many pieces are sold together, such as "3双装 带盖". */
export function packText(sku: Packed): string {
  const { quantity, lid } = sku;
  return [quantity === null ? '' : `${quantity}${countedIn(sku)}装`, lid].filter(Boolean).join(' ');
}

/** A photo that the template names. The file itself comes separately. */
export interface TemplateMaterial {
  /** The number of the SKU's row; null for a photo of the product in general. */
  sku_row: number | null;
  类型: string;
  file_name: string;
  说明: string;
}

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

/**
 * The photos that a name in the template can mean. Windows hides how file names end, so sellers write "红" for 红.jpg. And
 * the photo of a phone gets another ending when it is saved as a JPEG. Of several photos, only the seller knows the right
 * one.
 */
export function photosNamed<Photo>(
  name: string,
  photos: readonly Photo[],
  namesOf: (photo: Photo) => readonly string[],
): Photo[] {
  const find = (readable: (name: string) => string) =>
    photos.filter(photo => namesOf(photo).some(own => readable(own) === readable(name)));
  const exact = find(name => name.toLowerCase());
  return exact.length > 0 ? exact : find(spokenName);
}

/** What of a file's name sellers write down without a mistake. Input methods for Chinese type other brackets and digits. */
function spokenName(name: string): string {
  return withoutPictureEnding(name.normalize('NFKC').toLowerCase().replace(/\s/g, ''));
}

export interface TemplateIssue {
  field: string;
  level: 'error' | 'pending' | 'warning';
  message: string;
}

/** A file that a page sends, with its bytes in Base64. */
export interface UploadedFile {
  name: string;
  data: string;
}
