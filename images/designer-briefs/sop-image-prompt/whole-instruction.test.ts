/*
 * Runs whole briefs through `instruct` and reads what comes out: the prompt, the files, the
 * warnings and the fields left to the attachment. The patterns quote exact wording, punctuation
 * and photo numbers, so a changed sentence in the writers shows up here. Each test makes its own
 * jobs, and none depends on another having run.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readTemplate } from './general-rules.ts';
import { brief, draft, instruct, planned } from './test-products.ts';
import { TASKS_FILE } from './text-for-image-tools.ts';

test('strangers learn no cost, no supplier and no store', async () => {
  // Each of these is planted below in at least one place: the facts, the SKU, the store prices,
  // the plan or the brief.
  const secrets = ['3.21', '义乌小王', '13800001111', '好物旗舰店', 'detail.1688.com', '88.88'];
  const sku = { code: 'A1', value1: '白色', value2: '', stock: 1, image: '', price: 88.88, cost: 3.21 };
  const job = planned({
    facts: [
      ['材质', '牛津布'],
      ['成本', '3.21'],
      ['库存', '3'],
      ['厂家', '义乌小王'],
      ['说明', '联系 13800001111'],
      ['特点', '好物旗舰店同款'],
      ['备注', 'https://detail.1688.com/1'],
    ],
    form: {
      skus: [{ ...sku, id: 'A1', source_note: '义乌小王', source_url: 'https://detail.1688.com/1' }],
      store_overrides: { 好物旗舰店: { A1: { price: 88.88, stock: 1 } } },
    },
  });
  // The `\\n` is a backslash and an n, two characters that part the lines of a planned text. The
  // second image has a harmless line behind the one to withhold, and that line has to survive.
  const images = ['义乌小王', '义乌小王\\n双层提手'].map((copy, order) => {
    return { kind: 'main', order, copy, sku_ids: [], reference_ids: [], image_type: 'standard_hero' };
  });
  job.preparation.operation_plan = { adopted: { images } } as never;
  const { files } = await instruct(job, brief('all', { benefits: '好物旗舰店同款；加厚底板；3个隔层' }));
  // The files are joined, so a secret in a single one of them is enough to fail.
  const told = [...files.values()].join('\n');
  for (const secret of secrets) assert.ok(!told.includes(secret), secret);
  // Without this, leaving out everything would pass. 加厚底板 stands in the same typed text as the
  // store's name, so dropping that text whole fails here.
  for (const known of ['牛津布', '加厚底板', '3个隔层', '双层提手']) assert.ok(told.includes(known), known);
});

test('an instruction has at most 2000 characters, and what is left out stands whole in the attachment', async () => {
  const job = draft(
    '😀杯子',
    ['1.jpg'],
    [
      ['红', '杯子1个'],
      ['蓝', '杯子1个'],
    ],
  );
  // `some` turns true once a wish was left out, and `all` turns false once one was kept.
  const isInside = { some: false, all: true };
  // The lengths run from 1 to 1456. At 1 both long wishes fit, and at 1456 they have 2916
  // characters together, so at least one has to go.
  for (let length = 1; length < 1500; length += 97) {
    const wishes = {
      special: `特${'😀'.repeat(length)}完`,
      restrictions: `限${'字'.repeat(length)}完`,
      style: '简洁',
    };
    const { prompt, attachment_fields, files } = await instruct(job, brief('all', wishes));
    // Spreading counts code points, as `instructionFor` does. `prompt.length` would count each 😀
    // twice and fail texts that fit.
    assert.ok([...prompt].length <= 2000, `${[...prompt].length}`);
    for (const [label, text] of [
      ['特别要求', wishes.special],
      ['注意和不能宣传的内容', wishes.restrictions],
    ] as const) {
      const isLeft = attachment_fields.includes(label);
      isInside.some ||= isLeft;
      isInside.all &&= isLeft;
      // A wish is either whole in the prompt or named in `attachment_fields`, never both and never
      // neither. The 完 at its end makes a shortened text count as missing.
      assert.equal(prompt.includes(text), !isLeft);
      assert.ok(files.get(TASKS_FILE)?.includes(text));
    }
    assert.ok(prompt.includes('视觉风格：简洁'), 'a short wish still fits behind a long one');
  }
  // Proves that the lengths above reached both cases. Otherwise the loop could pass without a wish
  // ever being left out, or ever being kept.
  assert.deepEqual(isInside, { some: true, all: false });
});

test('what the seller types stays as it is', async () => {
  // `$&` and `$1` mean something in the replacement string of `replace`, so text inserted that way
  // would change. The rest resembles a heading, a marker, the start of the closing sentence and a
  // numbered chapter.
  const special = '$& $1 【格式】 <!-- SKU图 --> 其余直接安排：\n9. 第二行';
  const { prompt, files } = await instruct(draft('杯子', ['1.jpg']), brief('main', { special }));
  assert.ok(prompt.includes(special));
  // A line of its own isn't one of the numbered chapters.
  assert.match(files.get(TASKS_FILE) ?? '', /^　+9\. 第二行$/m);
});

test('the longest text holds up nobody', async () => {
  const began = performance.now();
  const notes = '白色照那张；'.repeat(16_000);
  const counted = `第一张${'1'.repeat(90_000)}`;
  // Each text has roughly 100,000 characters. Work that grows with the square of the length would
  // need about 10,000,000,000 steps for one of them. The same text goes into four fields, as each
  // can be read by different code.
  for (const text of [
    '长'.repeat(100_000),
    `白${' '.repeat(99_998)}色`,
    '和'.repeat(100_000),
    notes,
    counted,
  ])
    await instruct(
      planned(),
      brief('all', { contents: text, appearance: text, special: text, photo_notes: text }),
    );
  // The five seconds are for all five texts together.
  assert.ok(performance.now() - began < 5000);
});

test('a draft of three photos says for each image what it is drawn from', async () => {
  const job = draft('饭盒', ['提手.jpg', '正面.heic', '规格表.jpg']);
  const wishes = { main_count: 8, benefits: '提手可折叠；全网最低价' };
  const { prompt } = await instruct(job, brief('main', wishes));
  // With a single group, the lines have no 主图 before them, so the pattern can start at 第.
  const images = prompt.split('\n').filter(line => /^第 \d+ .*张/.test(line));
  // Takes the line about the images left open off the list, so that the four with a subject of
  // their own remain for the checks below.
  assert.match(images.pop() ?? '', /^第 5 至 8 张：.*由你定/);
  assert.equal(images.length, 4);
  // The table of specifications is photo 03. The pattern allows 01 and 02 alone, so an image drawn
  // from the table fails.
  for (const line of images) assert.match(line, /(?:不加文字|文字“.+”)。照片：0[12](?:、01)?。$/, line);
  assert.match(prompt, /商品以“02_照片_正面.heic”为准/);
  assert.match(prompt, /文字“提手可折叠”。照片：02、01。/);
  assert.doesNotMatch(prompt, /文字“全网最低价”/);
});

/**
 * The typed 黑的 and 白的 have to find the SKUs 黑色 and 白色. A case can spread this and put its own
 * `price_details` behind it, as the last one does with one price for both.
 */
