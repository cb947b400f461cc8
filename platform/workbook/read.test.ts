/*
 * Packs small workbooks out of XML strings in memory and compares what readWorkbook makes of them
 * with the sheets that are expected. The shared parts describe two sheets. A test gives rows to
 * the second one and may spread further parts, such as styles or a drawing, over the rest before
 * everything is zipped. So the tests look at the second sheet, while the first stays empty.
 */
import assert from 'node:assert/strict';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { ZipFile } from 'yazl';
import { type CellContent, DATE, PICTURE, readWorkbook } from './read.ts';

/**
 * The relations cross the order of the sheets: the first sheet leads by rId7 to sheet1.xml, the
 * second by rId2 to sheet9.xml. A reader that went by file numbers or by the order of the
 * relations would mix them up. One target starts at the root and the other is relative to xl/, and
 * both must be found. The "da" in rPh is a reading aid that must not get into "大 号".
 */
const PARTS = {
  'xl/workbook.xml': `<x:workbook xmlns:x="main" xmlns:r="relations"><x:sheets>
    <x:sheet name="说明" r:id="rId7"/><x:sheet name="A &amp; B" r:id="rId2"/></x:sheets></x:workbook>`,
  'xl/_rels/workbook.xml.rels': `<Relationships><Relationship Id="rId2" Target="/xl/worksheets/sheet9.xml"/>
    <Relationship Id="rId7" Target="worksheets/sheet1.xml"/></Relationships>`,
  'xl/worksheets/sheet1.xml': '<worksheet><sheetData/></worksheet>',
  'xl/sharedStrings.xml': `<sst><si><t>红</t></si>
    <si><r><rPr><b/></rPr><t xml:space="preserve">大 </t></r><r><t>号</t></r><rPh sb="0" eb="1"><t>da</t></rPh></si>
    <si><t>一_x000D_\n二</t></si></sst>`,
};

/**
 * Merges and drawings come as the second argument, because they stand behind sheetData and not in
 * it. The name sheet9.xml has to stay the target of rId2 in the shared parts.
 */
function sheet(rows: string, more = ''): Record<string, string> {
  const content = `<sheetData>${rows}</sheetData>${more}`;
  return { ...PARTS, 'xl/worksheets/sheet9.xml': `<worksheet>${content}</worksheet>` };
}

/**
 * Without end() the stream would never finish, and buffer() would wait for ever.
 */
function zipped(parts: Record<string, string>): Promise<Buffer> {
  const zip = new ZipFile();
  for (const [name, xml] of Object.entries(parts)) zip.addBuffer(Buffer.from(xml), name);
  zip.end();
  return buffer(zip.outputStream);
}

test('cells are read as different programs write them', async () => {
  // Positions are left out on purpose. The second row follows row 3 and becomes 4, and its cells
  // count from column 0. In the last row the cells after B9 get 2 and 3. AB3 is column 27: A gives
  // 1, then 1 * 26 + 2 = 28, less 1. The value 19.549999999999997 becomes 19.55 when it is cut to
  // 15 digits.
  const rows = `
    <row r="3"><c r="A3" t="s"><v>0</v></c><c r="C3" s="4"/><c r="AB3" t="s"><v>1</v></c></row>
    <row><c><v>19.549999999999997</v></c><c><f>A4*2</f><v>39.1</v></c><c t="str"><f>T(A3)</f><v>红</v></c></row>
    <row r="9"><c r="B9" t="inlineStr"><is><t>\u202a蓝</t></is></c><c t="s"><v>2</v></c><c t="e"><v>#N/A</v></c></row>`;
  const [first, second] = await readWorkbook(await zipped(sheet(rows)));
  assert.deepEqual(first, { name: '说明', rows: [], merges: [], pictureRows: [], noteRows: [] });
  assert.equal(second?.name, 'A & B');
  assert.deepEqual(
    second?.rows.map(({ number, cells }) => [number, Object.fromEntries(cells)]),
    [
      [3, { 0: '红', 27: '大 号' }],
      [4, { 0: 19.55, 1: 39.1, 2: '红' }],
      [9, { 1: '蓝', 2: '一\r\n二', 3: '#N/A' }],
    ],
  );
});

