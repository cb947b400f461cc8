/*
 * Sends plan and classification orders to the sidecar and checks the texts that come back. The
 * plan tests vary one shared context by spreading changes over it, so a case shows just what
 * matters to it. The long middle test writes plans for invented products and checks which facts
 * reach the title, the selling points, the audiences and the description. The revision taken from
 * withDraft holds until a save, which is why the first test saves last.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlanScope } from '../../contract/products/plan.ts';
import type { PlanContext } from '../../contract/products/plan-proposal.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { png, sku, withDraft } from './test-draft.ts';

/**
 * The first fact repeats the product name and must not become a selling point. The second one
 * must.
 */
const FACTS: ProductFact[] = [
  { id: 'f1', field: '商品名称', value: '折叠收纳箱', source: '', status: 'confirmed' },
  { id: 'f2', field: '材质', value: '加厚牛津布', source: '', status: 'confirmed' },
];

/**
 * The JSON file has no dimensions, so it can't serve as a reference image. The photo has an empty
 * dimensions object, which is enough.
 */
const CONTEXT: PlanContext = {
  scope: 'full',
  name: '折叠收纳箱',
  source: '',
  facts: FACTS,
  attachments: [
    { id: 'a1', name: '说明.json' },
    { id: 'a2', name: '正面.png', dimensions: {} },
  ],
  skus: [sku('s1', { value1: '白色', value2: '大号' }), sku('s2', { value1: '灰色' })],
  previous: null,
  image_references: [{ id: 'a2', data_url: `data:image/png;base64,${png('front').toString('base64')}` }],
  spec_type_options: { names: ['颜色分类', '规格', '数量'] },
};

test('a proposed plan rests on confirmed facts and covers every SKU, and a part of it is proposed anew', async t => {
  const { sidecar, draft } = await withDraft(t);
  const { id, revision } = draft;
  // A scope given here goes into the order itself and wins over the one in the context.
  const propose = (context: Partial<PlanContext> = {}, scope?: PlanScope) => {
    const order = { id, revision, content: '', context: { ...CONTEXT, ...context } };
    return sidecar.invoke('builder.sop_plan', scope ? { ...order, scope } : order);
  };

  const { plan, image_analysis } = await propose();
  const { title = '', images = [] } = plan;
  assert.equal([...title].length, 30);
  assert.deepEqual(plan.selling_points, [{ text: '加厚牛津布', fact_ids: ['f2'] }]);
  assert.deepEqual(
    images.filter(({ kind }) => kind === 'sku').map(({ sku_ids, copy }) => [...sku_ids, copy]),
    [
      ['s1', '白色 / 大号'],
      ['s2', '灰色'],
    ],
  );
  // 3 main images, 3 detail images and 1 for each of the 2 SKUs make 8.
  assert.equal(new Set(images.map(image => image.id)).size, 8);
  assert.ok(images.every(({ reference_ids }) => reference_ids.join() === 'a2'));
  // The digest is of the decoded bytes and not of the data URL's text.
  assert.equal(image_analysis?.inventory[0]?.sha256, bytesDigest(png('front')));

  const other = await propose({ scope: 'title', previous: plan });
  assert.deepEqual(Object.keys(other.plan), ['title']);
  // The title in the previous plan counts as known, so asking anew must bring another one.
  assert.notEqual(other.plan.title, title);
  // Even a name of two characters without facts has to fill 30.
  const short = await propose({ scope: 'title', name: '水杯', facts: [] });
  assert.equal([...(short.plan.title ?? '')].length, 30);
  // One SKU with a second value is enough for spec2. The third name on offer stays unused, as
  // there are two dimensions.
  const names = await propose({ scope: 'spec_names', previous: plan });
  assert.deepEqual(names.plan.spec_names, [
    { dimension: 'spec1', name: '颜色分类' },
    { dimension: 'spec2', name: '规格' },
  ]);
  // The context still says “full” here, so this shows that the order's scope wins.
  assert.deepEqual(Object.keys((await propose({}, 'sku_copy')).plan), ['sku_copy']);

  // Saving the same form still makes a new revision, so the one that propose sends is now out of
  // date.
  await sidecar.invoke('builder.save', { id, revision, form: draft.form });
  await assert.rejects(propose(), { message: '资料版本冲突，请重新打开当前任务' });
});

