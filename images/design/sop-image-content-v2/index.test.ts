/*
 * Tests planning, checking and changing a product's images through the functions that `index.ts`
 * exports. Most tests start from `tape`, a product that is complete enough for every type of
 * detail image, change something in it and look at the resulting texts or the refusal. The last
 * test does the same with 200 products of random and often faulty data. For these it can't know
 * the texts beforehand, so it checks that each line can be found in the data.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  ContentBundle,
  ImageFact,
  ImageSlot,
  PlanningSource,
  SellingPoint,
  StyleReferences,
} from '../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { Refusal } from '../../../platform/refusal.ts';
import {
  build,
  type ContentInput,
  edit,
  evidenceOptions,
  rebindStyles,
  styleReferences,
  validateBundle,
} from './index.ts';
import { contentType } from './one-image.ts';

function photo(
  id: string,
  role: PlanningSource['role'],
  fields: Partial<PlanningSource> = {},
): PlanningSource {
  const dimensions = { width: 800, height: 800 };
  const file = { path: `/job/${id}.jpg`, name: `${id}.jpg`, sha256: `digest of ${id}`, dimensions };
  // `fields` comes last, so a test can override anything, such as the digest.
  return { asset_id: id, id, role, confirmed: true, ...file, ...fields };
}

function fact(id: string, field: string, value: unknown, structured?: ImageFact['structured']): ImageFact {
  // Facts are confirmed unless a test changes them afterwards.
  return { id, field, value, status: 'confirmed', structured };
}

function sku(id: string, fields: Partial<DraftSku> = {}): DraftSku {
  // The id goes into the specification, so each SKU gets a row of its own: "4.5" reads “宽4.5cm
  // 6卷”.
  const source = { source_specification: `宽${id}cm`, source_quantity: 6, source_unit: '卷' };
  return { id, code: '', value1: id, value2: '', price: 9, stock: 1, image: '', ...source, ...fields };
}

function skuImage(id: string, reference_ids: string[] = []): ImageSlot {
  const size = { width: 1024, height: 1024 };
  const content = { copy: id, scene: '', fact_ids: [], reference_ids };
  // This image has no recipe, which sets it apart from the images that are planned from facts.
  return { id: `sku-${id}`, kind: 'sku', image_type: 'sku', order: 1, ...size, sku_ids: [id], ...content };
}

function styles(hero: string[] = [], detail: string[] = [], sku: string[] = []): StyleReferences {
  // The first photo becomes the main one, and an empty domain has `null`.
  const domain = (asset_ids: string[]) => ({ asset_ids, primary_asset_id: asset_ids[0] ?? null });
  return { hero: domain(hero), detail: domain(detail), sku: domain(sku) };
}

/** A tape with all that images can be made from. */
function tape(): Required<ContentInput> & { facts: ImageFact[]; selling_points: SellingPoint[] } {
  // Each call makes new objects, so tests may push to the lists and overwrite facts without
  // affecting each other. Both close-up facts point to the same photo but to different regions,
  // which is why each can have its own image.
  return {
    facts: [
      fact('name', '商品名称', '透明封箱胶带'),
      fact('use', '用途', '纸箱封口、快递打包'),
      fact('material', '材质', 'BOPP薄膜，水性胶'),
      fact('effect', '功能', '低噪音'),
      fact('edge', '商品细节', '断面整齐', { asset_id: 'close', region: [0, 0, 0.5, 0.5] }),
      fact('core', '商品细节', '加厚纸芯', { asset_id: 'close', region: [0.5, 0.5, 0.5, 0.5] }),
      fact('steps', '使用步骤', '["拉出胶带","贴住封口"]'),
      fact('package', '包装清单', ['胶带6卷', '切割器1个']),
    ],
    skus: [sku('4.5')],
    sources: [
      photo('main', 'product_primary'),
      photo('close', 'product_detail'),
      photo('of-sku', 'product_primary', { sku_ids: ['4.5'] }),
      photo('style-a', 'style_reference'),
      photo('style-b', 'style_reference'),
    ],
    selling_points: [
      { binding_id: 'p1', text: '封得牢，不翘边', fact_ids: ['material'] },
      { binding_id: 'p2', text: '低噪音', fact_ids: ['effect'] },
      { binding_id: 'p3', text: '水性胶', fact_ids: ['material'] },
    ],
    base: { images: [skuImage('4.5')] },
    style_references: styles(['style-a'], [], ['style-b']),
  };
}