const PRICES = { show_price: '是', price_details: '黑的59，白的65' };
/** What the seller types for a lamp, and where it stands. */
const CASES: [typed: object, expected: RegExp][] = [
  [{ benefits: '三档色温；很小巧' }, /文字：“三档色温”(?:.|\n)*文字：“很小巧”/],
  [{ benefits: '不用接线，灯臂能朝四个方向转，很稳' }, /“不用接线”“灯臂能朝四个方向转”“很稳”/],
  [{ benefits: '不用接线 很稳' }, /“不用接线”“很稳”/],
  [{ benefits: '灯臂能折叠' }, /“灯臂能折叠”\n照片：01.*、04_照片_灯臂折叠.jpg\n/],
  // No photo is named after it. That doesn't mean that none shows it.
  [{ benefits: '很小巧' }, /“很小巧”\n照片：01.*、04_照片_灯臂折叠.jpg\n/],
  // What all of them deliver needs no SKU beside it.
  [{}, /屏 包装清单】\n.*\n文字：“台灯1个”“灯泡1个”\n/],
  [{}, /【黑色】\n.*\n.*\n照片：02_照片_O1CN01黑色.jpg\n/],
  [{ spec_notes: '尺寸只供参考，不写在图上' }, /^(?!.*抄写)/s],
  [{ spec_notes: '数字照尺寸对照表' }, /屏 尺寸对照表】\n.*\n文字：照“05_资料_尺寸对照表.jpg”抄写/],
  [{ special: '要有一张教怎么装的：拧开，放进去' }, /屏 教怎么装】\n.*\n文字：“拧开”“放进去”/],
  [{ special: '最后一屏写保养：擦干净，晾干' }, /屏 保养】\n.*\n文字：“擦干净”“晾干”\n/],
  [{ special: '第3张写上：送灯泡' }, /第 3 张.*\n.*\n文字：.*“送灯泡”\n/],
  [
    { special: '第二张 字大一点 不要黑底' },
    /特别要求：不要黑底\n(?:.|\n)*第 2 张.*\n.*\n.*\n.*\n卖家要求：第二张/,
  ],
  [{ special: '写上几岁用：黑色3岁，白色5岁' }, /“黑色”.*“3岁”(?:.|\n)*“白色”.*“5岁”/],
  [
    { ...PRICES, special: '第三张写价格' },
    /第 3 张.*\n.*\n文字：.*“黑色 59元”“白色 65元”(?:.|\n)*【黑色】.*\n.*\n.*“59元”/,
  ],
  [
    { file_naming: '台灯_主图_01；SKU图带SKU编号' },
    /台灯_主图_02.png(?:.|\n)*台灯_SKU图_SKU001.png(?:.|\n)*台灯_详情图_01.png/,
  ],
  [{ ...PRICES, price_details: '59元', special: '价格别放第一张' }, /第 1 屏.*\n.*\n文字：不加/],
];
test('whatever the seller types has its place', async () => {
  // The order decides the numbers in the patterns above: 灯臂折叠 is 04 and the table of sizes 05.
  const photos = ['正面.jpg', 'O1CN01黑色.jpg', '白色.jpg', '灯臂折叠.jpg', '尺寸对照表.jpg'];
  const skus = ['黑色', '白色'].map((name): [string, string] => [name, '台灯1个、灯泡1个']);
  for (const [typed, expected] of CASES) {
    // At 1000 a screen, 9000 makes nine of them, three more than by default. What a case types is
    // spread last and wins.
    const wanted = brief('all', { main_count: 5, detail_height: 9000, ...typed });
    const { files } = await instruct(draft('台灯', photos, skus), wanted);
    assert.match(files.get(TASKS_FILE) ?? '', expected);
  }
});

