/*
 * Tests how a listing draft is judged before publishing and which hints the seller gets. `draft`
 * builds a complete product and a test changes a part of it, so that a new hint can be traced to
 * that change. `judge` gives the draft, stores, formal check and attribute rules to
 * `ListingCheckSections`, then hands the resulting readiness to `builderCheckHints`, so statuses
 * and hints come from the same run. The shared constants are spread into new objects and never
 * changed, so the tests don't depend on their order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AttributeDefinition } from '../listings/category-rules.ts';
import type { Draft, DraftCheck, DraftForm, DraftSku } from '../listings/drafts.ts';
import { testDraft } from '../listings/test-draft.ts';
import type { StoreRecord } from '../stores.ts';
import {
  type AttributeState,
  attributeScope,
  builderCheckHints,
  builderCheckSignature,
  builderFieldIssues,
  type CheckIssue,
  isValidPublishDate,
  ListingCheckSections,
  type ReadinessStatus,
  type SectionKey,
} from './index.ts';

/**
 * Enabled, and with all of `STORE_TERMS` filled, so `checkStores` finds nothing missing in it.
 * Tests that need a lack override single fields.
 */
const STORE: StoreRecord = {
  record_id: 's1',
  fields: {
    店铺编号: 'ST01',
    店铺后台名称: '暖屿家居',
    是否启用: '是',
    运费模板: '包邮',
    发货时效: '48小时',
  },
};
/**
 * `image` must stay the id of the `sku` asset in `draft`, or both SKUs would lack their image.
 */
const RED: DraftSku = {
  id: 'red',
  code: 'A1',
  value1: '红色',
  value2: '',
  price: 12.5,
  stock: 9,
  image: 'i3',
};
/**
 * Needs its own code and `value1`: equal ones would raise the faults for shared codes and repeated
 * specs in every test.
 */
const BLUE: DraftSku = { ...RED, id: 'blue', code: 'A2', value1: '蓝色' };
/**
 * Required and with a complete list of options: an empty value blocks the category, while 木, which
 * isn't in the list, only gives a warning.
 */
const MATERIAL: AttributeDefinition = {
  name: '材质',
  type: 'select',
  required: true,
  important: true,
  options: ['陶瓷', '玻璃'],
  options_complete: true,
  search: false,
  multiple: false,
  free: false,
};
const PASSED = { ok: true, requires_confirmation: false, errors: [], warnings: [] } as unknown as DraftCheck;

/** Nothing is missing in it. */
function draft(form: Partial<DraftForm> = {}, rest: Partial<Draft> = {}): Draft {
  const image = (id: string, category: 'main' | 'detail' | 'sku') => {
    return { id, name: `${id}.png`, category, file: `${id}.png`, sha256: '' };
  };
  // `form` is spread last, so a test's fields win over the defaults. `rest` replaces whole parts:
  // given `assets` take the place of all three images.
  return testDraft({
    form: {
      title: '马克杯',
      store_id: 's1',
      publish_date: '2030-01-02',
      category1: '家居',
      category2: '杯具',
      category3: '马克杯',
      spec1: '颜色',
      skus: [RED, BLUE],
      attributes: [{ name: '材质', value: '陶瓷' }],
      ...form,
    },
    assets: [image('i1', 'main'), image('i2', 'detail'), image('i3', 'sku')],
    ...rest,
  });
}

/**
 * The scope comes from the same draft, so these rules count for it. Rules made from a draft with
 * another category have another scope and don't.
 */
function rulesFor(item: Draft): AttributeState {
  const schema = {
    fields: [MATERIAL],
    sources: ['平台'],
    warnings: [],
    platform: true,
    platform_rules: true,
  };
  return { scope: attributeScope(item), schema };
}

/**
 * Without options, a draft is judged with a passed and current check, one good store and fitting
 * rules. Defaults replace only undefined, so a test passes null to say that there is no check or
 * that there are no rules.
 */
function judge(
  item: Draft,
  {
    check = PASSED,
    checkCurrent = true,
    stores = [STORE],
    attributeState = rulesFor(item),
  }: {
    check?: DraftCheck | null;
    checkCurrent?: boolean;
    stores?: StoreRecord[];
    attributeState?: AttributeState | null;
  } = {},
) {
  const readiness = ListingCheckSections(item, stores, { check, checkCurrent, attributeState });
  return {
    readiness,
    status: (key: SectionKey) => readiness.sections.find(section => section.key === key)?.status,
    hints: builderCheckHints(item, readiness, check, { checkCurrent }),
  };
}

test('a publish date is a day that exists', () => {
  for (const day of ['2024-02-29', ' 2024-02-29 ']) assert.ok(isValidPublishDate(day), day);
  // In turn: no leap year, a 13th month, a month of one digit, the year zero, and nothing at all.
  for (const day of ['2023-02-29', '2024-13-01', '2024-1-05', '0000-01-01', '', null])
    assert.ok(!isValidPublishDate(day), String(day));
});

