/*
 * Fills a workbook with an order's product, SKUs and images, and answers it as base64 text in a
 * file named after the offer. Cells have no names, so their order within a row decides which
 * column they land in. SKU rows refer to images by name, which is why the names that come along
 * are gathered first.
 */
import type { UploadedFile } from '../../contract/products/template.ts';
import type { TemplateRow } from '../../contract/sourcing/preview.ts';
import type { TemplateOrder } from '../../contract/sourcing/records.ts';
import type { SheetCells } from '../../platform/workbook/write.ts';
import { LISTING_FIELDS, type SKU_COLUMNS } from '../product-template/known-columns.ts';

/** Fills in the template that sellers fill in for their own products. */
export async function createTemplate(order: TemplateOrder): Promise<UploadedFile> {
  const { name, brand, brand_adopted, facts, skus, images } = order;
  const named = new Set(images.map(image => image.name));
  // Loaded only now, because it would make every start slower.
  const { writeTemplate } = await import('../product-template/write.ts');
  const bytes = await writeTemplate({
    商品: [
      [LISTING_FIELDS.name, name],
      [LISTING_FIELDS.brand, brand_adopted ? brand : ''],
      ...factRows(facts),
    ],
    SKU: skus.map(sku => skuCells(sku, named)),
    图片: images.map((image, index) => [image.name, typeOf(image, index, images), '', '']),
  });
  return { name: `${order.offer_id}.xlsx`, data: bytes.toString('base64') };
}

/** The template has one row for each name. */
function factRows(facts: TemplateOrder['facts']): SheetCells[] {
  // Fields of `LISTING_FIELDS`, such as name and brand, are left out here, because a fact with the
  // same field would make a second row.
  const others = facts.filter(
    ({ field, adopted }) => adopted && !Object.values(LISTING_FIELDS).includes(field),
  );
  const values = Map.groupBy(others, ({ field }) => field);
  // Fields keep the order in which they first appear. Two facts for “材质”, PP and ABS, give one
  // cell “PP、ABS”, and a value that is repeated appears once.
  return [...values].map(([field, same]) => [
    plain(field),
    plain([...new Set(same.map(({ value }) => value))].join('、')),
  ]);
}

function skuCells(sku: TemplateRow, named: Set<string>): SheetCells {
  const { specification, quantity, price, stock, cost, shipping_fee, multiplier, image_name, note } = sku;
  // The type asks for a cell for each known column, so a new column can't be forgotten here. A
  // quantity of 1 is left blank.
  const cells: Record<keyof typeof SKU_COLUMNS, string | number> = {
    specification: plain(specification),
    unit: '',
    quantity: quantity > 1 ? quantity : '',
    lid: '',
    price,
    stock,
    cost: Number(cost),
    shipping_fee: Number(shipping_fee),
    pricing_factor: Number(multiplier),
    code: '',
    image_name: named.has(image_name) ? image_name : '',
    note,
  };
  // Gives the cells in the order in which they are written above. Moving a line there would move
  // its value into another column.
  return Object.values(cells);
}

/** Suppliers set texts off with “===”. In a table, that would begin a formula. */
function plain(text: string): string {
  // Strips the beginning only: “===加厚===” becomes “加厚===”. Spaces go too, since a sign could
  // follow them.
  return text.replace(/^[=\s]+/, '');
}

/**
 * Needs the whole list to tell the first image of a kind from later ones. For two `primary` images
 * the search finds index 0 both times, which is the index of the first alone.
 */
function typeOf({ kind }: TemplateOrder['images'][number], index: number, images: TemplateOrder['images']) {
  if (kind === 'reference') return '风格参考';
  if (kind === 'sku') return 'SKU图';
  if (kind === 'detail') return '详情图';
  // A product has one main photo.
  return images.findIndex(image => image.kind === kind) === index ? '产品主图' : '产品正面';
}