test('what is said to a designer is never printed, and the seller learns what nobody can follow', async () => {
  const usage = '上班 生病的也买但是别写这个';
  const quantity = { quantity_mode: '指定文字', quantity_text: '件数写大' };
  const wanted = brief('main', { usage, ...quantity, special: '参考我上次那个链接，不要黑底' });
  const { files, warnings } = await instruct(draft('假发', ['1.jpg']), wanted);
  const tasks = files.get(TASKS_FILE) ?? '';
  // The clause about the link is gone, the one beside it stays, and the typed quantity text has
  // become a wish instead of words to print.
  assert.match(tasks, /特别要求：不要黑底；件数写大\n/);
  // The opening quote matters: 件数写大 may stand among the wishes, but not as words on an image.
  assert.doesNotMatch(tasks, /“件数写大|生病|链接/);
  assert.match(warnings.join(), /“参考我上次那个链接”没有写进指令/);
});

test('photos are told from a style and from a part of the product', async () => {
  const dress = draft('连衣裙', ['风格参考.jpg', '正面.jpg', '报价单.jpg']);
  const { files, warnings } = await instruct(dress, brief('main', { main_count: 9 }));
  const tasks = files.get(TASKS_FILE) ?? '';
  assert.match(warnings.join(), /“报价单.jpg”不会交出去/);
  assert.match(tasks, /01_参考图_风格参考.jpg　参考图，只看风格和配色/);
  assert.doesNotMatch(tasks, /照片：.*01_|报价单/);

  const cup = draft('杯子', ['IMG_1.jpg', 'IMG_2.jpg', 'IMG_3.jpg']);
  const noted = await instruct(cup, brief('main', { photo_notes: '第 1 张只看颜色' }));
  // The note makes the first photo one for colour alone, so the second takes over as the photo
  // that the product has to match.
  assert.match(noted.prompt, /商品以“02_照片_IMG_2.jpg”为准(?:.|\n)*附带照片的说明：第 1 张只看颜色/);
  assert.doesNotMatch(noted.prompt, /照片：01/);

  const job = planned({ facts: [['特点', '底板能拆下来']] });
  const [main, white, blue] = job.preparation.attachments ?? [];
  // These change the job in place. With the first and the third photo turned into details, the
  // white one is the only primary photo left.
  Object.assign(main ?? {}, { name: '底板细节.jpg', role: 'product_detail' });
  Object.assign(blue ?? {}, { role: 'product_detail', sku_ids: ['A2'] });
  // Guards the unpacking above: if `planned` orders its photos differently, the test stops here
  // and not at a puzzling pattern.
  assert.deepEqual(white?.sku_ids, ['A1']);
  const { prompt } = await instruct(job, brief('all', { main_count: 3 }));
  assert.match(prompt, /商品以“02_主照片_white.jpg”为准/);
  assert.match(prompt, /文字“底板能拆下来”。照片：02、01。/);
  assert.match(prompt, /SKU图 蓝色 .*照片：02、03。/);

  // Nobody has said which of them shows the white one.
  const skus = ['黑色', '白色'].map((name): [string, string] => [name, '杯子1个']);
  const told = await instruct(draft('杯子', ['IMG_1.jpg', 'IMG_2.jpg'], skus), brief('sku'));
  assert.match(told.prompt, /白色：.*照片：01、02。/);
});