test('a complete draft has nothing open, and whatever is wrong is said once, with its place', () => {
  const complete = judge(draft());
  assert.deepEqual(complete.hints, []);
  assert.equal(complete.readiness.passed, 6);

  // Both SKUs use i3, so this one change gives three hints: one for each SKU and one for the
  // materials.
  const unused = draft().assets.map(asset =>
    asset.id === 'i3' ? { ...asset, category: 'unused' as const } : asset,
  );
  const red = (patch: Partial<DraftSku>) => draft({ skus: [{ ...RED, ...patch }, BLUE] });
  const pending = { message: '平台属性与店铺类目仍待检查' };
  // Hints are listed in the order in which they must come. For the repeated specs, 蓝色 with a
  // trailing space is trimmed, so both SKUs get the key ["蓝色",""]. `builderSkuIssues` then marks
  // both, yet a single hint is expected, at the later SKU.
  const cases: [item: Draft, section: SectionKey, status: ReadinessStatus, hints: Partial<CheckIssue>[]][] = [
    [draft({ store_id: '' }), 'target', 'blocked', [{ kind: '缺失' }]],
    [draft({ publish_date: '2030-02-30' }), 'target', 'blocked', [{ kind: '缺失' }]],
    [draft({ store_ids: ['s1', 'gone'] }), 'target', 'warning', [{ kind: '建议' }]],
    [draft({ title: ' ' }), 'basic', 'blocked', [{ kind: '缺失' }]],
    [draft({}, { assets: draft().assets.slice(1) }), 'materials', 'blocked', [{ message: '缺少主图' }]],
    [draft({ category2: '' }), 'category', 'blocked', [{ message: '缺少二级类目' }]],
    [draft({ category3: '' }), 'category', 'blocked', [{ message: '还没有选择三级类目' }]],
    [draft({ attributes: [] }), 'category', 'blocked', [pending, { kind: '缺失', attribute: '材质' }]],
    [
      draft({ attributes: [{ name: '材质', value: '木' }] }),
      'category',
      'warning',
      [pending, { attribute: '材质' }],
    ],
    [draft({ skus: [] }), 'sku', 'blocked', [{ kind: '缺失' }]],
    [draft({ spec1: '' }), 'sku', 'blocked', [{ message: '规格一名称：没有选择' }]],
    [red({ value1: '' }), 'sku', 'blocked', [{ kind: '缺失', sku_id: 'red' }]],
    [red({ image: '' }), 'sku', 'blocked', [{ message: 'SKU“红色”：缺少对应图片', sku_id: 'red' }]],
    [red({ price: null }), 'sku', 'blocked', [{ kind: '缺失', sku_id: 'red' }]],
    [red({ price: 1.234 }), 'sku', 'blocked', [{ kind: '缺失', sku_id: 'red' }]],
    [red({ stock: 0 }), 'sku', 'blocked', [{ kind: '缺失', sku_id: 'red' }]],
    [red({ stock: 1.5 }), 'sku', 'blocked', [{ kind: '缺失', sku_id: 'red' }]],
    // One fault of both.
    [red({ value1: '蓝色 ' }), 'sku', 'blocked', [{ kind: '冲突', sku_id: 'blue' }]],
    [red({ value1: '红'.repeat(31) }), 'sku', 'blocked', [{ kind: '冲突', sku_id: 'red' }]],
    [red({ code: '' }), 'sku', 'ready', [{ kind: '可自动处理' }]],
    [
      draft({}, { assets: unused }),
      'sku',
      'blocked',
      [{ sku_id: 'red' }, { sku_id: 'blue' }, { target: 'materials' }],
    ],
  ];
  for (const [item, section, status, expected] of cases) {
    const judged = judge(item);
    const label = JSON.stringify(judged.hints);
    assert.equal(judged.status(section), status, label);
    // The loop below visits only the expected hints, so a surplus one would go unnoticed without
    // this.
    assert.equal(judged.hints.length, expected.length, label);
    // `hint` is spread after `target`, so a case can name another section, as the unused image
    // does with `materials`.
    for (const [index, hint] of expected.entries())
      assert.partialDeepStrictEqual(judged.hints[index], { target: section, ...hint });
  }

  // The check itself says which codes are shared, as long as it holds.
  const toConfirm = (checkCurrent: boolean) =>
    judge(red({ code: 'A2' }), { checkCurrent }).hints.filter(({ kind }) => kind === '需确认').length;
  // Both SKUs have the code A2 here, so the draft's own judgement asks twice. A current check
  // silences both.
  assert.deepEqual([toConfirm(false), toConfirm(true)], [2, 0]);
});

