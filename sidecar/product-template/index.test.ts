/*
 * Checks the product template in both directions: content is written into a workbook, read back,
 * and compared as a product with its issues. The first three tests send bytes through a running
 * sidecar, so they also cover decoding, the size limit and the command itself. The later ones call
 * readWorkbook and readTemplate directly and change the sheets in memory between the two, to
 * produce cells, merges and names that writeTemplate isn't asked for here. Expected row numbers
 * start at 4, because three rows stand above the content.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { type CellContent, DATE, PICTURE, readWorkbook } from '../../platform/workbook/read.ts';
import { startSidecar, testRoot } from '../test-process.ts';
import { readTemplate } from './read.ts';
import { emptyTemplate, type TemplateContent, writeTemplate } from './write.ts';

/**
 * Resolved from this module, so the working directory of the test run doesn't matter.
 */
const FILE = new URL('../../resources/templates/商品资料模板.xlsx', import.meta.url);

/**
 * Starts one sidecar for the test and returns a function that uploads a file to it. The function
 * can be called many times, as the table of cases below does.
 */
function templateReader(t: TestContext) {
  const sidecar = startSidecar(t, testRoot());
  return async (file: TemplateContent | Buffer) => {
    // A Buffer goes out unchanged, so a test can also send bytes that are no workbook.
    const bytes = Buffer.isBuffer(file) ? file : await writeTemplate(file);
    const data = bytes.toString('base64');
    return sidecar.invoke('builder.product_template', { name: '保鲜盒.xlsx', data });
  };
}

test('the template that is shipped asks for what is read, and is no product until it is filled in', async t => {
  const shipped = readFileSync(FILE);
  // Compares bytes, not cells. A changed header, width, hint or example in the known columns fails
  // here until the shipped file is saved again.
  assert.ok(shipped.equals(await emptyTemplate()), 'Run node scripts/run.mjs scripts/save-empty-template.ts');
  const { valid, skus, materials, facts, issues } = await templateReader(t)(shipped);
  // The prepared rows have a field and a hint but no value. Their hints are the template's own, so
  // they raise no warning, and being empty is the single issue.
  assert.deepEqual([valid, skus, materials, facts], [false, [], [], []]);
  assert.deepEqual(
    issues.map(({ message }) => message),
    ['还没有填写内容，请先填写商品资料和规格'],
  );
});

test('a filled template becomes a product with its SKUs, photos and facts', async t => {
  // The values are typed as sellers might: a brand of blanks counts as none, the same material
  // twice is no conflict, “３”-style wide digits and currency signs are read as numbers, and a line
  // break stands within a specification.
  const template = await templateReader(t)({
    商品: [
      ['商品名称', '玻璃保鲜盒', ''],
      ['品牌', '  ', ''],
      ['材质', '高硼硅玻璃', ''],
      ['材质', '高硼硅玻璃', ''],
    ],
    SKU: [
      ['透明\n大号', '', '3个', '带盖', '39.9元', 0, '￥16.20', 4.5, '１．５', 'B-1', '大号.jpg', ''],
      [640, 'ml', '', '', ' １９．９０ ', '', '', '', '', '', '', '易碎'],
    ],
    图片: [['大号.jpg', 'SKU图', 4, '只拍了大号']],
  });
  // A stock of 0 is a real value and doesn't fall back to 5000. Its issue is only pending, so the
  // template stays valid.
  const soldOut = '库存是 0，上架前请补库存，或删掉这个规格';
  assert.deepEqual(
    [template.valid, template.issues],
    [true, [{ field: 'SKU 第4行', level: 'pending', message: soldOut }]],
  );
  assert.deepEqual([template.name, template.brand, template.source.name], ['玻璃保鲜盒', '', '保鲜盒.xlsx']);
  assert.deepEqual(template.facts, [
    { field: '材质', value: '高硼硅玻璃', source: '商品资料模板', status: 'confirmed' },
  ]);
  const [first, second] = template.skus;
  assert.deepEqual(first, {
    row: 4,
    specification: '透明 大号',
    unit: '',
    quantity: 3,
    lid: '带盖',
    price: 39.9,
    quantity_unit: '个',
    stock: 0,
    stock_source: '商品资料模板',
    cost: 16.2,
    shipping_fee: 4.5,
    pricing_factor: '1.5',
    code: 'B-1',
    image_name: '大号.jpg',
    note: '',
  });
  // The number 640 becomes the text “640”, and “ml” stays in its own column. The empty stock gives
  // 5000 with a source that says so, while the empty quantity stays null.
  assert.deepEqual(
    [second?.specification, second?.price, second?.quantity, second?.stock, second?.stock_source],
    ['640', 19.9, null, 5000, '模板未填写，默认5000'],
  );
  assert.deepEqual(template.materials, [
    { file_name: '大号.jpg', 类型: 'SKU图', sku_row: 4, 说明: '只拍了大号' },
  ]);
});

