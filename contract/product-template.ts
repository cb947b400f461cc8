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

/** The size with its unit, such as "640 ML". Sellers often write the unit in both columns. */
export function sizeText({ specification, unit }: Pick<TemplateSku, 'specification' | 'unit'>): string {
  const hasUnit = specification.toLowerCase().endsWith(unit.toLowerCase());
  return [specification, hasUnit ? '' : unit].filter(Boolean).join(' ');
}

/** A photo that the template names. The file itself comes separately. */
export interface TemplateMaterial {
  /** The number of the SKU's row; null for a photo of the product in general. */
  sku_row: number | null;
  类型: string;
  file_name: string;
  说明: string;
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