test('each chosen store is told what it lacks', () => {
  // The answers must follow this order of choice, not that of the store list, where s1 comes
  // first.
  const item = draft({ store_ids: ['s2', 'gone', 's1', 's3'] });
  // s2 has its values beside `record_id` instead of under `fields`. Only the two that it really
  // lacks may be reported, so both shapes must be read.
  const stores = [
    STORE,
    { record_id: 's2', 店铺后台名称: '小满', 店铺编号: 'ST02', 发货时效: '24小时' },
    { ...STORE, record_id: 's3', fields: { ...STORE.fields, 是否启用: '否' } },
  ];
  const { readiness, status } = judge(item, { stores });
  assert.deepEqual(readiness.storeChecks, [
    { id: 's2', missing: ['店铺未启用或启用状态未知', '运费模板'] },
    { id: 'gone', missing: ['店铺配置未加载'] },
    { id: 's1', missing: [] },
    { id: 's3', missing: ['店铺未启用或启用状态未知'] },
  ]);
  // s3 causes this: its state is filled in and says no. A store that isn't loaded gives only a
  // suggestion.
  assert.equal(status('target'), 'blocked');

  // An empty state is unknown, not disabled, so it warns and doesn't block.
  const unknown = { ...STORE, fields: { ...STORE.fields, 是否启用: '' } };
  assert.equal(judge(draft(), { stores: [unknown] }).status('target'), 'warning');
});

test('only a check that still holds lets a draft and its warnings pass', () => {
  // 2.99 is a valid price, but below the limit of 3, so it warns and doesn't block.
  const cheap = draft({ skus: [{ ...RED, price: 2.99 }] });
  // The warning has the very text that `builderSkuIssues` writes for this SKU, which lets the two
  // be shown as one.
  const unapproved = {
    ...PASSED,
    ok: false,
    requires_confirmation: true,
    warnings: ['SKU“红色”：价格 2.99 元，低于 3 元，请核对'],
  };
  // Errors outweigh the open confirmation: the formal section is blocked and no longer just warns.
  const failed = { ...unapproved, errors: ['商品标题：没有填写'] };
  // `ok` must be a boolean. An answer of another shape counts like no check.
  const malformed = { ...PASSED, ok: 'yes' } as unknown as DraftCheck;
  const cases: [DraftCheck | null, current: boolean, formal: ReadinessStatus, sku: ReadinessStatus][] = [
    [PASSED, true, 'passed', 'ready'],
    [{ ...PASSED, warnings: unapproved.warnings }, true, 'passed', 'ready'],
    [PASSED, false, 'expired', 'warning'],
    [unapproved, true, 'warning', 'warning'],
    [failed, true, 'blocked', 'warning'],
    [malformed, true, 'needs_check', 'warning'],
    [null, false, 'needs_check', 'warning'],
  ];
  for (const [check, checkCurrent, formal, sku] of cases) {
    const { status, hints } = judge(cheap, { check, checkCurrent });
    assert.equal(status('formal'), formal);
    assert.equal(status('sku'), sku, formal);
    const kinds = hints.filter(({ message }) => message.includes('2.99')).map(({ kind }) => kind);
    // One kind means that the price is mentioned once, though draft and check both speak of it.
    // Approval turns the warning into a suggestion.
    assert.deepEqual(kinds, [sku === 'ready' ? '建议' : '预警'], formal);
  }
});

test('what the check answers is shown once, and leads to the place that it speaks of', () => {
  // The start of a message decides, not a word within it: the third names a store but belongs to
  // the SKUs, and the fourth names a price but belongs to the store. The last fits no section and
  // stays with the formal check.
  const errors = [
    '商品标题：没有填写',
    'SKU编码重复',
    'SKU“日期章”在“暖屿店铺”：没有填写价格',
    '店铺“暖屿”的价格需要确认',
    '资质“质检报告”：没有图片',
    '属性“材质”：必填',
    '缺少主图',
    '服务繁忙',
  ];
  const check = { ...PASSED, ok: false, errors };
  // The empty title is found by the draft's own judgement too, in the same words, so eight errors
  // still give eight hints.
  const { hints, readiness } = judge(draft({ title: '' }), { check });
  assert.deepEqual(
    hints.map(({ kind, target }) => `${kind} ${target}`),
    [
      '缺失 basic',
      '冲突 sku',
      '缺失 sku',
      '预警 target',
      '缺失 qualification',
      '缺失 category',
      '缺失 materials',
      '缺失 formal',
    ],
  );
  // The last section keeps every error, also those whose hints lead elsewhere.
  assert.deepEqual(readiness.sections.at(-1)?.issues, errors);

  // The check's text differs from the draft's own, as it names the store. They are matched by the
  // attribute, and the check's text is the one that stays.
  const required = '属性“材质”：必填，没有填写（“暖屿”要求）';
  const unfilled = judge(draft({ attributes: [] }), { check: { ...PASSED, ok: false, errors: [required] } });
  assert.deepEqual(
    unfilled.hints
      .filter(({ kind }) => kind === '缺失')
      .map(({ message, attribute }) => [message, attribute]),
    [[required, '材质']],
  );
});