test('dates are told from numbers by their format, and merged cells by their rows', async () => {
  // They get the numbers 164 to 167 in this order. The third has a "d" in its quoted "yd" and
  // another in [Red], and would pass for a date if those parts weren't removed before the search
  // for date letters.
  const ownFormats = [
    'yyyy\\-mm\\-dd',
    'm&quot;月&quot;d&quot;日&quot;',
    '0&quot;yd&quot;;[Red]-0',
    'General',
  ];
  const formats = ownFormats.map((code, index) => `<numFmt numFmtId="${164 + index}" formatCode="${code}"/>`);
  // The position in this list is the style number of a cell, so the expected contents below follow
  // the same order: five numbers, then four dates. 49 isn't among the known formats and falls back
  // to General.
  const styles = [0, 2, 49, 166, 167, 14, 58, 164, 165].map(id => `<xf numFmtId="${id}"/>`);
  const cells = styles.map((_, style) => `<c s="${style}"><v>46307</v></c>`);
  // The empty first row is left out of the result but still counts, so the cells are in row 2. Of
  // F5:G8 only the first column is kept, F as 5.
  const file = await zipped({
    ...sheet(`<row/><row>${cells.join('')}</row>`, '<mergeCells><mergeCell ref="F5:G8"/></mergeCells>'),
    'xl/styles.xml': `<styleSheet><numFmts>${formats.join('')}</numFmts><cellXfs>${styles.join('')}</cellXfs></styleSheet>`,
  });
  const [, second] = await readWorkbook(file);
  const yards = { value: 46307, shown: '46307yd' };
  const contents = [46307, { value: 46307, shown: '46307.00' }, 46307, yards, 46307, ...Array(4).fill(DATE)];
  assert.deepEqual(second?.rows, [{ number: 2, cells: new Map(contents.entries()) }]);
  assert.deepEqual(second.merges, [{ column: 5, firstRow: 5, lastRow: 8 }]);
});

test('a cell says what the seller sees, and a number that is shown in another way keeps its value', async () => {
  const like = (value: number, shown?: string) => ({ value, shown });
  // Each value is the text that stands in the file. 1.15 * 100 is slightly less than 115 in
  // floating point and must still show "115%". For -18 with two sections, the second brings its
  // own brackets, so no minus is added. A plain number is expected where the cell shows just that
  // number, as 24.35 for 24.345.
  const cases: [value: string, format: string, content: CellContent][] = [
    ['0.95', '0%', '95%'],
    ['0.28925', '0.0%', '28.9%'],
    ['1.15', '0%;[Red]-0%', '115%'],
    ['1299', '[$¥-804]#,##0.00', like(1299, '¥1,299.00')],
    ['5', '"BXH-"00000', like(5, 'BXH-00005')],
    ['500', 'General"ml"', like(500, '500ml')],
    ['-18', '0\\℃', like(-18, '-18℃')],
    ['-18', '0_);\\(0\\)', like(-18, '(18)')],
    // A calculated price means whole cents, but a typed one means all that was typed.
    ['24.345', '0.00_ ', 24.35],
    ['39.9', '0_ ', like(39.9, '40')],
    // What only Excel can tell
    ['0.5', '# ?/?', like(0.5)],
    ['1200000', '0.00E+00', like(1200000)],
    ['12000', '0.0,"k"', like(12000)],
    ['100', '[DBNum1]General', like(100)],
  ];
  // Numbers from 200 on meet none of the built-in formats. Quotes are escaped because the format
  // stands in an attribute.
  const formats = cases.map(([, format], index) => {
    return `<numFmt numFmtId="${200 + index}" formatCode="${format.replaceAll('"', '&quot;')}"/>`;
  });
  const styles = cases.map((_, index) => `<xf numFmtId="${200 + index}"/>`);
  const cells = cases.map(([value], index) => `<c s="${index}"><v>${value}</v></c>`);
  const file = await zipped({
    ...sheet(`<row>${cells.join('')}</row>`),
    'xl/styles.xml': `<styleSheet><numFmts>${formats.join('')}</numFmts><cellXfs>${styles.join('')}</cellXfs></styleSheet>`,
  });
  const [, second] = await readWorkbook(file);
  // A map keeps the order in which cells were added, so contents and cases can be compared as
  // lists. This needs every case to give some content, as an empty cell would shift the rest.
  assert.deepEqual(
    [...(second?.rows[0]?.cells.values() ?? [])],
    cases.map(([, , content]) => content),
  );
});