test('the seller learns which row to mend, and how', async t => {
  const read = templateReader(t);
  // A row that is valid except for the one cell that a case replaces. Columns count from 0 in the
  // order of SKU_COLUMNS: 2 is the quantity, 4 the price, 5 the stock, 9 the code and 10 the
  // photo.
  const sku = (column: number, content: string | number) => {
    return ['白色', '', '', '', 9.9, '', '', '', '', '', '', ''].with(column, content);
  };
  // Content, then the place, level and wording of the issue that it must cause. Other issues may
  // appear beside it, such as the warning about a missing product name.
  const cases: [TemplateContent, field: string, level: string, message: RegExp][] = [
    [{ 商品: [['', '玻璃', '']] }, '商品 第4行', 'error', /没有项目名称/],
    [
      {
        商品: [
          ['品牌', '甲', ''],
          ['品牌', '乙', ''],
        ],
      },
      '商品 第5行',
      'error',
      /“品牌”重复/,
    ],
    [
      {
        商品: [
          ['材质', '玻璃', ''],
          ['材质', 'PP', ''],
        ],
      },
      '商品 第5行',
      'error',
      /“材质”重复/,
    ],
    [
      {
        商品: [
          ['材质', '', '玻璃'],
          ['品牌', '甲', ''],
        ],
      },
      '商品 第4行',
      'warning',
      /请移到“内容”/,
    ],
    [{ 商品: [['型号', '#N/A', '']] }, '商品 第4行', 'error', /内容里的公式没有结果/],
    [{ SKU: [sku(0, '例：透明 640').with(1, '例：ml')] }, 'SKU 第4行', 'error', /规格、单位还是示例/],
    [{ SKU: [sku(9, 6.90123456789012e18)] }, 'SKU 第4行', 'error', /SKU编码的数字太长/],
    [{ SKU: [sku(10, '=DISPIMG("ID_1A",1)')] }, 'SKU 第4行', 'error', /图片文件名里是嵌入的图片/],
    [{ SKU: [sku(0, '')] }, 'SKU 第4行', 'pending', /还没有规格/],
    [{ SKU: [sku(4, '')] }, 'SKU 第4行', 'pending', /还没有售价/],
    [{ SKU: [sku(0, '黑'), sku(4, '1,29')] }, 'SKU 第5行', 'error', /售价“1,29”有误/],
    [{ SKU: [sku(4, 0)] }, 'SKU 第4行', 'error', /售价“0”有误/],
    [{ SKU: [sku(4, '=H4*2')] }, 'SKU 第4行', 'error', /售价里的公式没有结果/],
    [{ SKU: [sku(4, 9.999)] }, 'SKU 第4行', 'error', /最多两位小数/],
    [
      { SKU: [sku(4, '13元/个'), sku(4, '13元/个').with(2, '3个')] },
      'SKU 第5行',
      'error',
      /售价“13元\/个”是单个的，请填写一份（3个）/,
    ],
    [{ SKU: [sku(5, 1.5)] }, 'SKU 第4行', 'error', /库存“1.5”有误/],
    [{ SKU: [sku(2, 0)] }, 'SKU 第4行', 'error', /装数“0”有误/],
    [{ SKU: [sku(3, '有')] }, 'SKU 第4行', 'error', /盖型“有”有误/],
    [{ SKU: [[...sku(0, '黑'), '加厚']] }, 'SKU', 'warning', /第13列不是模板的列/],
    [{ SKU: Array(101).fill(sku(0, '黑')) }, 'SKU', 'error', /最多填写100行，现在有101行/],
    [{ 图片: [['1.jpg', '主图', '', '']] }, '图片 第4行', 'error', /类型“主图”有误/],
    [{ 图片: [['', 'SKU图', '', '']] }, '图片 第4行', 'error', /没有文件名/],
    [{ SKU: [sku(0, '黑')], 图片: [['1.jpg', 'SKU图', 5, '']] }, '图片 第4行', 'error', /第5行没有规格/],
  ];
  for (const [content, field, level, message] of cases) {
    const template = await read(content);
    // Takes the first issue with the expected wording, then checks where it points. Without a
    // match, the undefined field and level fail the comparison.
    const issue = template.issues.find(issue => issue.message.match(message));
    assert.deepEqual([issue?.field, issue?.level], [field, level], `${message}`);
    // Cases with a warning or a pending issue must therefore be free of errors elsewhere. That is
    // why the misplaced hint comes with a filled brand: with nothing filled in, the template would
    // get an error for being empty.
    assert.equal(template.valid, level !== 'error');
  }
  // A file that can't be opened is refused as a whole instead of returning a template with issues.
  await assert.rejects(read(Buffer.from('not a workbook')), /另存为不加密的 .xlsx/);
  // These zeros are no workbook either. The message about the size shows that the length is
  // checked before the file is opened.
  await assert.rejects(read(Buffer.alloc(11 * 1024 * 1024)), /不能超过 10 MB/);
});

