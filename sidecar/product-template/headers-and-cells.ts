import { MOST_SKUS } from '../../contract/limits.ts';
import type { TemplateIssue } from '../../contract/products/template.ts';
import {
  type CellContent,
  DATE,
  type Merge,
  PICTURE,
  type Sheet,
  type SheetRow,
} from '../../platform/workbook/read.ts';
import { refuse } from '../refusal.ts';
import { EXAMPLE_MARK, SHEETS, type TemplateColumn } from './known-columns.ts';

type SheetName = keyof typeof SHEETS;

export interface TemplateRow<Name extends SheetName> {
  /** As the sheet shows it. */
  number: number;
  /** What the cells say; empty when there is nothing that can be used. */
  texts: Record<keyof (typeof SHEETS)[Name], string>;
  /** The columns whose content can't be used. Each of them was reported. */
  unusable: string[];
}

interface Column {
  key: string;
  header: string;
  isNumber?: boolean;
  /** The seller may have moved it. -1 when it was removed. */
  place: number;
}

/** No product has more SKUs, facts or photos. */
const MOST_ROWS = MOST_SKUS;

/** From this number on, Excel has replaced the last digits with zeros. */
const TOO_LONG = 1e15;

const PICTURE_LEFT_OUT = '表格上的图片没有读取，请点“添加照片”添加原图';