test('pictures, comments and formulas that nobody has calculated are no empty cells', async () => {
  // The third formula has an empty result that is marked as a text, so it counts as calculated and
  // its cell is left out: the expected object has no key 2. The last two cells differ only by the
  // formula. With fullCalcOnLoad set, a 0 from a formula is no result, but a typed 0 is.
  const rows = `<row>
    <c><f>A1*2</f></c><c><f>A1*3</f><v/></c><c t="str"><f>IF(A1="","",1)</f><v></v></c><c t="b"><v>1</v></c>
    <c t="str"><f>_xlfn.DISPIMG("ID_1A",1)</f><v>=DISPIMG("ID_1A",1)</v></c><c t="e" vm="1"><v>#VALUE!</v></c>
    <c><f>A1*4</f><v>0</v></c><c><v>0</v></c></row>`;
  // Anchors count rows from 0, sheets from 1: anchor 4 lies in row 5.
  const anchor = (row: number, content: string) =>
    `<d:twoCellAnchor><d:from><d:col>2</d:col><d:row>${row}</d:row></d:from>${content}</d:twoCellAnchor>`;
  const drawing = [
    anchor(4, '<d:pic/>'),
    anchor(6, '<d:sp/>'),
    anchor(7, '<d:grpSp><d:pic/></d:grpSp>'),
    anchor(9, '<d:sp><d:txBody><a:t>红</a:t></d:txBody></d:sp>'),
  ];
  const [, second] = await readWorkbook(
    await zipped({
      ...sheet(rows, '<drawing r:id="rId1"/>'),
      'xl/workbook.xml': PARTS['xl/workbook.xml'].replace(
        '</x:workbook>',
        '<x:calcPr fullCalcOnLoad="1"/>$&',
      ),
      'xl/worksheets/_rels/sheet9.xml.rels': `<Relationships><Relationship Id="rId1" Target="../drawings/drawing1.xml"/>
          <Relationship Id="rId2" Target="http://" TargetMode="External"/>
          <Relationship Id="rId3" Target="/xl/comments/comment1.xml"/></Relationships>`,
      'xl/comments/comment1.xml':
        '<comments><commentList><comment ref="AB12"><text/></comment></commentList></comments>',
      'xl/drawings/drawing1.xml': `<d:wsDr xmlns:d="drawing">${drawing.join('')}</d:wsDr>`,
    }),
  );
  assert.deepEqual(Object.fromEntries(second?.rows[0]?.cells ?? []), {
    0: '=A1*2',
    1: '=A1*3',
    3: 'TRUE',
    4: PICTURE,
    5: PICTURE,
    6: '=A1*4',
    7: 0,
  });
  assert.deepEqual(
    [second?.pictureRows, second?.noteRows],
    [
      [5, 8],
      [12, 10],
    ],
  );
});

test('a file that is no workbook, or would fill the memory, is refused', async () => {
  const small = await zipped(sheet(''));
  // Half an archive lacks the directory at its end, and the unclosed row is no valid XML. 700,000
  // rows of 6 bytes make 4,200,000, just over the limit of 4,194,304, so this one gets the other
  // message.
  const files: [Buffer, RegExp][] = [
    [Buffer.from('D0CF11E0A1B11AE1', 'hex'), /不加密的 .xlsx/],
    [small.subarray(0, small.length / 2), /不加密的 .xlsx/],
    [await zipped({ '1.txt': '' }), /不加密的 .xlsx/],
    [await zipped(sheet('<row>')), /不加密的 .xlsx/],
    [await zipped(sheet('<row/>'.repeat(700_000))), /表格内容过多/],
  ];
  for (const [file, message] of files) await assert.rejects(readWorkbook(file), message);

  // A part that says it is small, but isn't.
  const large = sheet(' '.repeat(1024 * 1024));
  const lying = await zipped(large);
  // The content is plain ASCII, so its length in characters is also its size in bytes. The last
  // place where this number occurs is in the directory at the end of the archive, from which sizes
  // are read. With 100 there, the sum stays under the limit and the failure comes from unpacking.
  const size = Buffer.alloc(4);
  size.writeUInt32LE(large['xl/worksheets/sheet9.xml']?.length ?? 0);
  lying.writeUInt32LE(100, lying.lastIndexOf(size));
  await assert.rejects(readWorkbook(lying), /不加密的 .xlsx/);
});