test('nothing is lost that stands where the template has no place for it', async () => {
  // The steps below change these same sheets one after another, so their order matters: each
  // expectation builds on what the earlier steps left.
  const sheets = await readWorkbook(await emptyTemplate());
  const [product, skus, photos] = sheets;
  assert.ok(product && skus && photos);
  // Reads the sheets again at each call, with a new list of issues, and keeps those about content
  // that isn't read.
  const lost = () => readTemplate(sheets).issues.filter(({ message }) => /没有读取|不会读取/.test(message));
  // Index 1 is the row of examples, row 2 in the sheet. Text without the mark of an example looks
  // like a SKU in the wrong place.
  skus.rows[1]?.cells.set(0, '白色');
  assert.deepEqual(
    lost().map(({ field }) => field),
    ['SKU 第2行'],
  );
  // The explanations may be removed.
  for (const sheet of sheets) sheet.rows.splice(0, 2);
  assert.deepEqual(lost(), []);
  // The first row below the headers has moved up by two.
  skus.pictureRows.push(2, 2);
  // Row 2 was added twice, as if it held two pictures, but is reported once.
  assert.deepEqual(
    lost().map(({ field }) => field),
    ['SKU 第2行'],
  );
  // Clears the pictures, so that the next expectation sees just the renamed sheets.
  skus.pictureRows = [];
  // Case and blanks at the end of a sheet's name make no difference, so this one is still read as
  // “SKU”. “照片” isn't recognized and is reported, but a missing “图片” sheet doesn't stop the
  // reading.
  skus.name = 'sku ';
  photos.name = '照片';
  assert.deepEqual(
    lost().map(({ field }) => field),
    ['照片'],
  );
  // Without a sheet for the SKUs there is nothing to interpret, so this throws instead of adding
  // an issue.
  skus.name = '红色';
  assert.throws(() => readTemplate(sheets), /没有找到工作表“SKU”。请把它改回这个名称/);
});

test('what sellers add to a row or a header changes nothing else', async () => {
  // Only the cells that matter here are parameters. The photos stand at index 10, the price at
  // index 4.
  const row = (specification: string, quantity: string, price: number, photos = '') => {
    return [specification, '', quantity, '', price, '', '', '', '', '', photos, ''];
  };
  const sheets = await readWorkbook(
    await writeTemplate({
      SKU: [
        row('黑', '５双装', 25, '"D:\\照片\\黑.jpg"\n黑 侧面'),
        row('白', '1,000条', 25, '白.jpg、白2.PNG，白3'),
        row('粉', '1', 25, '粉、粉 侧面'),
        row('红蓝', '1', 25, '红、蓝.jpg 细节.jpg'),
        row('合 计：', '', 50),
      ],
    }),
  );
  const [, skus] = sheets;
  // Index 2 is the row of headers, below the explanations and the examples.
  const head = skus?.rows[2]?.cells;
  // A star, a line break and a unit in brackets around the header don't keep the price from being
  // read.
  head?.set(4, '*售价\n（元/份）');
  // Two columns now could be the cost. Neither is chosen: the cost stays null although row 4 has 9
  // and 11 in them, and both columns are reported.
  head?.set(6, '成本(旧)').set(12, '成本(新)');
  skus?.rows[3]?.cells.set(6, 9).set(12, 11);
  skus?.noteRows.push(4);
  const template = readTemplate(sheets);
  // The sum in row 8 is left out. “５双装” gives 5 and “双”, and “1,000条” gives 1000 and “条”.
  assert.deepEqual(
    template.skus.map(sku => [sku.quantity, sku.quantity_unit, sku.price, sku.cost, sku.image_name]),
    [
      [5, '双', 25, null, '黑.jpg'],
      [1000, '条', 25, null, '白.jpg'],
      [1, '', 25, null, '粉'],
      [1, '', 25, null, '红、蓝.jpg'],
    ],
  );
  // The first name in each cell went to the SKU itself, so only the names after it appear here,
  // tied to the row of their SKU.
  assert.deepEqual(
    template.materials.map(({ sku_row, file_name }) => [sku_row, file_name]),
    [
      [4, '黑 侧面'],
      [5, '白2.PNG'],
      [5, '白3'],
      [6, '粉 侧面'],
      [7, '细节.jpg'],
    ],
  );
  const named = template.issues.filter(({ field }) => field.startsWith('SKU'));
  // Eight characters are enough to tell the messages apart. The order is fixed too: columns, then
  // notes, then the sum, which is found after the rows are collected.
  assert.deepEqual(
    named.map(({ field, message }) => field + message.slice(0, 8)),
    ['SKU“成本(旧)”列', 'SKU“成本(新)”列', 'SKU 第4行批注和文本框没有', 'SKU 第8行这一行是合计，没'],
  );
});

