/*
 * Tests the image director through its public functions: it builds suites from small made-up
 * products and looks at the texts, roles, photos and reasons for waiting in the result. One test
 * feeds it many random products and checks rules that hold for all of them; the others use chosen
 * facts with known outcomes. Later tests alter finished images, contracts or products and expect
 * either a refusal with its own message or a consistent new image. The tests share no state that
 * changes, so they can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  CountContract,
  ImageFact,
  ImageInProduction,
  ImageSlot,
} from '../../../contract/images/planned-image.ts';
import { skuValues } from '../../../contract/products/confirmed-facts.ts';
import { says } from '../../../contract/products/fact-pieces.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import {
  build,
  type DirectorInput,
  resolveCountContract,
  validateBundle,
  validateCounts,
  validateSlot,
  withTexts,
} from './index.ts';
import { fact, photo, product, sku } from './test-suite.ts';

/**
 * The lines of a copy are joined by a backslash and the letter n, not by a real line break. The
 * filter is needed because splitting an empty copy gives one empty line.
 */
const linesOf = ({ copy }: ImageSlot) => copy.split('\\n').filter(line => line !== '');
/**
 * An image counts as finished when it waits for nothing from the seller.
 */
const finished = (images: ImageSlot[], kind: string) =>
  images.filter(slot => slot.kind === kind && !slot.needs_input);
/**
 * The cast hides a missing image, so a wrong pattern shows up as an error at the first use of the
 * result.
 */
const named = (images: ImageSlot[], id: RegExp) => images.find(slot => id.test(slot.id)) as ImageSlot;

test('whatever is known of a product, its suite is complete, valid and without twins', () => {
  // The seed is fixed, so a round that fails will fail again with the same product.
  const next = randomNumbers(20261231);
  const pick = <T>(list: T[]) => list[Math.floor(next() * list.length)] as T;
  const fields = [
    '特点',
    '用途',
    '材质',
    '尺寸',
    '规格',
    '使用步骤',
    '包装清单',
    '注意事项',
    '结构',
    '颜色',
    '状态对比',
  ];
  // Chosen to be awkward: a comma inside a number, a bare number, a denial, and a text of 45
  // characters.
  const words = [
    '防水',
    '可裁剪',
    '不留残胶',
    '厨房',
    '长3米',
    '5',
    '1,200克',
    '免安装',
    '不适用于墙纸',
    '字'.repeat(45),
  ];
  const marks = ['，', '、', '；', '。', '\n'];
  for (let round = 0; round < 150; round++) {
    // Functions, so that random numbers are drawn only for the value that is picked. The first one
    // joins one to five words from the start of the list, because `slice` drops the fraction of
    // its end.
    const values = [
      () => words.slice(0, 1 + next() * 5).join(pick(marks)),
      () => Math.floor(next() * 100),
      () => [pick(words), pick(words)],
      () => ({ odd: true }),
      () => '很长的一段说明'.repeat(300),
    ];
    // A fractional length is cut down, so there are 0 to 13 facts. A selling point below may
    // therefore refer to a fact that doesn't exist.
    const facts = Array.from({ length: next() * 14 }, (_, id) =>
      fact(`f${id}`, pick(fields), pick(values)()),
    );
    // Names can repeat or be empty, which the suite has to survive as well.
    const skus = Array.from({ length: next() * 4 }, (_, id) => sku(`s${id}`, pick(['红', '蓝', ''])));
    const selling_points = Array.from({ length: next() * 5 }, (_, id) => {
      return { id: `p${id}`, text: pick(words), fact_ids: [`f${id}`] };
    });
    // The first SKU is left out on purpose, so that it has no photo bound to it.
    const shown = photo('p', 'product_front', { sku_ids: skus.slice(1).map(({ id }) => id) });
    const sources = [photo('main', 'product_primary'), photo('part', 'product_detail'), shown];
    // Rounds 0, 3, 6 and so on go without a count contract, which makes 50 of the 150.
    const counted = round % 3 > 0;
    const input = product({
      facts,
      skus,
      selling_points,
      sources,
      ...(!counted && { count_contract: null }),
    });
    const bundle = build(input);
    const about = `round ${round}: ${JSON.stringify({ facts, selling_points }).slice(0, 1500)}`;

    assert.ok(validateBundle(bundle, input), about);
    // 23 is 10 main images and 13 detail images; each SKU adds one.
    if (counted) assert.equal(bundle.images.length, 23 + skus.length, about);
    // Selling points and SKU values may stand on an image word for word. Any other line has to be
    // borne out by a fact.
    const written = new Set([...selling_points.map(({ text }) => text), ...skus.map(skuValues)]);
    // An image may put the field in front of the value, so 材质：防水 is looked up as 防水.
    const isSaid = (line: string) =>
      facts.some(({ field, value }) => says(value, line.replace(`${field}：`, '')));
    for (const slot of bundle.images) {
      for (const line of linesOf(slot)) assert.ok(written.has(line) || isSaid(line), `${line} in ${about}`);
      // A waiting image gives its reason, and a finished one gives none.
      assert.equal(Boolean(slot.needs_input), Boolean(slot.needs_processing));
      // Catches a missing value that has slipped into a sentence, including one that left its
      // quotation marks empty.
      assert.doesNotMatch(JSON.stringify(slot), /undefined|“”|NaN/);
    }
    // Twins are sought across the whole suite: the same visual goal with the same main photo may
    // not occur twice. Waiting images are left out.
    const pictures = bundle.images
      .filter(({ needs_input }) => counted && !needs_input)
      .map(({ recipe }) => `${recipe?.design?.visual_goal} ${recipe?.primary_asset_id}`);
    assert.equal(new Set(pictures).size, pictures.length, `${pictures} in ${about}`);
    // The same words on the same photo are forbidden within one kind only, as a detail image may
    // take up what a main image said.
    for (const kind of ['main', 'detail', 'sku']) {
      const looks = finished(bundle.images, kind).map(
        ({ copy, recipe }) => `${copy} ${recipe?.primary_asset_id}`,
      );
      assert.equal(new Set(looks).size, looks.length, `${kind} ${looks} in ${about}`);
    }
  }
});

