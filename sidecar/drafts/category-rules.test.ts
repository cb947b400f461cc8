/*
 * Sends commands to a sidecar started for the test and checks what a store and a category demand
 * of a draft: required attributes, the marketplace's own rules, certificates, and values filled in
 * from facts. Most tests start from the same three-level category and vary one thing at a time,
 * such as the store, the clock or a category name. Stores and the time come from fixture files
 * under the test's root, so expected dates and messages can be exact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlatformRules } from '../../contract/listings/category-rules.ts';
import { startSidecar, testRoot, writeIn, writeScript } from '../test-process.ts';
import { FORM, withDraft } from './test-draft.ts';

const CATEGORIES = ['家居日用', '收纳整理', '收纳箱'];

test('a store may require more attributes than the others, and only its own check shows this', async t => {
  const { sidecar, id, draft } = await withDraft(t);
  const required = async (store_id: string) => {
    const { fields } = await sidecar.invoke('builder.category_attributes', {
      store_id,
      categories: CATEGORIES,
    });
    // The order is kept, so the checks below also fix where a store's own demands appear.
    return fields.filter(field => field.required).map(({ name }) => name);
  };
  assert.deepEqual(await required('recstore01'), ['材质']);
  // 产地 is an optional marketplace attribute that this store makes required. 执行标准 is none of the
  // marketplace's, so it is added at the end.
  assert.deepEqual(await required('recstore03'), ['材质', '产地', '执行标准']);

  let { revision } = draft;
  const check = async (store_ids: string[], attributes = FORM.attributes) => {
    const form = { ...FORM, store_ids, attributes };
    // Each save sends the revision that the last one returned, so the three checks work on one
    // draft in turn.
    ({ revision } = await sidecar.invoke('builder.save', { id, revision, form }));
    const { errors, store_reviews } = await sidecar.invoke('builder.check', { id });
    // The counts stand in the order of `store_ids`, so [0, 2] means that the first store blocks
    // nothing and the second has two items.
    return [errors, store_reviews.map(review => review.blocking_items.length)];
  };
  assert.deepEqual(await check(['recstore01', 'recstore03']), [
    [
      '属性“产地”：必填，没有填写（“云栖收纳专营店”要求）',
      '属性“执行标准”：必填，没有填写（“云栖收纳专营店”要求）',
    ],
    [0, 2],
  ]);
  // 材质 is missing for both stores. The errors name it once and without a store, but it counts in
  // each review: 1, and 1 + 2 = 3.
  assert.deepEqual(await check(['recstore01', 'recstore03'], []), [
    [
      '属性“材质”：必填，没有填写',
      '属性“产地”：必填，没有填写（“云栖收纳专营店”要求）',
      '属性“执行标准”：必填，没有填写（“云栖收纳专营店”要求）',
    ],
    [1, 3],
  ]);
  const complete = [
    { name: '材质', value: '塑料' },
    { name: '产地', value: '浙江' },
    { name: '执行标准', value: 'GB/T 1234' },
  ];
  assert.deepEqual(await check(['recstore01', 'recstore03'], complete), [[], [0, 0]]);
});

test("the marketplace's rules are valid for a day, for one store and one category", async t => {
  const root = testRoot();
  writeScript(root, { now: '2026-03-02T12:00:00Z' });
  const sidecar = startSidecar(t, root);
  const known = { store_id: 'recstore01', categories: CATEGORIES };
  // Asks without `read_platform`, so it shows whether rules from an earlier read still apply and
  // doesn't cause a new read.
  const isPlatform = async (request: typeof known) =>
    (await sidecar.invoke('builder.category_attributes', request)).platform === true;
  assert.equal(await isPlatform(known), false);

  const read = { read_platform: true, force_refresh: true };
  // The category was moved after the draft was filled in.
  const moved = { ...known, categories: ['家居日用', '清洁工具', '收纳箱'] };
  const rules = (await sidecar.invoke('builder.category_attributes', { ...moved, ...read })) as PlatformRules;
  // `category` repeats the path that was asked for, and `category_path` is where the category is
  // now. The next check finds the rules under the current path.
  assert.deepEqual([rules.category, rules.category_path], [moved.categories, CATEGORIES]);
  // The expiry is in seconds, while `Date.parse` gives milliseconds.
  assert.equal(rules.expires_at, Date.parse('2026-03-03T12:00:00Z') / 1000);
  assert.equal(await isPlatform(known), true);
  assert.equal(await isPlatform({ ...known, store_id: 'recstore02' }), false);
  // Exactly the moment of expiry, which already counts as expired. The running sidecar takes the
  // new time without a restart.
  writeScript(root, { now: '2026-03-03T12:00:00Z' });
  assert.equal(await isPlatform(known), false);

  // Each case spoils one part of a valid request: a store that isn't listed, a third level left
  // empty, and a third level that doesn't exist.
  const refused: [request: Partial<typeof known>, message: RegExp][] = [
    [{ store_id: 'gone' }, /已不在店铺列表/],
    [{ categories: ['家居日用', '收纳整理', ''] }, /请先选择到第三级类目/],
    [{ categories: ['家居日用', '收纳整理', '没有的'] }, /平台没有类目“家居日用 → 收纳整理 → 没有的”/],
  ];
  for (const [request, message] of refused)
    await assert.rejects(
      sidecar.invoke('builder.category_attributes', { ...known, ...request, ...read }),
      message,
    );
});

test("a store's page for new products shows which certificates the store has to upload", async t => {
  const root = testRoot();
  // The three values of the column are the three cases: empty, present and missing.
  const stores = ['', '有', '缺'].map((资质, index) => {
    return { record_id: `rec${index}`, name: '暖屿', fields: { 资质 }, logged_in: null };
  });
  writeIn(root, 'runtime/sidecar-fixtures/stores.json', stores);
  const sidecar = startSidecar(t, root);
  const observe = (request: object = {}) =>
    sidecar.invoke('builder.sop_store_options', { store_id: 'rec0', categories: CATEGORIES, ...request });
  const certificates = [];
  for (const { record_id: store_id } of stores) {
    const { qualification } = await observe({ store_id });
    // Only the last control of the page is compared.
    certificates.push(qualification?.controls.map(({ required, satisfied }) => [required, satisfied]).at(-1));
  }
  // With an empty column nothing is required, and that counts as satisfied. 缺 is the one case that
  // is required but not satisfied.
  assert.deepEqual(certificates, [
    [false, true],
    [true, true],
    [true, false],
  ]);

  // Built from the page that the sidecar itself reports, so it is an address of the right page
  // with a parameter added. It has to come back unchanged in both places.
  const editor_url = `${(await observe()).page_url}?goods_id=1`;
  const { page_url, qualification } = await observe({ editor_url });
  assert.deepEqual([page_url, qualification?.page_url], [editor_url, editor_url]);
  await assert.rejects(observe({ editor_url: 'https://example.com/goods/goods_add/index' }), /发布新商品/);
  await assert.rejects(observe({ categories: ['家居日用', '收纳整理', '没有的'] }), /平台没有类目/);
});

test('before store and category are chosen there are no rules, but also no error', async t => {
  const sidecar = startSidecar(t, testRoot());
  // The empty third name stands for a level that is not chosen yet.
  const categories = ['家居日用', '收纳整理', ''];
  const schema = await sidecar.invoke('builder.category_attributes', { store_id: '', categories });
  assert.deepEqual([schema.fields.length, schema.warnings.length], [0, 0]);
  const early = await sidecar.invoke('builder.spec_options', { store_id: '', categories });
  assert.deepEqual([early.complete, early.names], [false, []]);
  const chosen = { store_id: 'recstore01', categories: CATEGORIES };
  assert.equal((await sidecar.invoke('builder.spec_options', chosen)).complete, true);

  // A plan has no store yet, but brings the attributes of its source product. 容量 is unknown to the
  // marketplace and becomes a field that offers the source's value. 材质 exists already and must not
  // appear twice.
  const planned = await sidecar.invoke('builder.category_attributes', {
    categories: CATEGORIES,
    product_plan: true,
    read_platform: false,
    source_goods_id: '1',
    source_attributes: [
      { name: '材质', value: '塑料' },
      { name: '容量', value: '60升' },
    ],
  });
  assert.deepEqual(planned.fields.find(({ name }) => name === '容量')?.options, ['60升']);
  assert.equal(planned.fields.filter(({ name }) => name === '材质').length, 1);
});

test('attributes are filled in from facts of the same name, with values that the marketplace takes', async t => {
  const { sidecar, id, draft } = await withDraft(t);
  const store_id = 'recstore01';
  const { fields } = await sidecar.invoke('builder.category_attributes', {
    store_id,
    categories: CATEGORIES,
  });
  const fill = async (facts: Record<string, string>) => {
    // The ids follow the order of the facts, so "f1" is the second one.
    const evidence = Object.entries(facts).map(([field, value], index) => {
      return { id: `f${index}`, field, value, confirmed: true } as const;
    });
    const context = { store_id, category: CATEGORIES, fields, evidence, refill: false };
    const { revision } = draft;
    const answer = await sidecar.invoke('builder.sop_attribute_fill', { id, revision, context });
    return answer.suggestions.map(({ name, value, evidence_id }) => [name, value, evidence_id]);
  };
  // No field is called 颜色, so f0 yields nothing. 产地 has no complete list of options and takes the
  // fact as it is.
  assert.deepEqual(await fill({ 颜色: '白色', 材质: '玻璃', 产地: '江苏' }), [
    ['材质', '玻璃', 'f1'],
    ['产地', '江苏', 'f2'],
  ]);
  // 材质 takes only its own options, so each fact has to be mapped to one. Looking for an option's
  // name inside the fact isn't enough: 玻璃纤维 contains 玻璃, yet belongs to 其他, like the unknown 月光石.
  const kinds: [material: string, option: string][] = [
    ['不锈钢杆、PP拖板', '金属'],
    ['雪纺', '布艺'],
    ['搪瓷（里面是铁）', '金属'],
    ['钢化玻璃', '玻璃'],
    ['聚丙烯', '塑料'],
    // The last word says what it is: a cloth with a coat of titanium.
    ['钛银布+镀银布', '布艺'],
    ['竹纤维', '布艺'],
    ['原生木浆', '纸质'],
    ['玻璃纤维', '其他'],
    ['月光石', '其他'],
  ];
  for (const [material, option] of kinds)
    assert.deepEqual(await fill({ 材质: material }), [['材质', option, 'f0']]);
});