interface ToldProduct {
  name: string;
  facts: Record<string, string>;
  skus?: string[];
  content?: string;
}

test('the texts say what is true of the whole product, and what the seller wants to read', async t => {
  const { sidecar, draft } = await withDraft(t);
  const { id, revision } = draft;
  // Turns the short notation into confirmed facts, with the name as f0, and one SKU for each text.
  // Without photos no image analysis is made. The length of the title is checked here for every
  // product.
  const write = async ({ name, facts, skus = ['款式一'], content = '' }: ToldProduct) => {
    const told = Object.entries({ 商品名称: name, ...facts }).map(([field, value], index): ProductFact => {
      return { id: `f${index}`, field, value, source: '', status: 'confirmed' };
    });
    const named = skus.map((value1, index) => sku(`s${index}`, { value1 }));
    const context: PlanContext = { ...CONTEXT, name, facts: told, skus: named, image_references: [] };
    const { plan } = await sidecar.invoke('builder.sop_plan', { id, revision, content, context });
    const { title = '', description = '', selling_points = [], audiences = [] } = plan;
    assert.equal([...title].length, 30, title);
    const listed = (texts: string[]) => texts.join(' | ');
    return {
      title,
      description,
      points: listed(selling_points.map(({ text }) => text)),
      audiences: listed(audiences.map(({ description }) => description)),
    };
  };

  // One SKU has no lid, so the glass lid is not true of the whole product and must stay out of the
  // selling points. The care advice belongs at the end of the description.
  const wok = await write({
    name: '老式铁锅',
    facts: {
      材质: '熟铁锅身、榉木手柄、钢化玻璃盖',
      适用场景: '爆炒、煎蛋、炖菜',
      注意事项: '用完要擦干；不要放洗碗机',
      开锅法: '小火烧热，抹一层油',
    },
    skus: ['30cm 无盖', '32cm 带盖'],
  });
  assert.match(wok.title, /^老式铁锅榉木手柄爆炒煎蛋炖菜/);
  assert.equal(wok.points, '材质：熟铁锅身、榉木手柄 | 爆炒、煎蛋、炖菜都合适');
  assert.match(wok.description, /。爆炒、煎蛋、炖菜都用得上。使用时请留意：用完要擦干；不要放洗碗机。$/);

  // Mixes usable facts with sales talk, warnings, a colour and a part that only the set has. The
  // last three fields have names that no fixed list of fields would foresee.
  const soak = await write({
    name: '艾草泡脚包',
    facts: {
      特点: '独立包装，热卖爆款',
      适用人群: '上班族、久站的人',
      禁忌: '孕妇慎用',
      颜色: '红色',
      不适用: '饮酒后、空腹时',
      泡脚桶: '只有套装有',
      千万别: '边泡边睡觉，泡完吹冷风',
    },
  });
  assert.match(soak.title, /^独立包装艾草泡脚包上班族/);
  assert.doesNotMatch(Object.values(soak).join(), /热卖|爆款/);
  // Leaves out the description on purpose, since warnings belong there, as the next check shows.
  assert.doesNotMatch(soak.title + soak.points, /孕妇|红色|饮酒|空腹|只有|睡觉|冷风/);
  assert.match(soak.description, /请留意：.*不适用：饮酒后、空腹时；千万别：边泡边睡觉，泡完吹冷风。$/);
  assert.equal(soak.audiences, '上班族、久站的人');

  // Free text mixes a selling point with trade terms and a warning. Only its first sentence may
  // become a point, and the supplier may not appear in any text.
  const basin = await write({
    name: '搪瓷汤盆',
    facts: {
      材质: '搪瓷',
      供应商: '义乌小王',
      商品资料: '可以直接放燃气灶上加热。一件代发，联系微信。不能进微波炉。',
    },
  });
  assert.doesNotMatch(Object.values(basin).join(), /小王/);
  assert.equal(basin.points, '可以直接放燃气灶上加热 | 材质：搪瓷');

  // The verb 吸附 stands only before the first item of the list. Taken alone, 霉菌 would say that the
  // product has mould.
  const liner = await write({ name: '鞋柜竹炭包', facts: { 特点: '吸附异味、霉菌、加厚防漏' } });
  assert.match(liner.title, /吸附异味.*加厚防漏|加厚防漏.*吸附异味/);
  assert.doesNotMatch(liner.title, /霉菌/);

  const box: ToldProduct = {
    name: '玻璃饭盒',
    facts: { 功能: '可微波加热、带餐具', 用途: '带饭、野餐' },
    skus: ['白色', '蓝色'],
  };
  // The seller's wishes come before the name and the facts. 野餐 is a confirmed use, but the wish
  // keeps it out of the title, and 送礼 also brings an audience that looks for gifts.
  const wished = await write({ ...box, content: '突出密封耐热，标题里写送礼，别写野餐' });
  assert.match(wished.title, /^密封耐热送礼玻璃饭盒/);
  assert.doesNotMatch(wished.title, /野餐/);
  assert.match(wished.description, /密封耐热/);
  assert.match(wished.audiences, /礼物/);
  // This request names nothing to stress, so the title begins with a fact again. It still has 30
  // characters, as write checks.
  assert.match((await write({ ...box, content: '重写标题，短一点' })).title, /^可微波加热玻璃饭盒/);
});