function stored<T>(value: T): T {
  // Does what saving and loading would do: keys with `undefined` vanish and no object is shared
  // with the original. The check has to accept a bundle in that form.
  return JSON.parse(JSON.stringify(value));
}

function imageTexts({ images }: ContentBundle): string[] {
  return images.map(({ id, copy }) => `${id}: ${copy.replaceAll('\n', ' | ')}`);
}

test('a product gets an image for everything that its data support', () => {
  const bundle = build(tape());
  // The list also fixes how texts are split. The use “纸箱封口、快递打包” gives two images, while the
  // selling point “封得牢，不翘边” stays whole although it has a comma.
  assert.deepEqual(imageTexts(bundle), [
    'main-m2-1: 透明封箱胶带 | 纸箱封口',
    'main-m2-2: 透明封箱胶带 | 断面整齐',
    'main-m2-3: 透明封箱胶带 | 封得牢，不翘边',
    'main-m2-4: 透明封箱胶带 | 低噪音',
    'main-m2-5: 透明封箱胶带 | 水性胶',
    'detail-d1-1: 产品总览 | 透明封箱胶带',
    'detail-d2-1: 核心卖点 | 封得牢，不翘边',
    'detail-d2-2: 核心卖点 | 低噪音',
    'detail-d2-3: 核心卖点 | 水性胶',
    'detail-d3-1: 使用场景 | 纸箱封口',
    'detail-d3-2: 使用场景 | 快递打包',
    'detail-d4-1: 细节特写 | 断面整齐',
    'detail-d4-2: 细节特写 | 加厚纸芯',
    'detail-d7-1: 材质与结构 | BOPP薄膜',
    'detail-d7-2: 材质与结构 | 水性胶',
    'detail-d5-1: 规格一览 | 宽4.5cm 6卷',
    'detail-d6-1: 使用步骤 | 拉出胶带 | 贴住封口',
    'detail-d8-1: 包装售后 | 胶带6卷、切割器1个',
    'sku-4.5: 4.5',
  ]);
  // Five main images could be made, and the three that lack a distinct selling point are reported
  // instead of being filled with repetitions.
  assert.deepEqual(bundle.image_support.missing_reasons, [
    { kind: 'main', type: 'marketing', reason: 'insufficient_distinct_adopted_points', missing: 3 },
  ]);
  // The SKU image came without references. It gets the photo that names its SKU and the style
  // photo of the `sku` domain.
  assert.deepEqual(bundle.images.at(-1)?.reference_ids, ['of-sku', 'style-b']);
});

test('no image shows what is true of some SKUs only', () => {
  const data = tape();
  data.skus.push(sku('6'));
  // The fact stands first in its list, and so does the selling point based on it. If either were
  // let through, it would not be lost behind others.
  data.facts.unshift({ ...fact('liner', '材质', '红色离型纸'), sku_ids: ['6'] });
  data.selling_points.unshift({ binding_id: 'p0', text: '红色离型纸', fact_ids: ['liner'] });
  assert.doesNotMatch(imageTexts(build(data)).join(), /红色/);
  // Only SKU 6 is left now, so the same fact holds for the whole product and may be shown.
  data.skus.shift();
  assert.match(imageTexts(build(data)).join(), /材质与结构 \| 红色离型纸/);
});

