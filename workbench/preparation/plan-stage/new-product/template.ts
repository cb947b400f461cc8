/*
 * Turns an uploaded .xlsx template into product data, stores its bytes, makes draft SKUs of its
 * rows and links the photos it names to attachments. What readTemplate returns goes to
 * keepTemplate unchanged, so the stored file and its digest belong together. bindPhotos finds SKUs
 * by the row number that skuOfRow writes, so the SKUs and the attachments must exist before it
 * runs. A bad file is refused, while a photo that can't be found only causes a warning.
 */
import { extname } from 'node:path';
import type { DraftSku } from '../../../../contract/listings/drafts.ts';
import { isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ReferenceBinding } from '../../../../contract/products/attachments.ts';
import {
  type FromTemplate,
  type ProductTemplate,
  photosNamed,
  type TemplateSku,
} from '../../../../contract/products/template.ts';
import { countedIn, packText, sizeText } from '../../../../contract/skus/size-and-pack.ts';
import type { WithFields } from '../../../../contract/with-fields.ts';
import { bytesDigest, writtenDigest } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { keepFile } from '../../files/add-file.ts';
import { uploadedBytes } from '../../files/photo-formats.ts';
import type { Services, Work } from '../../work.ts';

/** A photo as it was uploaded. */
interface UploadedName {
  name: string;
  /**
   * Leads from the uploaded name to the attachment, which is looked up by digest and not by name.
   */
  sha256: string;
}

/** A photo as a row of the template names it. */
type NamedPhoto = Required<Pick<ReferenceBinding, 'sku_row' | 'file_name'>> &
  Pick<ReferenceBinding, 'kind' | 'note'>;

type SkuOfTemplate = FromTemplate &
  WithFields<DraftSku, 'source_specification' | 'source_quantity' | 'source_unit'>;

export interface UploadedTemplate {
  template: ProductTemplate;
  bytes: Buffer;
}

const LARGEST_TEMPLATE = 20 * 1024 * 1024;

/** The seller's template. Its digest is that of the bytes, whatever was said about them. */
export async function readTemplate({ invoke }: Services, file: unknown): Promise<UploadedTemplate> {
  const { name, data } = isRecord(file) ? file : {};
  const bytes = uploadedBytes(data);
  // The ending is compared in lower case, so "A.XLSX" passes. A file with no bytes is refused
  // here, before anything is parsed.
  if (!isFilled(name) || extname(name).toLowerCase() !== '.xlsx' || !bytes?.length)
    throw refuse('商品资料模板只能是 .xlsx 文件，请另存为 .xlsx，再上传', 400);
  if (bytes.length > LARGEST_TEMPLATE)
    throw refuse('商品资料模板不能超过 10 MB，请删除表里的图片，再上传', 400);
  // The parser gets the data as it was sent, not the decoded bytes.
  const read = await invoke('builder.product_template', { name, data: String(data) });
  if (!read.valid) throw refuse('商品资料模板里有要改的地方，请改好再上传', 400);
  const source = { name, sha256: bytesDigest(bytes), format: 'xlsx' as const };
  return { template: { ...read, source }, bytes };
}

/** The product keeps the file, although everything in it was read already. */
export async function keepTemplate(
  work: Work,
  services: Services,
  { template, bytes }: UploadedTemplate,
): Promise<void> {
  const { name, sha256, format } = template.source;
  const content = { extension: format, status: '已按商品模板解析' };
  // The body is emptied so that keepFile sees none of the fields of the current request.
  await keepFile({ ...work, body: {} }, services, { name, sha256, bytes, content });
}

/** The SKU of a row has the same id however often the product is started. */
export function skuOfRow(jobId: string, sku: TemplateSku): SkuOfTemplate {
  const { row, code, quantity, lid, price, stock, stock_source, cost } = sku;
  const value1 = sizeText(sku);
  // The id depends on the job and the row number alone. A new price in row 5 keeps the id, but
  // moving that SKU to row 6 gives it another. A missing fee or factor becomes null, while 0 stays
  // 0.
  return {
    id: writtenDigest([jobId, 'template', row]).slice(0, 32),
    code,
    value1,
    value2: packText(sku),
    price,
    stock,
    stock_source,
    cost,
    shipping_fee: sku.shipping_fee ?? null,
    pricing_factor: sku.pricing_factor ?? null,
    image: '',
    source_template_row: row,
    // The template's own unit belongs to the specification.
    source_specification: value1,
    source_unit: countedIn(sku),
    source_quantity: quantity,
    source_lid: lid,
    reference_image_name: sku.image_name,
    source_note: sku.note,
  };
}

/** Finds the photos that the template names. The warnings say which ones the seller still has to add. */
export function bindPhotos(
  { skus, materials }: Pick<ProductTemplate, 'skus' | 'materials'>,
  uploads: UploadedName[],
  { attachments, rows }: { attachments: { id: string; sha256: string }[]; rows: DraftSku[] },
): { bindings: ReferenceBinding[]; warnings: string[] } {
  // A set, because several rows may name the same photo and the seller should read each warning
  // once.
  const warnings = new Set<string>();
  const find = (name: string): string => {
    const same = photosNamed(name, uploads, upload => [upload.name]);
    // Digests are compared, not uploads: two files of the same name and content count as one
    // photo. Only a second, different digest makes the name ambiguous, and then neither file is
    // picked.
    const [sha256, another] = new Set(same.map(upload => upload.sha256));
    if (!name) return '';
    if (another) warnings.add(`图片 ${name} 同名文件不唯一，请核对对应素材`);
    else if (!sha256) warnings.add(`图片 ${name} 尚未上传，可先生成方案，制作该SKU图片前补充`);
    else return attachments.find(attachment => attachment.sha256 === sha256)?.id ?? '';
    return '';
  };
  const skuOf = (row: number | null) => rows.find(sku => sku.source_template_row === row)?.id ?? '';
  // The pictures of SKU rows come first and carry no kind. SKU rows without a picture name are
  // left out, but materials are all kept.
  const named = [
    ...skus
      .filter(({ image_name }) => image_name)
      .map(({ row, image_name }): NamedPhoto => ({ sku_row: row, file_name: image_name })),
    ...materials.map(
      ({ sku_row, 类型: kind, file_name, 说明: note }): NamedPhoto => ({ sku_row, kind, file_name, note }),
    ),
  ];
  // A photo that wasn't found keeps its binding, with an empty attachment id. This step also fills
  // the warnings, so they are complete only after it.
  const bindings = named.map(
    (photo): ReferenceBinding => ({
      ...photo,
      attachment_id: find(photo.file_name),
      sku_id: skuOf(photo.sku_row),
    }),
  );
  return { bindings, warnings: [...warnings] };
}
