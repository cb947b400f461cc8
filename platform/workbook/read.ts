import { parseXml, XmlElement } from '@rgrove/parse-xml';
import { fromBufferPromise } from 'yauzl';
import { Refusal, refuse } from '../refusal.ts';
import { type FormattedNumber, formatted, isDateFormat, knownFormat } from './number-format.ts';

export interface Sheet {
  name: string;
  /** Without the rows that have no content. */
  rows: SheetRow[];
  merges: Merge[];
  /** The numbers of the rows where a picture lies on the sheet. No cell has it. */
  pictureRows: number[];
  /** The numbers of the rows where a cell has a comment, or a text box lies on the sheet. */
  noteRows: number[];
}

export interface SheetRow {
  /** As the program shows it, from 1. */
  number: number;
  /** By the position of the column, from 0. */
  cells: Map<number, CellContent>;
  /** The seller has hidden it, or filters have. */
  isHidden?: true;
}

/**
 * Texts come without the spaces around them, and formulas as their last result. One that was never calculated is a text,
 * such as "=A1*2".
 */
export type CellContent = string | number | FormattedNumber | typeof DATE | typeof PICTURE;

/** Stands for every date. Excel also makes one of "10/12", and keeps nothing of what was typed. */
export const DATE = Symbol('date');

/** Stands for a picture inside a cell. */
export const PICTURE = Symbol('picture');

/** A cell over several rows. Only the first row has its content. */
export interface Merge {
  column: number;
  firstRow: number;
  lastRow: number;
}

/** What the cells of all sheets refer to. */
interface Book {
  sharedTexts: string[];
  /** How each style shows numbers. */
  formats: string[];
  /** Scripts that can't calculate write 0 as the result of each formula, and leave the rest to Excel. */
  isCalculated: boolean;
}

const NEEDED_PARTS =
  /^xl\/(?:(?:workbook|styles|sharedstrings|comments\d*|comments\/[^/]+|(?:worksheets|drawings)\/[^/]+)\.xml|(?:worksheets\/)?_rels\/[^/]+\.rels)$/;
const WORKBOOK = 'xl/workbook.xml';

/** Of all needed parts together, when they are unpacked. These are some 10,000 rows; to read them takes a second. */
const MOST_BYTES = 4 * 1024 * 1024;

/** Excel writes control characters as their codes, such as "_x000D_". */
const CONTROL_CHARACTER = /_x([\dA-F]{4})_/g;

/** Signs that nobody sees, but that come with what sellers copy. Emojis need the others of their kind. */
const INVISIBLE = /[\u200b\u200e\u200f\u202a-\u202e\u2060\ufeff]/g;

/** Excel calculates with more digits than it shows. */
const SHOWN_DIGITS = 15;

/** The formulas with which programs show a picture in its cell. */
const PICTURE_FORMULA = /^=?(?:_xlfn\.)*(?:DISPIMG|IMAGE)\(/i;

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
  const formats = formatsOf(parts.get('xl/styles.xml'));
  const isCalculated = !all(workbook, 'calcPr').some(({ attributes }) => isTrue(attributes.fullCalcOnLoad));
  const book = { sharedTexts, formats, isCalculated };
  const targets = targetsOf(parts, WORKBOOK);
  return all(workbook, 'sheets', 'sheet').map(sheet => {
    const part = targets.get(relationOf(sheet)) ?? '';
    const content = parts.get(part);
    const related = targetsOf(parts, part);
    const anchors = all(content, 'drawing').flatMap(drawing =>
      anchorsOf(parts.get(related.get(relationOf(drawing)) ?? '')),
    );
    return {
      name: sheet.attributes.name ?? '',
      rows: rowsOf(content, cell => contentOf(cell, book)),
      merges: all(content, 'mergeCells', 'mergeCell').map(mergeOf),
      pictureRows: anchors.filter(anchor => hasPart(anchor, 'pic')).map(rowOf),
      noteRows: [
        ...[...related.values()].flatMap(name => commentRowsOf(parts.get(name))),
        ...anchors.filter(anchor => hasPart(anchor, 'txBody')).map(rowOf),
      ],
    };
  });
}