test('an image is refused as soon as the product no longer supports it', () => {
  const bundle = build(tape());
  // Returns a function, so that the change is made to the fresh data of its case and not while the
  // table is built.
  const change = (id: string, fields: Partial<ImageFact>) => (data: ReturnType<typeof tape>) =>
    Object.assign(data.facts.find(fact => fact.id === id) ?? {}, fields);
  // Each case has a name, a change to the data and the expected message. The pattern `/^$/` stands
  // for no refusal at all.
  const cases: [string, (data: ReturnType<typeof tape>) => unknown, RegExp][] = [
    ['nothing has changed', () => {}, /^$/],
    ['a fact is taken back', change('use', { status: 'pending' }), /使用场景缺少确认事实：“纸箱封口”/],
    ['another name', change('name', { value: '米色封箱胶带' }), /图片规划需要更新/],
    ['another step', change('steps', { value: '["拉出胶带"]' }), /图片规划需要更新/],
    [
      'another part of the photo',
      change('edge', { structured: { asset_id: 'close' } }),
      /区域或结构化事实绑定无效/,
    ],
    [
      'a selling point in other words',
      data => (data.selling_points[0] = { ...data.selling_points[0], text: '不翘边' } as SellingPoint),
      /营销主图未引用已采用卖点：“封得牢，不翘边”/,
    ],
    ['another quantity', data => (data.skus = [sku('4.5', { source_quantity: 5 })]), /图片规划需要更新/],
    [
      'the close-up is gone',
      data => (data.sources = data.sources.filter(({ id }) => id !== 'close')),
      /产品细节图缺少真实细节来源：“断面整齐”/,
    ],
    [
      'another file under the same id',
      data => (data.sources[1] = photo('close', 'product_detail', { sha256: 'other' })),
      /真实细节素材/,
    ],
    [
      'the photo of the SKU is gone',
      data => (data.sources = data.sources.filter(({ id }) => id !== 'of-sku')),
      /未绑定同规格真实主体/,
    ],
    ['a further SKU', data => data.skus.push(sku('6')), /图片数量/],
  ];
  for (const [name, apply, expected] of cases) {
    // The bundle stays the same for all cases, and only the data beside it change. Fresh data keep
    // one case from adding to the next.
    const data = tape();
    apply(data);
    // Stays empty if nothing is thrown, so a case that expects a refusal fails when the check lets
    // the bundle pass.
    let message = '';
    try {
      validateBundle(stored(bundle), data);
    } catch (error) {
      message = (error as Error).message;
    }
    assert.match(message, expected, name);
  }
});

test('texts are only replaced by others that the product supports, and no two images show the same', () => {
  const data = tape();
  const bundle = build(data);
  const replace = (id: string, fact_id: string, text: string) => () =>
    edit(bundle, { replacements: [{ id, fact_id, text }] }, data);
  assert.throws(replace('main-m2-1', 'use', '海运打包'), /不是已确认的商品事实/);
  // The fact does offer this text, but the other D3 image shows it already. That a main image
  // shows it too is no conflict, as the planned bundle has both.
  assert.throws(replace('detail-d3-2', 'use', '纸箱封口'), /都是“纸箱封口”/);
  // For close-ups the region counts as well: both images would show the same part of the same
  // photo.
  assert.throws(replace('detail-d4-2', 'edge', '断面整齐'), /相同来源区域/);
  assert.throws(replace('detail-d5-1', 'use', '快递打包'), /请直接修改商品资料/);
  // An unknown image must end in a `Refusal` and not in a `TypeError`.
  assert.throws(replace('none', 'use', '快递打包'), Refusal);

  const edited = replace('main-m2-1', 'use', '快递打包')();
  // Comparing by index works because replacing a text leaves the order alone. Exactly one image
  // may differ.
  assert.deepEqual(
    imageTexts(edited).filter((text, index) => text !== imageTexts(bundle)[index]),
    ['main-m2-1: 透明封箱胶带 | 快递打包'],
  );

  const ids = bundle.images.filter(({ kind }) => kind !== 'sku').map(({ id }) => id);
  // Reversed, the ids of the detail images come before those of the main images. The result still
  // begins with the main images, and numbering starts at 1 again for each group.
  const reordered = edit(bundle, { image_order: ids.toReversed() }, data);
  assert.deepEqual(
    reordered.images.slice(0, 6).map(({ id, order }) => [id, order]),
    [
      ['main-m2-5', 1],
      ['main-m2-4', 2],
      ['main-m2-3', 3],
      ['main-m2-2', 4],
      ['main-m2-1', 5],
      ['detail-d8-1', 1],
    ],
  );
  assert.throws(() => edit(bundle, { image_order: ids.slice(1) }, data), /图片顺序/);
});