test('a new product gets its standard image; each other one says what it waits for', () => {
  const { images, image_support } = build(
    product({ facts: [fact('name', '商品名称', '咖啡杯')], selling_points: [], skus: [sku('s1', '白色')] }),
  );
  // A name and one SKU are enough for three finished images: the hero, the first detail image and
  // the SKU.
  assert.deepEqual(
    images.filter(({ needs_input }) => !needs_input).map(({ id }) => id),
    ['v2-main-1-hero', 'v2-detail-1-detail', 'v2-sku-s1'],
  );
  const waiting = images.filter(({ needs_input }) => needs_input);
  // Each reason has to end in something that the seller can write. The pattern allows no second ；,
  // so one image can't list several reasons.
  for (const { needs_processing = '' } of waiting)
    assert.match(needs_processing, /^缺少[^；]+的商品事实或真实素材：再?[写上][^；]+$/);
  // The summary for the whole suite has one reason for each waiting image, none merged or lost.
  assert.equal(image_support.missing_reasons.length, waiting.length);
});

test('a name that is too long for an image stays off it', () => {
  // The name has 23 characters. The detail image is still finished, only without words.
  const name = fact('name', '商品名称', '纳米双面胶带强力无痕固定透明防水可水洗家用车用');
  const first = named(build(product({ facts: [name] })).images, /detail-1-detail/);
  assert.deepEqual([first.copy, first.needs_input], ['', undefined]);
});

test('what a selling point may retell comes last, but before any image waits', () => {
  const { images } = build(product());
  const lines = finished(images, 'main').flatMap(linesOf);
  assert.ok(lines.includes('剪多长用多长'));
  // An absent line has the index -1, so this also fails if 可随意裁剪 is dropped instead of moved back.
  assert.ok(lines.indexOf('可随意裁剪') > lines.indexOf('撕下不留残胶'), lines.join());

  const lamp = product({
    facts: [fact('f', '特点', '三档亮度，无频闪，灯臂能转')],
    selling_points: [{ id: 'p', text: '看视频不刺眼', fact_ids: ['f'] }],
  });
  const shown = finished(build(lamp).images, 'main').flatMap(linesOf);
  // Both sides are sorted, because only the set of lines matters here, not their order.
  assert.deepEqual(shown.sort(), ['三档亮度', '无频闪', '灯臂能转', '看视频不刺眼'].sort());

  // The selling point repeats half of its fact. That half may appear once, and must not use up the
  // other half.
  const facts = [fact('f', '特点', '杯口圆滑，杯底防滑')];
  const quoting = product({ facts, selling_points: [{ id: 'p', text: '杯口圆滑', fact_ids: ['f'] }] });
  const told = finished(build(quoting).images, 'main').flatMap(linesOf);
  assert.deepEqual(told, ['杯口圆滑', '杯底防滑'], 'the rest of the fact is still to be told');

  // One text holds three claims, and the forbidden word spoils only the last; the other two become
  // lines of their own.
  const joined = product({
    facts: [fact('f', '功能', '防水；防霉；顶级手感')],
    selling_points: [{ id: 'p', text: '防水；防霉；顶级手感', fact_ids: ['f'] }],
  });
  assert.deepEqual(finished(build(joined).images, 'main').flatMap(linesOf), ['防水', '防霉']);
});