/** Texts that no seller means, with what to do about them. */
const UNUSABLE_TEXTS: [RegExp, string][] = [
  [new RegExp(`^${EXAMPLE_MARK}`), '还是示例，请改成自己的内容，或清空'],
  [/^=|^#(?:N\/A|DIV\/0!|[A-Z]+[!?])$/, '里的公式没有结果，请直接填写内容'],
];

/** The rows below a sheet's headers that have any content. Reports what isn't read or can't be used. */
export function filledRows<Name extends SheetName>(
  sheets: Sheet[],
  name: Name,
  issues: TemplateIssue[],
): TemplateRow<Name>[] {
  const sheet = sheets.find(sheet => plainName(sheet) === name);
  if (!sheet && name === '图片') return [];
  if (!sheet)
    throw refuse(
      sheets.some(isKnown)
        ? `没有找到工作表“${name}”。请把它改回这个名称，或重新下载模板`
        : '这不是商品资料模板。请下载模板，把内容填进去，再上传',
      'not_a_template',
    );
  const head = sheet.rows.findIndex(row => columnsIn(name, row).filter(({ place }) => place >= 0).length > 1);
  const headRow = sheet.rows[head];
  if (!headRow)
    throw refuse(`工作表“${name}”没有表头，请从新下载的模板复制表头那一行，再上传`, 'not_a_template');
  const report = (level: TemplateIssue['level'], message: string, row?: Pick<SheetRow, 'number'>) =>
    issues.push({ field: row ? `${name} 第${row.number}行` : name, level, message });

  for (const row of sheet.rows.slice(0, head)) {
    // The first row explains the columns. Its words are different in templates of other versions.
    if (row.number > 1 && ![...row.cells.values()].every(isExample))
      report('error', '表头上方的内容不会读取，请移到表头下面，或删除这一行', row);
  }
  const filled = sheet.rows.slice(head + 1);
  if (filled.length > MOST_ROWS)
    report('error', `最多填写${MOST_ROWS}行，现在有${filled.length}行，请删除多余的，或分成几个商品`);
  const rows = filled.slice(0, MOST_ROWS);
  // Sellers merge cells here to have room for a long text. It says nothing about the rows that are covered.
  if (name !== '商品') fillMerges(rows, sheet.merges);

  const columns = columnsIn(name, headRow);
  for (const place of new Set(rows.flatMap(({ cells }) => [...cells.keys()]))) {
    if (columns.some(column => column.place === place)) continue;
    const header = headRow.cells.get(place);
    const column = typeof header === 'string' ? `“${header}”列` : `第${place + 1}列`;
    report('warning', `${column}不是模板的列，没有读取。需要时请改成模板里的表头`);
  }
  for (const row of rows.filter(({ isHidden }) => isHidden))
    report('warning', '这一行被隐藏或筛掉了，但也已读取，不需要请删除', row);
  for (const number of new Set(sheet.pictureRows)) report('warning', PICTURE_LEFT_OUT, { number });
  for (const number of new Set(sheet.noteRows))
    report('warning', '批注和文本框没有读取，需要的内容请写到单元格里', { number });
  return rows.map(row => {
    for (const fault of faultsOf(row, columns)) report('error', fault, row);
    const texts = columns.map(column => [column.key, usable(row.cells.get(column.place), column)]);
    const unusable = columns.filter(column => faultOf(row.cells.get(column.place), column));
    return {
      number: row.number,
      texts: Object.fromEntries(texts),
      unusable: unusable.map(({ key }) => key),
    };
  });
}

/** Warns of sheets with content that aren't the template's, such as a copy for another colour. */
export function reportOtherSheets(sheets: Sheet[], issues: TemplateIssue[]): void {
  for (const sheet of sheets) {
    if (isKnown(sheet)) continue;
    const report = (message: string) => issues.push({ field: sheet.name, level: 'warning', message });
    if (sheet.rows.length > 0) report(`这张工作表没有读取，只读取${Object.keys(SHEETS).join('、')}`);
    if (sheet.pictureRows.length > 0) report(PICTURE_LEFT_OUT);
  }
}

function columnsIn(name: SheetName, { cells }: SheetRow): Column[] {
  return Object.entries<TemplateColumn>(SHEETS[name]).map(([key, { header, isNumber }]) => {
    const find = (readable: (text: string) => string) =>
      [...cells.keys()].filter(place => readable(String(cells.get(place))) === header);
    const [place = -1] = find(text => text);
    // Of several prices, such as “售价（日常）” and “售价（活动）”, only the seller knows the right one.
    const [similar = -1, another] = place < 0 ? find(plainHeader) : [place];
    return { key, header, isNumber, place: another === undefined ? similar : -1 };
  });
}

/** Sellers mark a header, or add a unit: “*售价 (元)”. */
function plainHeader(text: string): string {
  return text.replace(/[(（[【].*$|[\s*＊:：]/gs, '');
}

function isKnown(sheet: Sheet): boolean {
  return Object.hasOwn(SHEETS, plainName(sheet));
}

function plainName({ name }: Sheet): string {
  return name.trim().toUpperCase();
}

function isExample(content: CellContent): boolean {
  return String(content).startsWith(EXAMPLE_MARK);
}

/** Gives each row the content of the cells that are merged over it. */
function fillMerges(rows: SheetRow[], merges: Merge[]): void {
  for (const { column, firstRow, lastRow } of merges) {
    const content = rows.find(({ number }) => number === firstRow)?.cells.get(column);
    if (content === undefined) continue;
    for (const { number, cells } of rows)
      if (firstRow < number && number <= lastRow) cells.set(column, content);
  }
}

/** One message for each kind of fault, with the names of its columns. */
function faultsOf({ cells }: SheetRow, columns: Column[]): string[] {
  const faults = Map.groupBy(columns, column => faultOf(cells.get(column.place), column));
  faults.delete(undefined);
  return [...faults].map(([fault, columns]) => columns.map(({ header }) => header).join('、') + fault);
}

/** A text is what the seller sees. For a number, it doesn't matter how the sheet shows it. */
function usable(content: CellContent = '', column: Column): string {
  if (faultOf(content, column)) return '';
  if (typeof content !== 'object') return String(content);
  return String(column.isNumber ? content.value : content.shown);
}

/** Why a cell's content can't be used. */
function faultOf(content: CellContent = '', { isNumber }: Column): string | undefined {
  if (content === DATE) return '被当成了日期，请把单元格格式改为“文本”，再重新填写';
  if (content === PICTURE) return '里是嵌入的图片，请改写照片的文件名，创建商品时一起上传照片';
  if (typeof content === 'string') return UNUSABLE_TEXTS.find(([pattern]) => pattern.test(content))?.[1];
  const { value, shown } = typeof content === 'number' ? { value: content, shown: String(content) } : content;
  if (value >= TOO_LONG) return '的数字太长，末尾几位已丢失，请把单元格格式改为“文本”，再重新填写';
  return isNumber || shown !== undefined
    ? undefined
    : '的显示格式无法读取，请把单元格格式改为“文本”，再重新填写';
}