test('style references are style photos, each once, with the main one among them', () => {
  const { sources } = tape();
  // The parameters are `unknown` so that the cases below can pass malformed values.
  const domain = (asset_ids: unknown, primary_asset_id: unknown = null) => ({ asset_ids, primary_asset_id });
  assert.deepEqual(styleReferences(null, sources), styles());
  assert.deepEqual(styleReferences({ sku: domain(['style-a']) }, sources).sku, domain(['style-a']));
  // In turn: a list instead of an object, an unknown domain, a missing `asset_ids`, a text instead
  // of a list, a photo named twice, a photo that is no style reference, and a main photo outside
  // the list.
  for (const references of [
    [],
    { main: domain([]) },
    { hero: { ids: [] } },
    { hero: domain('style-a') },
    { hero: domain(['style-a', 'style-a']) },
    { hero: domain(['main']) },
    { hero: domain(['style-a'], 'style-b') },
  ])
    assert.throws(() => styleReferences(references, sources), Refusal, JSON.stringify(references));
});

test('whatever the data are like, the images that are planned from them pass the check, also after changes', () => {
  // The seed determines the whole product and all choices after it, so the number in an error
  // message is enough to repeat a failure.
  for (let seed = 1; seed <= 200; seed += 1) {
    const random = randomFrom(seed);
    const data = randomProduct(random);
    const bundle = stored(build(data));
    // A bundle has to pass the check, and its lines have to be found in the data. The second part
    // doesn't rely on the code under test.
    const check = (changed: ContentBundle) => {
      assert.ok(validateBundle(stored(changed), data));
      for (const image of changed.images) assertSupported(image, data);
    };
    try {
      check(bundle);
      // SKU images have no recipe and therefore no text to choose.
      const image = random.one(bundle.images.filter(({ recipe }) => recipe));
      const type = image?.recipe && contentType(image.recipe);
      const option = type && random.one(evidenceOptions(type, data));
      // Without an option the list is empty, and `edit` then only checks the unchanged bundle
      // again.
      const replacements =
        image && option ? [{ id: image.id, fact_id: option.fact_id, text: option.text }] : [];
      // An option may repeat what another image shows. That refusal is expected, and the test goes
      // on with the bundle as it was.
      const edited = unlessRepeated(() => edit(bundle, { replacements }, data)) ?? bundle;
      check(edited);
      check(
        rebindStyles(
          edited,
          styles(random.some(['style-a', 'style-b']), [], random.some(['style-b'])),
          data.sources ?? [],
        ),
      );
    } catch (error) {
      throw new Error(`seed ${seed}: ${(error as Error).message}`, { cause: error });
    }
  }
});

function unlessRepeated<T>(change: () => T): T | undefined {
  try {
    return change();
  } catch (error) {
    // Any other refusal fails here, because an offered option may only be turned down for
    // repeating something.
    assert.match((error as Error).message, /两张图片的文字都是|两张细节特写/);
  }
}

/** Each line under the headline stands in a fact, in a selling point or in a SKU. */
function assertSupported(
  { recipe, copy }: ImageSlot,
  { facts = [], selling_points = [], skus = [] }: ContentInput,
) {
  const confirmed = facts.filter(({ status }) => status === 'confirmed').map(({ value }) => value);
  // Lists appear twice, as single entries and joined with “、”, because an image may show either:
  // “胶带6卷” or “胶带6卷、切割器1个”. Pending facts are left out, so a line taken from one of them fails
  // unless something else says it too.
  const said = JSON.stringify([
    confirmed.flat(),
    confirmed.map(value => [value].flat().join('、')),
    selling_points,
  ]);
  const rows = skus.map(sku => `${sku.source_specification} ${sku.source_quantity}${sku.source_unit}`);
  // Facts may be quoted in part, so a piece of the text will do, but a SKU row must match
  // completely.
  for (const line of recipe?.text?.body.split('\n') ?? [])
    assert.ok(said.includes(line) || rows.includes(line), copy);
}