test('a figure is no main reason to buy as long as there is a use', () => {
  const steamer = product({
    facts: [fact('power', '额定功率', '1200W'), fact('use', '用途', '出差')],
    selling_points: [{ id: 'p', text: '额定功率：1200W', fact_ids: ['power'] }],
  });
  const { images } = build(steamer);
  // The order counts here: the use comes first although the power is the one written as a selling
  // point.
  assert.deepEqual(finished(images, 'main').flatMap(linesOf), ['出差', '额定功率：1200W']);
});

test('a quality has a detail image of its own, and a figure only its place in the table', () => {
  // Both facts become selling points of the same form, so only their content can make the
  // difference.
  const facts = [fact('f1', '茶汤', '橙黄透亮'), fact('f2', '旋转角度', '360°')];
  const selling_points = facts.map(({ id, field, value }) => ({
    id,
    text: `${field}：${value}`,
    fact_ids: [id],
  }));
  const details = finished(build(product({ facts, selling_points })).images, 'detail');
  assert.deepEqual(details.filter(({ role }) => role === 'benefit').flatMap(linesOf), ['茶汤：橙黄透亮']);
});

test('of many steps, the main image shows the last one that is told whole', () => {
  const steps =
    '1.先充满电 2.套在头上，调松紧 3.短按开关换档 4.长按2秒关灯 5.感应款：开灯后按感应键，手在灯前10厘米内挥一下开关';
  const { images } = build(product({ facts: [fact('steps', '使用步骤', steps)], selling_points: [] }));
  // The fifth step is passed over for the fourth, and the number in front of it is gone. The 2 in
  // 长按2秒 must not be mistaken for the number of a step.
  assert.equal(named(images, /^v2-main-\d+-steps/).copy, '长按2秒关灯');
});

test('each fact is on an image that suits it', () => {
  // One fact below names this photo by its id, to see that a fact bound to a photo keeps its role.
  const inBox = photo('inside', 'product_detail');
  // The roles are listed in the order in which the suite first shows the line, main images before
  // detail images.
  const cases: [facts: ImageFact[], line: string, roles: string[]][] = [
    [[fact('f', '储存方法', '放在阴凉处')], '储存方法：放在阴凉处', ['notice']],
    [[fact('f', '适用人群', '儿童；不适合过敏体质')], '适用人群：儿童；不适合过敏体质', ['notice']],
    [[fact('f', '净含量', '118克')], '净含量：118克', ['specification']],
    [[fact('f', '功率', '250W')], '功率：250W', ['specification']],
    [[fact('f', '厚度', '3毫米')], '厚度：3毫米', ['dimensions']],
    [[fact('f', '安全提示', '远离明火')], '远离明火', ['notice']],
    [[fact('f', '不适用', '有内胎的轮胎')], '不适用：有内胎的轮胎', ['notice']],
    [[fact('f', '防水', '不防水，浴室里不要装')], '不防水，浴室里不要装', ['notice']],
    [[fact('f', '特点', '防泼水，但不可浸泡')], '防泼水，但不可浸泡', ['notice']],
    [[fact('f', '售后', '一年内免费换新')], '售后：一年内免费换新', ['package']],
    [[fact('f', '售后', '定制款不退不换')], '售后：定制款不退不换', ['notice']],
    [[fact('f', '食用方法', '泡水、煲汤、炖肉')], '煲汤', ['usage']],
    [[fact('f', '穿着场合', '上班、度假')], '度假', ['usage']],
    [[fact('f', '包装清单', '面饼4块', { structured: { asset_id: 'inside' } })], '面饼4块', ['package']],
    [[fact('f', '内容', `主机1台、充电线1根、${'很'.repeat(30)}1个`)], '主机1台', ['package']],
    [
      [fact('f', '内容简介', '两个孩子和一只狗的故事')],
      '内容简介：两个孩子和一只狗的故事',
      ['specification'],
    ],
    [[fact('f', '裙撑', '需另配')], '裙撑：需另配', ['notice']],
    [[fact('f', '特点', '无需自备工具')], '无需自备工具', ['marketing_hero', 'benefit']],
    [[fact('f', '过敏原', '含小麦、花生')], '过敏原：含小麦、花生', ['notice']],
    [[fact('f', '特点', '立体裁剪')], '立体裁剪', ['marketing_hero', 'benefit']],
    [[fact('f', '特点', '别装在屋檐下，晒不到太阳')], '别装在屋檐下，晒不到太阳', ['notice']],
    [[fact('f', '成分', '粘胶（不是棉，别搞混）')], '粘胶（不是棉，别搞混）', ['marketing_hero', 'material']],
    [[fact('f', '用法', '干用擦桌子、卸妆；湿用洗脸、敷水')], '湿用洗脸、敷水', ['usage']],
    [[fact('f', '安装方式', '免打孔')], '安装方式：免打孔', ['specification']],
    [[fact('f', '特点', '告别涂改液')], '告别涂改液', ['marketing_hero', 'benefit']],
    [[fact('f', '帽檐', '透明，不挡视线')], '帽檐：透明，不挡视线', ['specification']],
    [[fact('f', '装订', '线装，能摊平')], '装订：线装，能摊平', ['specification']],
    [[fact('f', '厂家保修', '整机一年')], '厂家保修：整机一年', ['package']],
    [[fact('f', '断了怎么办', '拍照免费补')], '断了怎么办：拍照免费补', ['package']],
    [[fact('f', 'Size', '78×42mm')], 'Size：78×42mm', ['dimensions']],
  ];
  for (const [facts, line, roles] of cases) {
    // There are no selling points, so the line can only have come from the facts of the case.
    const sources = [photo('main', 'product_primary'), inBox];
    const { images } = build(product({ facts, sources, selling_points: [] }));
    // The line has to match exactly: a shortened or divided one finds no image, and the empty list
    // of roles then fails.
    const shown = images.filter(slot => linesOf(slot).includes(line));
    assert.deepEqual([...new Set(shown.map(({ role }) => role))], roles, line);
    // None of these facts may be shown as a sequence of steps, not even those about ways of use,
    // such as 泡水、煲汤、炖肉.
    for (const { recipe } of shown) assert.notEqual(recipe?.design?.evidence_mode, 'step_sequence', line);
  }
});

