import { parseXml, XmlElement } from '@rgrove/parse-xml';
import { fromBufferPromise } from 'yauzl';
import { Refusal, refuse } from '../refusal.ts';

export interface Sheet {
  name: string;
  /** Without the rows that have no content. */
  rows: SheetRow[];
  merges: Merge[];
}

export interface SheetRow {
  /** As the program shows it, from 1. */
  number: number;
  /** By the position of the column, from 0. */
  cells: Map<number, CellContent>;
}

/** Texts come without the spaces around them, and formulas as their last result. */
export type CellContent = string | number | typeof DATE;

/** Stands for every date. Excel also makes one of "10/12", and keeps nothing of what was typed. */
export const DATE = Symbol('date');

/** A cell over several rows. Only the first row has its content. */
export interface Merge {
  column: number;
  firstRow: number;
  lastRow: number;
}

const NEEDED_PARTS =
  /^xl\/(?:workbook|styles|sharedstrings|worksheets\/[^/]+)\.xml$|^xl\/_rels\/workbook\.xml\.rels$/;
const WORKBOOK = 'xl/workbook.xml';

/** Of all needed parts together, when they are unpacked. These are some 10,000 rows; to read them takes a second. */
const MOST_BYTES = 4 * 1024 * 1024;

/** Excel writes control characters as their codes, such as "_x000D_". */
const CONTROL_CHARACTER = /_x([\dA-F]{4})_/g;

/** Excel calculates with more digits than it shows. */
const SHOWN_DIGITS = 15;

/** The numbers of the date and time formats that every program knows. */
const DATE_FORMATS = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[5-7]|5[0-8])$/;

/** Parts of a number format that are shown as they are, or choose a colour or a language. */
const FIXED_PARTS = /"[^"]*"|\\.|\[[^\]]*\]/g;

/** Reads an .xlsx file. */
export async function readWorkbook(file: Buffer): Promise<Sheet[]> {
  try {
    return sheetsOf(await unpack(file));
  } catch (error) {
    if (error instanceof Refusal) throw error;
    throw refuse('文件不是 Excel 工作簿，或者已损坏、加了密码。请另存为不加密的 .xlsx 文件，再试一次', 400);
  }
}

async function unpack(file: Buffer): Promise<Map<string, XmlElement>> {
  const zip = await fromBufferPromise(file, { lazyEntries: true });
  const parts = new Map<string, XmlElement>();
  let size = 0;
  for await (const entry of zip.eachEntry()) {
    const name = entry.fileName.toLowerCase();
    if (!NEEDED_PARTS.test(name)) continue;
    // When a part is larger than it says, reading it fails.
    size += entry.uncompressedSize;
    if (size > MOST_BYTES) throw refuse('表格内容过多，请删除不用的行和工作表，再试一次', 400);
    const pieces = await (await zip.openReadStreamPromise(entry)).toArray();
    const { root } = parseXml(new TextDecoder().decode(Buffer.concat(pieces)));
    if (root) parts.set(name, root);
  }
  return parts;
}

function sheetsOf(parts: Map<string, XmlElement>): Sheet[] {
  const workbook = parts.get(WORKBOOK);
  if (!workbook) throw new Error('There is no workbook');
  const sharedTexts = all(parts.get('xl/sharedstrings.xml'), 'si').map(textOf);
  const dateStyles = dateStylesOf(parts.get('xl/styles.xml'));
  const targets = new Map(
    all(parts.get('xl/_rels/workbook.xml.rels'), 'Relationship').map(({ attributes }) => {
      const { pathname } = new URL(attributes.Target ?? '', `file:///${WORKBOOK}`);
      return [attributes.Id, pathname.slice(1).toLowerCase()];
    }),
  );
  return all(workbook, 'sheets', 'sheet').map(({ attributes }) => {
    const relation = Object.keys(attributes).find(name => name.endsWith(':id')) ?? '';
    const sheet = parts.get(targets.get(attributes[relation]) ?? '');
    const rows = rowsOf(sheet, cell => contentOf(cell, sharedTexts, dateStyles));
    return { name: attributes.name ?? '', rows, merges: all(sheet, 'mergeCells', 'mergeCell').map(mergeOf) };
  });
}

/** The styles of cells that show their number as a date. */
function dateStylesOf(styles: XmlElement | undefined): Set<string> {
  const ownFormats = new Map(
    all(styles, 'numFmts', 'numFmt').map(({ attributes }) => [attributes.numFmtId, attributes.formatCode]),
  );
  const isDate = ({ attributes: { numFmtId = '' } }: XmlElement) => {
    const format = ownFormats.get(numFmtId);
    return format ? /[ymdhs]/i.test(format.replace(FIXED_PARTS, '')) : DATE_FORMATS.test(numFmtId);
  };
  return new Set(
    all(styles, 'cellXfs', 'xf').flatMap((style, index) => (isDate(style) ? String(index) : [])),
  );
}

/** Rows and cells may leave out their position. Then they follow the one before. */
function rowsOf(sheet: XmlElement | undefined, contentOf: (cell: XmlElement) => CellContent): SheetRow[] {
  let number = 0;
  return all(sheet, 'sheetData', 'row').flatMap(row => {
    number = Number(row.attributes.r ?? number + 1);
    let column = -1;
    const cells = new Map<number, CellContent>();
    for (const cell of all(row, 'c')) {
      column = cell.attributes.r ? columnOf(cell.attributes.r) : column + 1;
      const content = contentOf(cell);
      if (content !== '') cells.set(column, content);
    }
    return cells.size > 0 ? { number, cells } : [];
  });
}

function mergeOf({ attributes: { ref = '' } }: XmlElement): Merge {
  const [firstRow = 0, lastRow = firstRow] = (ref.match(/\d+/g) ?? []).map(Number);
  return { column: columnOf(ref), firstRow, lastRow };
}

/** The position of the column of a cell such as "AB12". */
function columnOf(reference: string): number {
  const letters = /^[A-Z]+/.exec(reference)?.[0] ?? '';
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

function contentOf(cell: XmlElement, sharedTexts: string[], dateStyles: Set<string>): CellContent {
  const { t: type = 'n', s: style = '0' } = cell.attributes;
  if (type === 'inlineStr') return all(cell, 'is').map(textOf).join('');
  const value = all(cell, 'v')[0]?.text ?? '';
  if (type === 's') return sharedTexts[Number(value)] ?? '';
  if (type !== 'n' || value === '') return plain(value);
  return dateStyles.has(style) ? DATE : Number(Number(value).toPrecision(SHOWN_DIGITS));
}

/** A text may consist of pieces with different fonts. Reading aids, as Japanese has them, don't belong to it. */
function textOf(text: XmlElement): string {
  return plain([...all(text, 't'), ...all(text, 'r', 't')].map(piece => piece.text).join(''));
}

function plain(text: string): string {
  return text.replace(CONTROL_CHARACTER, (_, code) => String.fromCharCode(Number.parseInt(code, 16))).trim();
}

/** The elements on a path below an element. Some programs put a prefix before all names. */
function all(parent: XmlElement | undefined, ...path: string[]): XmlElement[] {
  return path.reduce<XmlElement[]>(
    (parents, name) =>
      parents.flatMap(({ children }) =>
        children.filter(child => child instanceof XmlElement && child.name.replace(/^.*:/, '') === name),
      ) as XmlElement[],
    parent ? [parent] : [],
  );
}