test('category and attributes are ready by the rules of the present store and category, or by the check', () => {
  // Another third-level category changes the scope, so these rules must count as little as null
  // does.
  const elsewhere = rulesFor(draft({ category3: '玻璃杯' }));
  for (const attributeState of [elsewhere, null]) {
    assert.equal(judge(draft(), { attributeState, checkCurrent: false }).status('category'), 'warning');
    assert.deepEqual(judge(draft(), { attributeState }).hints, []);
  }

  const { form } = draft();
  const recommendations = [{ names: ['家居', '杯具', '保温杯'], path: '', reason: '标题相近' }];
  const source = { names: [], matched_names: [], status: 'unmatched' as const, recommendations };
  const { schema } = rulesFor(draft());
  // An empty `attribute` marks an issue of the category itself, not of one of its attributes.
  assert.equal(builderFieldIssues({ form, source_category: source }, schema).issues[0]?.attribute, '');
  assert.deepEqual(
    builderFieldIssues({ form, source_category: source }, { ...schema, source_confirmed: true }).issues,
    [],
  );
  // The source's second level is 餐具 and the draft's is 杯具, so the category needs another look.
  const other = { ...source, names: ['家居', '餐具'], recommendations: [] };
  assert.equal(builderFieldIssues({ form, source_category: other }, schema).status, 'warning');

  // What the category requires is known before the marketplace's own rules are.
  const empty = { form: { ...form, attributes: [] }, source_category: null };
  assert.equal(builderFieldIssues(empty, { ...schema, platform: false }).status, 'blocked');
});

test('a required attribute is missing also before the rules of the store were read, until it is filled', () => {
  const empty = draft({ attributes: [] });
  const { scope, schema } = rulesFor(empty);
  // The scope still fits. Only the flags say that the store's rules weren't read.
  const attributeState = { scope, schema: { ...schema, platform: false, platform_rules: false } };
  const missing = (item: Draft) =>
    judge(item, { attributeState, checkCurrent: false })
      .hints.filter(({ kind }) => kind === '缺失')
      .map(({ attribute }) => attribute);
  assert.deepEqual(missing(empty), ['材质']);
  // 有 is not among the options, but any text ends the state of being missing.
  assert.deepEqual(missing(draft({ attributes: [{ name: '材质', value: '有' }] })), []);

  // One that may be empty is not missing after its value was removed.
  attributeState.schema.fields = [MATERIAL, { ...MATERIAL, name: '场景', required: false }];
  // 材质 is required, 场景 may be empty, and 自定 has no definition in the rules.
  const emptied = ['材质', '场景', '自定'].map(name => ({ name, value: '' }));
  assert.deepEqual(missing(draft({ attributes: emptied.slice(0, 2) })), ['材质']);
  // An empty attribute without a definition counts as missing, and comes before the required ones.
  assert.deepEqual(missing(draft({ attributes: emptied })), ['自定', '材质']);
});

test('a check is outdated by any change of what it judged', () => {
  const item = draft();
  const rules = rulesFor(item);
  const signature = builderCheckSignature(item, [STORE], rules);
  // The signature is a JSON text, so an equal copy gives the same one. Identity of the objects
  // plays no part.
  assert.equal(builderCheckSignature(structuredClone(item), [STORE], rules), signature);
  // One change each to the form, revision, assets, store and attribute rules. The last counts only
  // because `platform_rules` is true: otherwise the signature leaves the rules out.
  const changed = [
    builderCheckSignature(draft({ brand: '新' }), [STORE], rules),
    builderCheckSignature({ ...item, revision: 2 }, [STORE], rules),
    builderCheckSignature({ ...item, assets: [] }, [STORE], rules),
    builderCheckSignature(item, [{ ...STORE, 运费模板: '不包邮' }], rules),
    builderCheckSignature(item, [STORE], { ...rules, schema: { ...rules.schema, fields: [] } }),
  ];
  assert.ok(!changed.includes(signature));
});

test('a draft with malformed parts is judged as if they were empty', () => {
  // Has a text for a list, a null row, an object for a list and numbers for texts. Judging must
  // neither throw nor take any of it for content.
  const form = { store_ids: 's1', skus: [null, { value1: 3, price: 'x' }], attributes: {}, title: 5 };
  const item = { ...draft(), form, assets: null, source_category: { names: null }, dimension_notices: 'x' };
  const { status } = judge(item as unknown as Draft);
  assert.equal(status('sku'), 'blocked');
  assert.equal(status('materials'), 'blocked');
});