test('what belongs together is shown whole or not at all', () => {
  // Size 110 gives 衣长50厘米 and 胸围70厘米, two measures that mean nothing without their size.
  const row = (size: number) => `${size}码衣长${size - 60}厘米、胸围${size - 40}厘米`;
  const shown = (field: string, value: string, role: string) => {
    const { images } = build(product({ facts: [fact('f', field, value)] }));
    const lines = (kind: string) =>
      images.filter(slot => slot.kind === kind && slot.role === role).flatMap(linesOf);
    // Gives the lines on main images, those on detail images, and all reasons for waiting joined
    // in one string.
    return [lines('main'), lines('detail'), images.map(slot => slot.needs_processing).join()] as const;
  };
  const sizes = [110, 120, 130, 140, 150].map(row);
  // Three rows fit on both kinds of image. With five, the main image shows none of them rather
  // than a part.
  const few = shown('尺码', sizes.slice(0, 3).join('；'), 'dimensions');
  assert.deepEqual(few.slice(0, 2), [sizes.slice(0, 3), sizes.slice(0, 3)]);
  const many = shown('尺码', sizes.join('；'), 'dimensions');
  assert.deepEqual(many.slice(0, 2), [[], sizes], 'too much for the small main image');
  // A ； parts the steps here, so the comma inside the first step must not split it.
  assert.deepEqual(shown('使用步骤', '加水，煮开；关火', 'steps')[1], ['加水，煮开', '关火']);
  // With commas alone each part is a step, and the field stands in front of the first one.
  const steps = ['花洒用法：拆下来', '泡1小时', '冲净'];
  assert.deepEqual(shown('花洒用法', '拆下来，泡1小时，冲净', 'steps').slice(0, 2), [steps, steps]);
  // One item is too long, so the whole list stays off: 主机1台 alone would tell the buyer that
  // nothing else is in the box.
  const [, parts, reasons] = shown('包装清单', `主机1台、${'很'.repeat(45)}1个`, 'package');
  assert.deepEqual(parts, []);
  assert.match(reasons, /“包装清单”“很+…”太长/);
});

test('images of the same text look at the product in different ways', () => {
  const { images } = build(product());
  const cameras = new Map<string, string[]>();
  // Gathers the cameras used for each copy. SKU images and images without words are left out, as
  // they have no text to share.
  for (const { kind, copy, recipe } of images)
    if (kind !== 'sku' && copy !== '')
      cameras.set(copy, [...(cameras.get(copy) ?? []), recipe?.design?.camera ?? '']);
  const twice = [...cameras.values()].filter(({ length }) => length > 1);
  // Makes sure that texts do repeat in this suite, or the loop after it would pass without
  // checking anything.
  assert.ok(twice.length > 2);
  for (const used of twice) assert.equal(new Set(used).size, used.length, used.join());
});