/**
 * `below` gives a whole number from 0 up to but not including the limit. `one` gives `undefined`
 * for an empty list, and `some` keeps each entry with an even chance.
 */
interface Random {
  below(limit: number): number;
  one<T>(list: T[]): T | undefined;
  some<T>(list: T[]): T[];
}

function randomFrom(seed: number): Random {
  let state = seed * 7919;
  const below = (limit: number) => {
    // The product stays below 2^53, so the remainder is exact and the sequence is the same on
    // every run. All three functions draw on this one state: an additional call anywhere shifts
    // everything that follows it.
    state = (state * 48271) % 2147483647;
    return state % limit;
  };
  return {
    below,
    // For an empty list, `|| 1` avoids a remainder by 0, which would be `NaN`. Index 0 then finds
    // nothing.
    one: list => list[below(list.length || 1)],
    some: list => list.filter(() => below(2) === 0),
  };
}

/**
 * Makes a product whose data are often incomplete or contradictory: empty and overlong texts,
 * numbers, `null`, pending facts and photos that don't exist. `build` has to cope with all of it.
 */
function randomProduct({ below, one, some }: Random): ContentInput {
  const words = [
    '防水',
    '纸箱封口',
    '低噪音，不翘边',
    ' BOPP薄膜 ',
    '',
    12,
    ['防水', '加厚'],
    '长'.repeat(2000),
    null,
  ];
  const fields = [
    '商品名称',
    '用途',
    '使用场景',
    '材质',
    '结构',
    '功能',
    '包装清单',
    '售后',
    '使用步骤',
    '商品细节',
  ];
  const regions = [undefined, null, [0, 0, 0.5, 0.5], [0.5, 0, 0.6, 1], 'left'];
  const facts = Array.from(
    { length: below(16) },
    (_, index): ImageFact => ({
      // Now and then, two facts have the same id.
      id: `f${below(30) === 0 ? 0 : index}`,
      field: one(fields) ?? '',
      value: one(words),
      status: below(6) === 0 ? 'pending' : 'confirmed',
      structured: one([
        undefined,
        null,
        { region: one(regions) },
        { asset_id: one(['close-1', 'gone']), region: one(regions) },
      ]) as ImageFact['structured'],
    }),
  );
  // Four products in five surely have a name, so that enough of them get images and the test
  // doesn't pass on empty bundles.
  if (below(5) > 0) facts.push(fact('name', '商品名称', '透明封箱胶带'));
  // The facts are picked without regard to the text, so many points are not backed by what they
  // name. Those with `p0` can also share a binding id.
  const selling_points = Array.from({ length: below(12) }, (_, index) => ({
    text: one(['防水', '低噪音', '加厚', '好用', '']) ?? '',
    fact_ids: some(facts).map(({ id }) => id),
    ...one([{}, { id: `p${index}` }, { binding_id: 'p0' }]),
  }));
  // Only the first SKU is complete. The others lack a unit, a whole quantity or a specification.
  const skus = some([
    sku('1'),
    sku('2', { source_unit: undefined }),
    sku('3', { source_quantity: 1.5 }),
    sku('4', { source_specification: undefined }),
  ]);
  // The main photo and both style photos are there for every seed, as the test binds the style
  // photos later. Close-up photos may be missing although facts refer to them.
  const sources = [
    photo('main', 'product_primary', one([{}, { planning_primary: true }])),
    photo('style-a', 'style_reference'),
    photo('style-b', 'style_reference'),
    ...some([photo('close-1', 'product_detail'), photo('close-2', 'product_detail')]),
    ...some(skus).map(({ id }) => photo(`of-${id}`, 'product_primary', { sku_ids: [id] })),
  ];
  // An image may refer to a SKU photo that was not picked above, or to the main photo.
  const images = skus.map(({ id }) => skuImage(id, one([[], [`of-${id}`], ['main']])));
  const style_references = one([null, styles(['style-a'], ['style-a', 'style-b'], ['style-b'])]);
  return { facts, selling_points, skus, sources, base: { images }, style_references };
}