/** The parts that another part refers to, by the names that it has for them. */
function targetsOf(parts: Map<string, XmlElement>, part: string): Map<string | undefined, string> {
  const relations = parts.get(part.replace(/[^/]+$/, '_rels/$&.rels'));
  return new Map(
    all(relations, 'Relationship').flatMap(({ attributes }) => {
      // Links that sellers have pasted can be anything.
      if (attributes.TargetMode === 'External') return [];
      const { pathname } = new URL(attributes.Target ?? '', `file:///${part}`);
      return [[attributes.Id, pathname.slice(1).toLowerCase()]];
    }),
  );
}

function relationOf({ attributes }: XmlElement): string | undefined {
  return attributes[Object.keys(attributes).find(name => name.endsWith(':id')) ?? ''];
}

/** What lies on a sheet, each with its place. */
function anchorsOf(drawing: XmlElement | undefined): XmlElement[] {
  return ['twoCellAnchor', 'oneCellAnchor', 'absoluteAnchor'].flatMap(name => all(drawing, name));
}

function rowOf(anchor: XmlElement): number {
  return Number(all(anchor, 'from', 'row')[0]?.text ?? 0) + 1;
}

function commentRowsOf(part: XmlElement | undefined): number[] {
  return all(part, 'commentList', 'comment').map(({ attributes: { ref = '' } }) => Number(/\d+/.exec(ref)));
}

/** Pictures and text boxes may be grouped. A shape without a text has an empty one. */
function hasPart({ children }: XmlElement, name: 'pic' | 'txBody'): boolean {
  return children.some(child => {
    if (!(child instanceof XmlElement)) return false;
    const isMeant = nameOf(child) === name && (name === 'pic' || child.text.trim() !== '');
    return isMeant || hasPart(child, name);
  });
}

/** How each style shows numbers. */
function formatsOf(styles: XmlElement | undefined): string[] {
  const ownFormats = new Map(
    all(styles, 'numFmts', 'numFmt').map(({ attributes }) => [attributes.numFmtId, attributes.formatCode]),
  );
  return all(styles, 'cellXfs', 'xf').map(({ attributes: { numFmtId = '' } }) => {
    return ownFormats.get(numFmtId) || knownFormat(numFmtId);
  });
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
    const isHidden = isTrue(row.attributes.hidden);
    return cells.size > 0 ? { number, cells, ...(isHidden && { isHidden }) } : [];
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

function contentOf(cell: XmlElement, { sharedTexts, formats, isCalculated }: Book): CellContent {
  const { t: type = 'n', s: style = '0', vm: richValue } = cell.attributes;
  const formula = all(cell, 'f')[0]?.text;
  const [result] = all(cell, 'v');
  const value = result?.text ?? '';
  // Where a cell holds a picture, older programs are told of an error.
  if (PICTURE_FORMULA.test(formula ?? '') || (type === 'e' && richValue && formula === undefined))
    return PICTURE;
  // An empty text is a result, too, but it is marked as a text.
  const isOpen = !result || (type === 'n' && (value === '' || (value === '0' && !isCalculated)));
  if (formula !== undefined && isOpen) return `=${formula}`;
  if (type === 'd') return DATE;
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
  if (type === 'n' && value !== '') {
    const number = Number(Number(value).toPrecision(SHOWN_DIGITS));
    const format = formats[Number(style)] ?? 'General';
    return isDateFormat(format) ? DATE : formatted(number, format);
  }
  const own = type === 'inlineStr' ? all(cell, 'is').map(textOf).join('') : plain(value);
  const text = type === 's' ? (sharedTexts[Number(value)] ?? '') : own;
  return PICTURE_FORMULA.test(text) ? PICTURE : text;
}

/** A text may consist of pieces with different fonts. Reading aids, as Japanese has them, don't belong to it. */
function textOf(text: XmlElement): string {
  return plain([...all(text, 't'), ...all(text, 'r', 't')].map(piece => piece.text).join(''));
}

function plain(text: string): string {
  return text
    .replace(CONTROL_CHARACTER, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(INVISIBLE, '')
    .trim();
}

function isTrue(attribute: string | undefined): boolean {
  return attribute === '1' || attribute === 'true';
}

/** Some programs put a prefix before all names. */
function nameOf({ name }: XmlElement): string {
  return name.replace(/^.*:/, '');
}

/** The elements on a path below an element. */
function all(parent: XmlElement | undefined, ...path: string[]): XmlElement[] {
  return path.reduce<XmlElement[]>(
    (parents, name) =>
      parents.flatMap(({ children }) =>
        children.filter(child => child instanceof XmlElement && nameOf(child) === name),
      ) as XmlElement[],
    parent ? [parent] : [],
  );
}