test("texts that would mislead or can't be read stay off the images", () => {
  // Each case has a fact, the lines that are allowed, and the reason expected when there are none.
  // The pattern /^$/ stands for no line or no reason.
  const cases: [ImageFact, RegExp, RegExp][] = [
    [
      fact('f', '用途', `挂相框，不适用于墙纸、木板，${'很'.repeat(25)}`),
      /^挂相框$|^不适用于墙纸、木板$/,
      /^$/,
    ],
    [fact('f', '规格', 5), /^$/, /只写了“5”/],
    [fact('f', '特殊用途化妆品', '否'), /^$/, /写一种“用途”/],
    [fact('f', '袖长', '短袖'), /^$/, /写一个“尺寸”/],
    [fact('f', '产品名称', '玻璃保鲜盒'), /^$/, /^$/],
    [fact('f', '一件代发', '代发价12.5/袋，满10袋发货'), /^$/, /^$/],
    [fact('f', '特点', '结实；活动价到月底；价格只要新品的三折'), /^结实$/, /^$/],
    [fact('f', '生产厂家', '某某陶瓷有限公司'), /^$/, /^$/],
    [fact('f', '材质', '棉'.repeat(2000)), /^$/, /太长/],
    [fact('f', '规格', '1,200毫升'), /^1,200毫升$/, /^$/],
    [fact('f', '使用步骤', '["擦净墙面","按压10秒"]'), /^擦净墙面$|^按压10秒$/, /^$/],
    [fact('f', '材质', '大号用的是铁', { sku_ids: ['s1'] }), /^$/, /^$/],
  ];
  for (const [known, allowed, reason] of cases) {
    // Two SKUs are needed for the last case: what holds for s1 alone must not be told of the whole
    // product.
    const { images } = build(
      product({ facts: [known], selling_points: [], skus: [sku('s1', 'a'), sku('s2', 'b')] }),
    );
    const general = images.filter(({ kind }) => kind !== 'sku');
    // Allowed lines are permitted, not demanded: a line that is missing doesn't fail here.
    for (const line of general.flatMap(linesOf)) assert.match(line, allowed);
    const reasons = general.map(({ needs_processing = '' }) => needs_processing);
    // The reason is looked for only when no line is allowed and a reason is expected. With /^$/ in
    // both places, the case checks just that the fact stays off the images.
    if (String(allowed) === '/^$/' && String(reason) !== '/^$/')
      assert.ok(
        reasons.some(text => reason.test(text)),
        `${known.value}`,
      );
  }
});

test('a forbidden word stands on no image, and only those wait that would show it', () => {
  for (const word of ['顶级', '国家级']) {
    const point = { id: 'p', text: `${word}手感`, fact_ids: ['f'] };
    // The word stands in a plain fact, in a selling point with its fact, and in the name of a SKU.
    // Each place has a reason with its own wording.
    const cases: [Partial<DirectorInput>, string][] = [
      [{ facts: [fact('f', '材质', `${word}防水，可折叠`)] }, `商品事实“材质”里有“${word}”`],
      [{ facts: [fact('f', '特点', `${word}防水，可折叠`)], selling_points: [point] }, `卖点里有“${word}”`],
      [{ skus: [sku('s1', `${word}款`)] }, `${word}款：广告法不允许把“${word}”写在图上；请修改这个SKU`],
    ];
    for (const [changes, reason] of cases) {
      const input = product({ selling_points: [], ...changes });
      const { images, ...suite } = build(input);
      // A suite with waiting images is still valid; this call throws if it isn't.
      validateBundle({ images, ...suite }, input);
      assert.ok(images.some(({ needs_processing }) => needs_processing?.includes(reason)));
      const made = images.filter(({ needs_input }) => !needs_input).map(({ copy }) => copy);
      // At least two other images must be finished, so one forbidden word can't bring the whole
      // suite to a halt.
      assert.ok(made.length > 1 && !made.join().includes(word));
      // The fact behind the selling point has a second half without the word, and that half still
      // gets told.
      if (changes.selling_points) assert.ok(made.includes('可折叠'));
      if (word !== '顶级') continue;
      // Without a count contract the reason is sought in the decisions of the director instead of
      // on the images.
      const { director } = build({ ...input, count_contract: null });
      assert.match(director.decisions.map(({ reason }) => reason).join(), /“顶级”|绝对化营销词/);
    }
  }
});

