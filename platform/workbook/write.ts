/*
 * Turns descriptions of sheets into the XML parts of an .xlsx file and hands them to
 * officePackage. The parts refer to each other by names and ids that are derived from the position
 * of each sheet, so they are all made in one place. Within a sheet, the formats of the columns are
 * worked out once and serve both the columns themselves and the cells of rows without a style.
 * Texts are written straight into their cells, so there is no part for shared texts.
 */
import { officePackage, xmlText } from '../office-package.ts';

/**
 * Cells belong to columns by position: the third cell of a row gets the width, format and choices
 * of the third column.
 */
export interface SheetContent {
  name: string;
  /** Only in columns of numbers does Excel calculate. It leaves other cells as they were typed: "10/12", "00123". */
  columns: { width: number; isNumber?: boolean; choices?: string[] }[];
  /** Rows without a style are for the seller to fill in. */
  rows: { style?: 'explanation' | 'example' | 'head'; cells: SheetCells; height?: number }[];
  /** The first rows that always stay in view. The choices hold for the rows below them. */
  frozenRows: number;
}

/** From the first column on. */
export type SheetCells = (string | number)[];

/** By the number of the format in the file's styles. */
const STYLES = { number: 0, text: 1, explanation: 2, example: 3, head: 4 };

/**
 * Counted from the first row that isn't frozen: with 3 frozen rows, the choices hold for rows 4 to
 * 503.
 */
const ROWS_WITH_CHOICES = 500;

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * Only the beginning of two names. "/content-types" or "/relationships" is added where it is used.
 */
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

/**
 * Cells name a style by its position in cellXfs, so these entries must keep the order of STYLES,
 * and a new one belongs at the end of both. Fonts and fills are also found by position. Excel
 * reserves the first two fills, which is why the blue of the head is number 2. Format 49 is text.
 * The counts have to match the elements.
 */
const STYLE_SHEET = `<styleSheet xmlns="${MAIN}">
<fonts count="4">
<font><sz val="11"/><name val="微软雅黑"/></font>
<font><sz val="10"/><color rgb="FF666666"/><name val="微软雅黑"/></font>
<font><i/><sz val="10"/><color rgb="FF999999"/><name val="微软雅黑"/></font>
<font><b/><sz val="11"/><color rgb="FFFFFFFF"/><name val="微软雅黑"/></font>
</fonts>
<fills count="3"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill>
<fill><patternFill patternType="solid"><fgColor rgb="FF1F6FEB"/></patternFill></fill></fills>
<borders count="1"><border/></borders>
<cellStyleXfs count="1"><xf/></cellStyleXfs>
<cellXfs count="5">
<xf applyAlignment="1"><alignment vertical="center" wrapText="1"/></xf>
<xf numFmtId="49" applyNumberFormat="1" applyAlignment="1"><alignment vertical="center" wrapText="1"/></xf>
<xf fontId="1" applyFont="1" applyAlignment="1"><alignment vertical="center" wrapText="1"/></xf>
<xf fontId="2" applyFont="1" applyAlignment="1"><alignment vertical="center" wrapText="1"/></xf>
<xf fontId="3" fillId="2" applyFont="1" applyFill="1" applyAlignment="1"><alignment vertical="center"/></xf>
</cellXfs>
</styleSheet>`;

