import type { TemplateIssue } from '../../contract/product-template.ts';
import type { Sheet, SheetRow } from '../../platform/workbook/read.ts';
import { refuse } from '../refusal.ts';
import { EXAMPLE_MARK, type TemplateColumn } from './columns.ts';

export interface TemplateRow<Column extends string> {
  /** As the sheet shows it. */
  number: number;
  /** What the cells say; empty without a cell. */
  texts: Record<Column, string>;
}

/** The template has fewer. Columns far to the right would only take time. */
const MOST_COLUMNS = 50;

/** The rows below a sheet's headers that have any content. Reports content that stands where nothing is read. */
export function filledRows<Column extends string>(
  sheets: Sheet[],
  name: string,
  columns: Record<Column, TemplateColumn>,
  issues: TemplateIssue[],
): TemplateRow<Column>[] {
  const rows = sheets.find(sheet => sheet.name.trim() === name)?.rows.map(textsOf) ?? [];
  const keys = Object.keys(columns) as Column[];
  const headers = keys.map(key => columns[key].header);
  // The seller may have moved or removed columns, and removed the explanations.
  const head = rows.findIndex(({ texts }) => headers.filter(header => texts.includes(header)).length > 1);
  const found = rows[head]?.texts;
  if (!found)
    throw refuse(`没有找到工作表“${name}”或它的表头，请重新下载商品资料模板，填写后上传`, 'not_a_template');

  // The first row explains the columns. Its words are different in templates of other versions.
  for (const { number, texts } of rows.slice(1, head)) {
    if (texts.every(text => !text || text.startsWith(EXAMPLE_MARK))) continue;
    const message = '表头上方的内容不会读取，请移到表头下面，或删除这一行';
    issues.push({ field: `${name} 第${number}行`, level: 'error', message });
  }
  const filled = rows.slice(head + 1).filter(({ texts }) => texts.some(Boolean));
  const places = headers.map(header => found.indexOf(header));
  for (let place = 0; place < MOST_COLUMNS; place += 1) {
    if (places.includes(place) || !filled.some(({ texts }) => texts[place])) continue;
    const column = found[place] ? `“${found[place]}”列` : `第${place + 1}列`;
    issues.push({ field: name, level: 'warning', message: `${column}不是模板的列，没有读取` });
  }
  return filled.map(({ number, texts }) => ({
    number,
    texts: Object.fromEntries(keys.map((key, index) => [key, texts[places[index] ?? -1] ?? ''])),
  })) as TemplateRow<Column>[];
}

function textsOf({ number, cells }: SheetRow): { number: number; texts: string[] } {
  const texts = Array.from({ length: MOST_COLUMNS }, (_, column) => String(cells.get(column) ?? '').trim());
  return { number, texts };
}