test('a selling point with a hard claim needs a fact that says so', () => {
  // Tells whether the selling point stands on an image exactly as written, given a single fact
  // with this value.
  const said = (text: string, value: string) =>
    build(
      product({ facts: [fact('f', '颜色', value)], selling_points: [{ id: 'p', text, fact_ids: ['f'] }] }),
    ).images.some(({ copy }) => copy === text);
  // 防水 can be checked, so the fact has to say it; 好看 is a matter of taste and passes without
  // support.
  assert.deepEqual(
    [said('防水耐用', '蓝色'), said('防水', '蓝色，防水'), said('好看', '蓝色')],
    [false, true, true],
  );
  // 不防水 contains 防水 but denies it, and 15公斤 contains the characters of 5公斤 but is another figure.
  // In the last case the figure agrees, although the fact doesn't mention 承重.
  assert.deepEqual(
    [said('防水', '不防水'), said('5公斤', '承重15公斤'), said('承重5公斤', '5公斤')],
    [false, false, true],
  );
});

test('every suite follows one photo of the whole product', () => {
  const main = photo('main', 'product_primary');
  const other = photo('other', 'product_primary');
  const ofSku = photo('s', 'product_primary', { sku_ids: ['s1'] });
  // A photo bound to a SKU can't stand for the whole product, even when it is the only one. Two
  // unbound ones leave the choice open until one is marked for planning.
  const cases = [
    [[main, ofSku], 'main'],
    [[main, other], undefined],
    [[main, { ...other, planning_primary: true }], 'other'],
    [[ofSku], undefined],
  ] as const;
  for (const [sources, anchor] of cases) {
    // A function, so that `assert.throws` can catch the refusal while the suite is being built.
    const design = () => build(product({ sources: [...sources] })).visual_dna.anchor_asset_id;
    if (anchor) assert.equal(design(), anchor);
    else assert.throws(design, /请在图片素材中选择唯一的全商品规划主锚点/);
  }
});

test('a SKU image needs one photo that shows this SKU', () => {
  // The first and the last SKU have the same value, which makes their images impossible to tell
  // apart.
  const skus = [sku('s1', '红'), sku('s2', '蓝'), sku('s3', '绿'), sku('s4', '红')];
  const sources = [
    photo('main', 'product_primary'),
    photo('a', 'product_front', { sku_ids: ['s1', 's4'] }),
    photo('b', 'product_front', { sku_ids: ['s2'] }),
    photo('c', 'product_side', { sku_ids: ['s2'] }),
  ];
  const bySku = (input: DirectorInput) => build(input).images.filter(({ kind }) => kind === 'sku');
  const images = bySku(product({ skus, sources }));
  // The second has two candidates and the third has none, so neither gets a photo. The fourth does
  // have one.
  assert.deepEqual(
    images.map(({ recipe }) => recipe?.primary_asset_id),
    ['a', null, null, 'a'],
  );
  // The fourth waits in spite of its photo, because its specification equals that of the first.
  const reasons = [
    /^$/,
    /^蓝：有 2 张照片都可以作这个SKU的照片/,
    /^绿：还没有这个SKU的照片/,
    /^红：和另一个规格/,
  ];
  for (const [index, reason] of reasons.entries())
    assert.match(images[index]?.needs_processing ?? '', reason);

  // Both packs hold the same article and differ only in number. They may share one photo, as the
  // copy names the pack: 640ml / 1个装 and 640ml / 3个装.
  const packs = ['1个装', '3个装'].map((value2, index) => {
    return { ...sku(`s${index}`, '640ml'), value2, source_specification: '640ml' };
  });
  const shared = [photo('main', 'product_primary'), photo('a', 'product_front', { sku_ids: ['s0', 's1'] })];
  const input = product({ skus: packs, sources: shared });
  assert.deepEqual(
    bySku(input).map(({ copy, needs_input }) => [copy, needs_input]),
    packs.map(({ value2 }) => [`640ml / ${value2}`, undefined]),
  );
  // The validation has to accept the shared photo too, not only the build.
  assert.ok(validateBundle(build(input), input));
});