test('what the seller says of a photo decides what it is used for', async () => {
  const photos = ['IMG_1.jpg', 'IMG_2.jpg', 'IMG_3.jpg'];
  // The same kind of notes in three spellings: digits with commas, 图 with spaces, and Chinese
  // numerals with nothing between them. In each, the second photo shows the sucker and the third
  // must not be drawn.
  for (const photo_notes of [
    '第1张是正面，第2张是底部吸盘，第3张是包装盒，不要画',
    '图1正面 图2底部吸盘 图3包装盒别画',
    '第一张正面第二张吸盘第三张只看颜色',
  ]) {
    const wanted = brief('main', { photo_notes, benefits: '吸盘吸得牢' });
    const { prompt } = await instruct(draft('碗', photos), wanted);
    assert.match(prompt, /“吸盘吸得牢”。照片：01、02。/, photo_notes);
    assert.doesNotMatch(prompt, /照片：.*03/, photo_notes);
  }
});

test('a long image ends with what buyers have to heed, and facts that say little stand together', async () => {
  // 注意事项 comes first here and has to end up on the last screen, so the order of the facts can't be
  // what puts it there.
  const facts = { 注意事项: '不可机洗', 材质: 'ABS', 保温效果: '6小时', 特点: '加厚底板' };
  const { prompt } = await instruct(planned({ facts: Object.entries(facts) }), brief('detail'));
  assert.match(prompt, /每屏高 1000；按750\*1000顺序切片，末片保留剩余高度，不拉伸/);
  assert.match(prompt, /第 1 屏 商品总览.*\n第 2 屏 核心卖点.*“加厚底板”/);
  assert.match(prompt, /规格参数：.*文字“材质：ABS”“保温效果：6小时”/);
  assert.match(prompt, /第 6 屏 注意事项.*“不可机洗”/);
  // The material stands in the table and nowhere else. Without a match the result is undefined,
  // which fails as well.
  assert.equal(prompt.match(/ABS/g)?.length, 1);
});