test('the end of a name tells the category, whatever stands before it', async t => {
  const { sidecar, draft } = await withDraft(t);
  const { id, revision } = draft;
  const propose = async (name: string) => {
    // Everything but the name is empty, so the category can come from nothing else.
    const context = {
      name,
      title: '',
      source: '',
      description: '',
      facts: [],
      sku: [],
      attachments: [],
      raw_source_summary: '',
      evidence_sources: [],
    };
    const order = { id, revision, context, comparator: null };
    const answer = await sidecar.invoke('builder.product_classification', order);
    return (answer as { candidates: { path: string[] }[] }).candidates.map(({ path }) => path.join('/'));
  };
  // The first words often name another product: 帐篷灯 is a lamp, 书包挂件 a pendant and 猫咪马克杯 a mug.
  // Features such as 加厚吸水 may also follow the product word.
  const cases = [
    ['折叠收纳箱', '家居日用/收纳整理/收纳箱'],
    ['帐篷灯', '户外用品/户外照明/营地灯'],
    ['书包挂件毛绒小熊', '服饰配件/发饰首饰/挂件'],
    ['牛皮帆布双肩包', '服饰配件/箱包/双肩包'],
    ['纯棉浴巾加厚吸水', '卫浴用品/浴室布艺/浴巾'],
    ['平板拖把免手洗家用', '家居日用/清洁工具/拖把'],
    ['垃圾桶带盖厨房家用', '家居日用/清洁工具/垃圾桶'],
    ['磨刀石家用菜刀开刃', '厨房用品/厨房刀剪/磨刀器'],
    ['猫碗陶瓷高脚', '宠物用品/宠物餐具/宠物碗'],
    ['猫咪马克杯', '厨房用品/水具酒具/马克杯'],
    ['苹果15手机壳磨砂防摔全包', '数码配件/手机配件/手机壳'],
  ];
  // Only the first candidate is compared, so the order of the candidates matters.
  for (const [name = '', path] of cases) assert.equal((await propose(name))[0], path, name);
  // The seller decides where the name leaves it open.
  const ofKind = async (name: string) => (await propose(name)).filter(path => path.endsWith('T恤'));
  // 男士 settles the department. Without it, the next line expects both T恤 categories among the
  // candidates.
  assert.deepEqual(await ofKind('男士T恤'), ['服饰配件/男装/T恤']);
  assert.equal((await ofKind('纯棉T恤')).length, 2);
  // Nothing is better than the category of what the product is only made for.
  assert.ok(!(await propose('行李箱保护套')).some(path => path.endsWith('行李箱')));
});