/** The same content always gives the same bytes. */
export function writeWorkbook(sheets: SheetContent[]): Promise<Buffer> {
  // The id links the workbook to its relations, and the name links those to the file and its
  // content type. "rId" with a number can't collide with the id "styles".
  const parts = sheets.map((sheet, index) => ({
    id: `rId${index + 1}`,
    name: `sheet${index + 1}.xml`,
    sheet,
  }));
  // Object.entries keeps the order of names that aren't whole numbers, so officePackage gets the
  // parts in the same order each time.
  const files = {
    '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types">
<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
<Override PartName="/xl/workbook.xml" ContentType="${TYPES}.sheet.main+xml"/>
<Override PartName="/xl/styles.xml" ContentType="${TYPES}.styles+xml"/>
${parts.map(({ name }) => `<Override PartName="/xl/worksheets/${name}" ContentType="${TYPES}.worksheet+xml"/>`).join('\n')}
</Types>`,
    '_rels/.rels': `<Relationships xmlns="${PACKAGE}/relationships">
<Relationship Id="rId1" Type="${RELATIONS}/officeDocument" Target="xl/workbook.xml"/>
</Relationships>`,
    'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATIONS}"><sheets>
${parts.map(({ id, sheet }, index) => `<sheet name="${xmlText(sheet.name)}" sheetId="${index + 1}" r:id="${id}"/>`).join('\n')}
</sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `<Relationships xmlns="${PACKAGE}/relationships">
${parts.map(({ id, name }) => `<Relationship Id="${id}" Type="${RELATIONS}/worksheet" Target="worksheets/${name}"/>`).join('\n')}
<Relationship Id="styles" Type="${RELATIONS}/styles" Target="styles.xml"/>
</Relationships>`,
    'xl/styles.xml': STYLE_SHEET,
    ...Object.fromEntries(parts.map(({ name, sheet }) => [`xl/worksheets/${name}`, sheetXml(sheet)])),
  };
  return officePackage(Object.entries(files));
}

/**
 * The format demands this order of elements: views, columns, rows, then validations. Excel reports
 * a damaged file when they are swapped.
 */
function sheetXml({ columns, rows, frozenRows }: SheetContent): string {
  const free = frozenRows + 1;
  const formats = columns.map(({ isNumber }) => (isNumber ? STYLES.number : STYLES.text));
  // The style of a column holds for cells that the file doesn't contain. Without it, "00123" typed
  // into an empty row would become 123. Columns count from 1 here.
  const widths = columns.map(({ width }, index) => {
    const at = `min="${index + 1}" max="${index + 1}"`;
    return `<col ${at} width="${width}" customWidth="1" style="${formats[index]}"/>`;
  });
  // Columns without choices give nothing. If none has any, the whole element is left out, since it
  // may not be empty.
  const choices = columns.flatMap(({ choices }, column) => {
    const name = columnName(column);
    return choices ? choicesXml(choices, `${name}${free}:${name}${free + ROWS_WITH_CHOICES - 1}`) : [];
  });
  return `<worksheet xmlns="${MAIN}">
<sheetViews><sheetView workbookViewId="0">
<pane ySplit="${frozenRows}" topLeftCell="A${free}" activePane="bottomLeft" state="frozen"/>
<selection pane="bottomLeft" activeCell="A${free}" sqref="A${free}"/>
</sheetView></sheetViews>
<cols>${widths.join('')}</cols>
<sheetData>
${rows.map((row, index) => rowXml(row, index + 1, formats)).join('\n')}
</sheetData>
${choices.length > 0 ? `<dataValidations count="${choices.length}">${choices.join('')}</dataValidations>` : ''}
</worksheet>`;
}

/**
 * The list is a single quoted text with commas between its entries, so a choice must contain
 * neither a comma nor a double quote. Excel accepts at most 255 characters for all of them
 * together.
 */
function choicesXml(choices: string[], range: string): string {
  return `<dataValidation type="list" allowBlank="1" showErrorMessage="1" sqref="${range}"
errorTitle="请从列表选择" error="请点单元格右边的箭头，从列表中选择">
<formula1>"${xmlText(choices.join(','))}"</formula1></dataValidation>`;
}

/**
 * The style of a row goes before the formats of its columns. Without a height, Excel chooses one
 * itself.
 */
function rowXml(
  { style, cells, height }: SheetContent['rows'][number],
  number: number,
  formats: number[],
): string {
  const size = height ? ` ht="${height}" customHeight="1"` : '';
  const inner = cells.map((cell, column) => {
    // A cell beyond the last column has no format here, and the undefined makes cellXml fall back
    // to text.
    return cellXml(`${columnName(column)}${number}`, cell, style ? STYLES[style] : formats[column]);
  });
  return `<row r="${number}"${size}>${inner.join('')}</row>`;
}

function cellXml(reference: string, cell: string | number, style = STYLES.text): string {
  const at = `r="${reference}" s="${style}"`;
  // An empty cell is still written, so that it keeps its style, such as the fill of a head. The
  // number 0 isn't caught by this and is written as a value.
  if (cell === '') return `<c ${at}/>`;
  if (typeof cell === 'number') return `<c ${at}><v>${cell}</v></c>`;
  return `<c ${at} t="inlineStr"><is><t xml:space="preserve">${xmlText(cell)}</t></is></c>`;
}

/** Sheets with more than 26 columns aren't written. */
function columnName(column: number): string {
  // 0 gives "A" and 25 gives "Z".
  return String.fromCharCode(65 + column);
}