test('a design holds only for the product that it was made for', () => {
  const input = product();
  const bundle = build(input);
  const slot = named(bundle.images, /material/);
  const [skuSlot] = finished(bundle.images, 'sku') as [ImageSlot];
  const recipe = slot.recipe as NonNullable<ImageSlot['recipe']>;
  // Replaces members of the material fact and leaves the others alone. The image under test rests
  // on that fact.
  const changed = (value: unknown) => ({
    ...input,
    facts: input.facts.map(known => (known.id === 'material' ? { ...known, ...(value as object) } : known)),
  });
  // Each case changes the image or the product, not both, and expects the message that belongs to
  // this change. A refusal for another reason would fail the test.
  const cases: [ImageInProduction, DirectorInput, RegExp][] = [
    [{ ...slot, image_system_version: undefined }, input, /V2图片计划版本不一致/],
    [{ ...slot, scene_cards: [] }, input, /图片规划太旧/],
    [{ ...slot, role_label: '别的' }, input, /设计不完整/],
    [{ ...slot, copy: '别的' }, input, /文字和设计不一致/],
    [{ ...slot, width: 800 }, input, /V2构图比例与图片尺寸不一致/],
    [slot, { ...input, sources: [] }, /V2缺少当前真实商品主锚点/],
    [{ ...slot, reference_ids: ['main', 'gone'] }, input, /照片已经删除/],
    [slot, changed({ value: 'PVC' }), /事实有改动/],
    [slot, changed({ status: 'pending' }), /事实有改动/],
    [
      {
        ...slot,
        recipe: { ...recipe, design: { ...recipe.design, camera: 'other' } as typeof recipe.design },
      },
      input,
      /V2冻结设计被改变，请按当前事实自动重新规划/,
    ],
    [skuSlot, { ...input, skus: [sku('s2', '3米')] }, /SKU已经删除/],
    [skuSlot, { ...input, skus: [sku('s1', '5米')] }, /现在的规格不一致/],
    [
      skuSlot,
      { ...input, sources: input.sources?.map(({ sku_ids, ...source }) => source) },
      /V2 SKU缺少本规格真实主体绑定/,
    ],
  ];
  for (const [image, context, message] of cases) assert.throws(() => validateSlot(image, context), message);

  const [first, ...others] = bundle.images as [ImageSlot, ...ImageSlot[]];
  assert.throws(
    () => validateBundle({ ...bundle, images: others }, input),
    /数量不一致：main合同10张，实际9张/,
  );
  // Two images also fall far short of the promised number, yet the repetition is what has to be
  // reported.
  assert.throws(() => validateBundle({ ...bundle, images: [first, first] }, input), /重复/);
});

test('new texts on a designed image bring their own facts, task and directions', () => {
  const input = product();
  const { images } = build(input);
  const slot = named(images, /main-6-material/);
  // Each case gives the new lines, then the role, the facts and the picture that they should lead
  // to. Spaces around a line are trimmed, and an empty list keeps the role and its fact.
  const cases: [string[], string, string[], RegExp][] = [
    [['防水'], 'benefit', ['feature'], /防水/],
    [['剪多长用多长'], 'benefit', ['feature'], /剪刀/],
    [[' 胶带1卷 ', '清洁布1片'], 'package', ['package'], /件数/],
    [['PU胶', '挂相框'], 'material', ['use', 'material'], /用料/],
    [[], 'material', ['material'], /用料/],
  ];
  for (const [lines, role, facts, picture] of cases) {
    // The cast is checked by the next call: an undefined result would be refused there.
    const next = withTexts(slot, lines, input) as ImageSlot;
    assert.ok(validateSlot(next, input));
    assert.deepEqual(
      linesOf(next),
      lines.map(line => line.trim()),
    );
    assert.deepEqual([next.role, next.fact_ids], [role, facts]);
    const { main_decision_task, text_goal, visual_goal = '', pte } = next.recipe?.design ?? {};
    assert.match(visual_goal, picture);
    // When the new lines come from other facts, nothing about the material may linger in the task,
    // the goals or the directions.
    if (!facts.includes('material'))
      assert.doesNotMatch(JSON.stringify([main_decision_task, text_goal, visual_goal, pte]), /PU胶|材质/);
    // Scene and photos stay as they were, but the key changes, so the new image isn't taken for
    // the old one.
    assert.deepEqual([next.scene, next.reference_ids], [slot.scene, slot.reference_ids]);
    assert.notEqual(next.recipe?.instance_key, slot.recipe?.instance_key);
  }
  // Goes through an image without text: the words from before the clearing must not come back with
  // the next ones.
  const planned = withTexts(slot, ['防水'], input) as ImageSlot;
  const cleared = withTexts(planned, [], input) as ImageSlot;
  const again = withTexts(cleared, ['剪多长用多长'], input);
  assert.doesNotMatch(JSON.stringify(again?.main_decision_task), /防水/);
  // One line that no fact bears out, or one forbidden word, rejects the whole set, even beside the
  // valid PU胶.
  for (const line of ['最软的胶', '顶级']) assert.equal(withTexts(slot, ['PU胶', line], input), undefined);

  // With only two facts known, the ninth main image has nothing to show.
  const waiting = named(build(product({ facts: input.facts.slice(0, 2) })).images, /main-9-/);
  assert.ok(waiting.needs_input);
  // Strict equality: with no lines, the very same object comes back.
  assert.equal(withTexts(waiting, [], input), waiting);
  // A line that the facts bear out is enough to end the waiting.
  assert.equal(withTexts(waiting, ['长3米'], input)?.needs_input, undefined);
  // A line that is known but too long gives an image with a reason, unlike an unknown line, which
  // gives undefined.
  const long = fact('long', '材质', '棉'.repeat(45));
  const tooLong = withTexts(slot, [String(long.value)], { facts: [...input.facts, long] });
  assert.match(tooLong?.needs_processing ?? '', /太长/);
});

