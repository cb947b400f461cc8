import { withoutPictureEnding } from '../images/formats.ts';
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

/** A photo that the template names. The file itself comes separately. */
export interface TemplateMaterial {
  /** The number of the SKU's row; null for a photo of the product in general. */
  sku_row: number | null;
  类型: string;
  file_name: string;
  说明: string;
}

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
