/*
 * Builds the template workbook from the column definitions that the reader uses too. Three rows
 * stand above the content of each sheet: explanations, examples and headers. Content therefore
 * starts in row 4.
 */
import { type SheetCells, type SheetContent, writeWorkbook } from '../../platform/workbook/write.ts';
import { EXAMPLE_MARK, PRODUCT_FIELDS, SHEETS, type TemplateColumn } from './known-columns.ts';

/** The rows below the headers of each sheet, with one cell for each column. */
export type TemplateContent = Partial<Record<keyof typeof SHEETS, SheetCells[]>>;

/** The template as sellers get it. */
export function emptyTemplate(): Promise<Buffer> {
  // The cells follow the order of the product columns; the empty one in the middle is for the
  // seller.
  const fields = Object.entries(PRODUCT_FIELDS).map(([field, hint]) => [field, '', hint]);
  return writeTemplate({ 商品: fields });
}

export function writeTemplate(content: TemplateContent): Promise<Buffer> {
  const names = Object.keys(SHEETS) as (keyof typeof SHEETS)[];
  // A sheet without content still gets its three top rows. The order of SHEETS becomes the order
  // of the sheets.
  return writeWorkbook(names.map(name => sheetOf(name, Object.values(SHEETS[name]), content[name] ?? [])));
}

function sheetOf(name: string, columns: TemplateColumn[], content: SheetCells[]): SheetContent {
  return {
    name,
    columns,
    rows: [
      { style: 'explanation', height: 48, cells: columns.map(({ explanation }) => explanation) },
      {
        style: 'example',
        height: 20,
        cells: columns.map(({ example }) => example && EXAMPLE_MARK + example),
      },
      { style: 'head', height: 24, cells: columns.map(({ header }) => header) },
      ...content.map(cells => ({ cells })),
    ],
    frozenRows: 3,
  };
}