test('a count contract follows the SKUs only when it says so', () => {
  const skus = [sku('a', '1'), sku('b', '2')];
  // Revision 0 is given because it is falsy: it has to arrive as 0 and not turn into null.
  const source = { kind: 'confirmed_product_plan', id: 'job', revision: 0 };
  const made = resolveCountContract({ skus, source }) as CountContract;
  assert.deepEqual(made.final_delivery, { main: 10, detail: 13, sku: 2, total: 25 });
  assert.equal(made.source.revision, 0);
  // Without a contract, only the confirmed plan gets numbers; no source or another kind gives
  // null.
  assert.equal(resolveCountContract({ skus }), null);
  assert.equal(resolveCountContract({ skus, source: { kind: 'other' } }), null);

  const one = skus.slice(1);
  // The contract was made for two SKUs and is silent about following them, so having one now is an
  // error.
  assert.throws(() => resolveCountContract({ skus: one, contract: made }), /2 个SKU.*1 个/);
  // The flag lets the same contract follow: the SKU images drop from 2 to 1 and the total from 25
  // to 24.
  const following = resolveCountContract({ skus: one, contract: made, source: { current_sku: true } });
  assert.deepEqual(following?.final_delivery, { main: 10, detail: 13, sku: 1, total: 24 });
  // The digest covers the SKUs, so a contract for one can't pass for the contract for two.
  assert.notEqual(following?.source.digest, made.source.digest);

  const delivery = (changes: object) => ({ ...made, final_delivery: { ...made.final_delivery, ...changes } });
  // Three ways to be wrong: less than the least of 1, a fraction, and a total of 26 where the
  // parts make 25.
  for (const changes of [{ main: 0 }, { detail: 2.5 }, { total: 26 }])
    assert.throws(() => resolveCountContract({ skus, contract: delivery(changes) }), /图片数量有误/);

  const images = build(product({ skus })).images;
  assert.deepEqual(validateCounts(made, images), made.final_delivery);
  // The label 验收 must open the messages. An empty list of scene cards is refused like a full one.
  const wrong: [CountContract, ImageSlot[], RegExp][] = [
    [delivery({ detail: 12 }), images, /验收数量不一致：detail合同12张，实际13张/],
    [made, images.map(slot => ({ ...slot, scene_cards: [] })), /验收.*场景卡/],
    [{ ...made, production: { local_final: 1, scene_card_child: 0 } }, images, /验收/],
  ];
  for (const [contract, list, message] of wrong)
    assert.throws(() => validateCounts(contract, list, '验收'), message);
});

test('the same product gives the same suite, whatever it costs, and its style depends on the store alone', () => {
  const input = product();
  // The same SKU with another price and stock, neither of which may leave a trace in the suite.
  const dearer = product({ skus: [sku('s1', '3米', { price: 9, stock: 0 })] });
  // Digests compare the two suites whole, with all their images and decisions.
  assert.equal(canonicalDigest(build(input)), canonicalDigest(build(dearer)));
  const style = (changes: Partial<DirectorInput>) => build(product(changes)).visual_dna.id;
  // Losing all facts leaves the style as it is, while a new colour of the store changes it.
  assert.equal(style({ facts: [] }), style({}));
  assert.notEqual(style({ store_style: { colors: ['红'] } }), style({}));
});

/** The same numbers from 0 to 1 in every run. */
function randomNumbers(seed: number): () => number {
  // Belongs to the returned function, so a second generator would start its own series.
  let state = seed;
  return () => {
    state = (state * 1103515245 + 12345) % 2147483648;
    // The state stays below the divisor, so the result can be 0 but not 1. Picking from a list
    // relies on this, as 1 would point past its end.
    return state / 2147483648;
  };
}