test('an image says all of a fact that it is about, and no label that it can do without', async () => {
  const steps = '1红夹子夹正极 2黑夹子夹负极 3打火';
  const facts = {
    怎么接: steps,
    长度怎么选: '头对头停2.5米够了，并排停3米',
    不能夹: '油管，塑料盖，漆面，排气管',
  };
  const job = planned({ facts: Object.entries(facts) });
  // The planned text is just the last of three steps. `knownIdeas` finds it among the steps told
  // by the facts and puts all three in its place, which is why 打火 appears once.
  const image = { kind: 'main', copy: '打火', sku_ids: [], reference_ids: [], recipe: { detail_type: 'D6' } };
  job.preparation.operation_plan = { adopted: { images: [image] } } as never;
  const { prompt } = await instruct(job, brief('main', { special: '要有一张讲长度怎么选' }));
  assert.match(prompt, /使用步骤：.*文字“红夹子夹正极”“黑夹子夹负极”“打火”。/);
  assert.match(prompt, /长度怎么选：.*文字“头对头停2.5米够了”“并排停3米”。/);
  assert.match(prompt, /注意事项：.*文字“不能夹：油管，塑料盖，漆面，排气管”/);
  assert.equal(prompt.match(/打火/g)?.length, 1);
});

test('a planned image keeps its texts and the wish of the seller, and one that waits stays out', async () => {
  const image = {
    kind: 'main',
    sku_ids: [],
    reference_ids: ['blue'],
    image_type: 'standard_hero',
    scene: '',
  };
  const job = planned();
  // The images are out of order on purpose of the check: the one with order 1 waits for input and
  // drops out, so the one with order 2 becomes 第 1 张. Its first line only repeats the product's
  // name and isn't printed.
  job.preparation.operation_plan = {
    scope: 'full',
    instruction: '基于本款已确认商品事实生成可执行商品方案；不得补造未确认信息。',
    adopted: {
      images: [
        { ...image, order: 2, copy: '收纳箱\\n装得下冬被', manual_theme: '放在床尾' },
        { ...image, order: 1, copy: '等资料', needs_input: true },
        { ...image, order: 3, kind: 'sku', sku_ids: ['A2'], copy: '天蓝色' },
      ],
    },
  } as never;
  // 其他 stands for each SKU without a price of its own, here the blue one. The word itself must not
  // reach the prompt.
  const prices = { show_price: '是', price_details: '白色 29元；其他 35元' };
  const { prompt } = await instruct(job, brief('all', { main_count: 1, ...prices }));
  assert.match(prompt, /主图 第 1 张 .*按这个想法画：放在床尾。文字“装得下冬被”。照片：03。/);
  assert.match(prompt, /SKU图 白色 大号：文字“白色 大号”“29元”。照片：02。/);
  assert.match(prompt, /SKU图 蓝色 大号：文字“天蓝色”“35元”。照片：03。/);
  assert.doesNotMatch(prompt, /等资料|其他 35元|特别要求/);

  // What was told to whoever writes the texts of an offer is nothing for a designer.
  const instruction =
    '根据1688货源资料和已确认的商品事实生成本款可上架商品方案。SKU文案必须逐条完整包含原value1/value2。';
  // Changes the plan of the same job, so the second run differs from the first in this instruction
  // and in the brief.
  Object.assign(job.preparation.operation_plan ?? {}, { instruction });
  assert.doesNotMatch((await instruct(job, brief('all'))).prompt, /特别要求|value1/);
});

test('only the templates of the program are used', async t => {
  const resources = join(import.meta.dirname, '../../../resources');
  const folder = await mkdtemp(join(tmpdir(), 'templates-'));
  // Registered before the first check, so the folder goes even when the test fails halfway.
  t.after(() => rm(folder, { recursive: true, force: true }));
  await assert.rejects(readTemplate(folder, 'main'), { message: /缺少/ });
  await mkdir(join(folder, 'image-prompts'));
  for (const kind of ['main', 'detail'] as const) {
    const text = await readTemplate(resources, kind);
    const file = join(folder, 'image-prompts', `${kind}.txt`);
    // A single space at the end is enough for a template to be refused.
    await writeFile(file, `${text} `);
    await assert.rejects(readTemplate(folder, kind), { message: /改动过/ });
    // Copies the bytes from the disk instead of writing `text`, so the file is restored whatever
    // `readTemplate` does to what it reads. That it is accepted again shows that the content was
    // refused, and not the folder.
    await writeFile(file, await readFile(join(resources, 'image-prompts', `${kind}.txt`)));
    assert.equal(await readTemplate(folder, kind), text);
  }
});