test('a text is what the seller sees in its cell, and a number is what it means', async () => {
  const sheets = await readWorkbook(await writeTemplate({ 商品: [['品牌', '甲', '']] }));
  // Builds a row as readWorkbook would return it. Object keys are strings, so they are turned back
  // into numbers for the map of cells.
  const row = (number: number, cells: Record<number, CellContent>) => {
    const entries = Object.entries(cells).map(([column, cell]) => [Number(column), cell] as const);
    return { number, cells: new Map(entries) };
  };
  // Each cell pairs a stored value with what the sheet displays. Text columns take the display, so
  // the code keeps its zeros as “00123”. Number columns take the value, so the price is 1299. In
  // row 5 the display is unknown, which spoils the specification but not the quantity of 2.
  sheets[1]?.rows.push(
    row(4, {
      0: { value: 500, shown: '500ml' },
      4: { value: 1299, shown: '¥1,299.00' },
      8: '128.7%',
      9: { value: 123, shown: '00123' },
    }),
    row(5, {
      0: { value: 0.5, shown: undefined },
      2: { value: 2, shown: undefined },
      4: '50%',
      10: PICTURE,
    }),
  );
  const template = readTemplate(sheets);
  const [sku, other] = template.skus;
  assert.deepEqual(
    [sku?.specification, sku?.price, sku?.pricing_factor, sku?.code, other?.quantity, other?.price],
    ['500ml', 1299, '1.287', '00123', 2, null],
  );
  const errors = template.issues.filter(({ level }) => level === 'error');
  // Problems with the cells themselves come before the invalid price, because the rows are
  // collected before readSku judges their numbers.
  assert.match(
    errors.map(({ field, message }) => field + message).join(),
    /^SKU 第5行规格的显示格式无法读取.*SKU 第5行图片文件名里是嵌入的图片.*SKU 第5行售价“50%”有误/,
  );
});

test('merged cells hold for each SKU that they cover, and dates for none', async () => {
  // Leaves out the columns after the stock. Missing cells read as empty.
  const row = (specification: string, stock: string | number) => [specification, '', '', '', 9.9, stock];
  const sheets = await readWorkbook(
    await writeTemplate({
      商品: [
        ['使用步骤', '打开盖子，放入食物', ''],
        ['包装清单', '', ''],
      ],
      SKU: [row('红', ''), row('蓝', 0), row('绿', ''), row('', 7)],
    }),
  );
  const [product, skus] = sheets;
  // Columns count from 0 here, but rows as in the sheet. The merged content belongs to its first
  // row, “使用步骤”, and isn't repeated as a fact for “包装清单”.
  product?.merges.push({ column: 1, firstRow: 4, lastRow: 5 });
  // The merged stock covers rows 5 and 6, so “绿” gets the 0 of “蓝”, while “红” above them keeps the
  // usual 5000.
  skus?.merges.push({ column: 5, firstRow: 5, lastRow: 6 });
  skus?.rows.at(-1)?.cells.set(0, DATE);
  const template = readTemplate(sheets);
  assert.deepEqual(
    template.facts.map(({ field }) => field),
    ['使用步骤'],
  );
  assert.deepEqual(
    template.skus.map(({ specification, stock }) => [specification, stock]),
    [
      ['红', 5000],
      ['蓝', 0],
      ['绿', 0],
      ['', 7],
    ],
  );
  const errors = template.issues.filter(({ level }) => level === 'error');
  assert.deepEqual(errors, [
    { field: 'SKU 第7行', level: 'error', message: '规格被当成了日期，请把单元格格式改为“文本”，再重新填写' },
  ]);
});
