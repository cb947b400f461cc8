/*
 * Runs the builder commands against a sidecar with a fresh draft in each test, and follows that
 * draft through saving, checking, committing, authorizing and copying. Most steps depend on the
 * one before: a save needs the current revision, and a commit needs the revision, form and assets
 * that were approved. A script file in the sidecar's folder sets the clock and makes a command
 * stop half-way. One test writes to the database directly, to store forms that the save command
 * refuses.
 */
import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type DraftForm, targetStores } from '../../contract/listings/drafts.ts';
import { confirm } from '../../contract/skus/sop-sku-limits.ts';
import { openRecords } from '../database.ts';
import { writeScript } from '../test-process.ts';
import { saveDraft } from './records.ts';
import { FORM, imagesOf, png, STORES, sku, TODAY, withDraft } from './test-draft.ts';

test('a draft becomes exactly one product record, also after an interrupted commit, and only with the approved content', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  // own_key is no field that the page knows. It has to come back from the save as it was, with the
  // null and the empty text inside it.
  const form = { ...FORM, store_id: STORES[0], own_key: { kept: [null, ''] } };
  const saved = await sidecar.invoke('builder.save', { id, revision: draft.revision, form });
  assert.deepEqual(saved.form, form);
  await assert.rejects(sidecar.invoke('builder.save', { id, revision: draft.revision, form: {} }), {
    message: '资料版本冲突，请重新打开当前任务',
  });
  assert.equal((await sidecar.invoke('builder.check', { id })).ok, true);

  const approved = { id, revision: saved.revision, approved_form: form, approved_assets: saved.assets };
  // Each request differs from the approved one in a single part: an older revision, another title,
  // or one image fewer. All three must be refused, which leaves the draft in 'editing', so
  // authorizing it is refused too.
  const others = [
    { ...approved, revision: draft.revision },
    { ...approved, approved_form: { ...form, title: '另一个标题' } },
    { ...approved, approved_assets: saved.assets.slice(1) },
  ];
  for (const other of others) await assert.rejects(sidecar.invoke('builder.sop_commit', other));
  await assert.rejects(sidecar.invoke('builder.authorize', { id }));

  // With 'half', the command does only its first part and then fails with this message. The
  // product id, code and task number are stored by then, but the draft is still 'syncing'.
  writeScript(root, { rules: [{ type: 'builder.sop_commit', do: 'half', message: '连接中断' }] });
  await assert.rejects(sidecar.invoke('builder.sop_commit', approved), { message: '连接中断' });
  const stopped = await sidecar.invoke('builder.get', { id });
  assert.deepEqual([stopped.state, stopped.phase], ['syncing', 'syncing']);
  await assert.rejects(sidecar.invoke('builder.save', { id, revision: stopped.revision, form }), {
    message: '记录已提交，不能修改',
  });

  // The publish date has passed, and can't be changed any more.
  writeScript(root, { now: '2026-03-09T12:00:00Z' });
  assert.equal((await sidecar.invoke('builder.check', { id })).ok, true);
  // The same approval is sent again. The first half finds the draft in 'syncing' and passes it on,
  // and the second half moves it to 'created'.
  const created = await sidecar.invoke('builder.sop_commit', approved);
  assert.equal(created.state, 'created');
  assert.match(created.code, /^[A-Za-z\d-]+$/);
  // Without this, the comparison below would also pass if both sides had no product id at all.
  assert.ok(stopped.steps?.product?.id);
  assert.deepEqual(
    [created.steps, created.code, created.task_record?.任务编号],
    [stopped.steps, stopped.code, stopped.task_record?.任务编号],
  );
  // A commit of a product that is already created changes nothing and answers with the same draft.
  assert.deepEqual(await sidecar.invoke('builder.commit', { id }), created);
  const record_id = created.steps?.product?.id ?? '';
  // It can't be replaced in the original any more.
  rmSync(join(root, 'runtime/task-builder', id, created.assets[0]?.file ?? ''));
  const copy = await sidecar.invoke('builder.get', await sidecar.invoke('builder.copy_task', { record_id }));
  // Its stores will get the product from the record. Another one there would be a duplicate.
  assert.deepEqual([copy.form.title, targetStores(copy.form)], [form.title, []]);
  // The first image has lost its file and arrives as 'unused', so the copy still opens, and the
  // second keeps its category.
  assert.deepEqual(
    copy.assets.map(({ category }) => category),
    ['unused', 'sku'],
  );
  await assert.rejects(sidecar.invoke('builder.copy_task', { record_id: 'gone' }), /不能复制/);

  assert.equal((await sidecar.invoke('builder.authorize', { id })).state, 'ready');
  const { tasks } = await sidecar.invoke('tasks.sync', { publish_date: TODAY, product_code: created.code });
  // A task key joins the product id and the store id, so there is exactly one task for each store,
  // in the order of STORES.
  assert.deepEqual(
    tasks.map(({ task_key }) => task_key),
    STORES.map(store => `${created.steps?.product?.id}:${store}`),
  );
});

test('a check names every fault in the words of the page, and only warnings can be approved', async t => {
  const { sidecar, id, draft } = await withDraft(t);
  let { revision } = draft;
  // Each change is laid over FORM by itself, followed by the errors and then the warnings that it
  // must cause; left-out warnings mean none. The order of the texts counts: without stores and
  // title, the store fault comes first. Equal texts are listed once, so “红” and “红 ” give one line
  // although both SKUs are at fault. Stock 0 is an error in the SKU itself, but not as the value
  // of a single store.
  const cases: [change: Partial<DraftForm>, errors: string[], warnings?: string[]][] = [
    [{}, []],
    [{ title: ' ' }, ['商品标题：没有填写']],
    [{ store_ids: [], title: '' }, ['目标店铺：没有选择', '商品标题：没有填写']],
    [{ store_ids: ['recstore01', 'recstore06'] }, ['店铺“山野户外装备店”：已停用']],
    [{ publish_date: '' }, ['发布日期：没有填写']],
    [{ publish_date: '2026-03-01' }, ['发布日期：2026-03-01 已经过去']],
    [{ category3: '' }, ['还没有选择三级类目']],
    [{ category3: '置物架' }, ['商品类目：没有“家居日用 → 收纳整理 → 置物架”']],
    [{ attributes: [{ name: '材质', value: '' }] }, ['属性“材质”：必填，没有填写']],
    [
      {
        qualifications: [
          { name: '质检报告', image: 'img0001' },
          { name: '授权书', image: 'gone' },
          { name: '', image: '' },
        ],
      },
      ['资质“授权书”：没有可用的图片'],
    ],
    [{ skus: [] }, ['SKU：没有填写']],
    [
      { skus: [sku('红', { value1: '', price: 0, stock: 1.5, image: 'gone' })] },
      [
        '第 1 个SKU“默认规格”：规格一没有填写',
        '第 1 个SKU“默认规格”：价格必须大于0，最多两位小数',
        '第 1 个SKU“默认规格”：库存必须是整数，不能小于 0',
        '第 1 个SKU“默认规格”：缺少对应图片',
      ],
    ],
    [
      { skus: [sku('红', { value1: '红😀' }), sku('蓝', { value1: '大'.repeat(31) })] },
      ['SKU“红😀”：规格一有表情符号', `SKU“${'大'.repeat(31)}”：规格一超过 30 个字`],
    ],
    [
      { skus: Array.from({ length: 101 }, (_, index) => sku(`${index}`)) },
      ['SKU：最多 100 个，现在有 101 个'],
    ],
    [{ skus: [sku('红'), sku('蓝', { value1: '红 ' })] }, ['SKU“红”：规格组合重复']],
    [{ skus: [sku('红', { stock: 0 })] }, ['SKU“红”：库存是 0，请补库存或移除']],
    [{ store_overrides: { recstore02: { 红: { stock: 0 } } } }, []],
    [{ spec1: '', skus: [sku('红', { value1: '' })] }, []],
    [{ spec1: '', skus: [sku('红'), sku('蓝')] }, ['规格一名称：没有选择']],
    [
      { skus: [sku('红', { code: 'A', price: 2.5 }), sku('蓝', { code: 'A' })] },
      [],
      ['SKU编码“A”：重复用于“红”、“蓝”', 'SKU“红”：价格 2.50 元，低于 3 元，请核对'],
    ],
    [
      { store_overrides: { recstore02: { 红: { price: 0 } } } },
      ['SKU“红”在“小满厨房生活馆”：价格必须大于0，最多两位小数'],
    ],
  ];
  for (const [change, errors, warnings = []] of cases) {
    // Every save raises the revision, so the next case has to continue with the one returned here.
    ({ revision } = await sidecar.invoke('builder.save', { id, revision, form: { ...FORM, ...change } }));
    const check = await sidecar.invoke('builder.check', { id });
    assert.deepEqual([check.errors, check.warnings], [errors, warnings]);
    // A warning alone also keeps ok at false, but asks for confirmation: the price of 2.50 gives
    // false and true here, and ok becomes true with the approvals below.
    assert.deepEqual([check.ok, check.requires_confirmation], [!errors[0] && !warnings[0], !!warnings[0]]);

    const approvals = { approve_duplicates: true, approve_low_prices: true };
    const approved = await sidecar.invoke('builder.check', { id, ...approvals });
    // The approvals remove the warnings and leave every error in place.
    assert.deepEqual([approved.ok, approved.errors, approved.warnings], [!errors[0], errors, []]);
  }

  const skus = [sku('红', { code: '' }), sku('蓝', { code: '' })];
  ({ revision } = await sidecar.invoke('builder.save', { id, revision, form: { ...FORM, skus } }));
  // The check writes the missing SKU codes into the stored draft: the product code followed by the
  // position of the SKU, counted from 1.
  await sidecar.invoke('builder.check', { id });
  const { form } = await sidecar.invoke('builder.get', { id });
  assert.deepEqual(
    form.skus?.map(({ code }) => code),
    ['SP-0001-1', 'SP-0001-2'],
  );
  // The page continues with the revision that it had before the check.
  await sidecar.invoke('builder.save', { id, revision, form });
});

test('a form that no page could show is refused, and one that was stored earlier still opens', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  // The third item is what is left of the value when the draft is opened. Only the unusable part
  // goes: the second qualification loses its image 5 but keeps its name, and null disappears.
  // Without a third item, the whole field is dropped.
  const cases: [field: string, value: unknown, usable?: unknown][] = [
    ['title', { text: '置物架' }],
    ['qualifications', '质检报告'],
    ['qualifications', [null, { name: '质检报告', image: 5 }], [{ name: '质检报告' }]],
    ['skus', [sku('红'), { ...sku('蓝'), price: '19.9' }], [sku('红'), { ...sku('蓝'), price: undefined }]],
    ['store_overrides', { recstore01: { 红: { price: '9' } } }, { recstore01: { 红: {} } }],
    ['own_key', nested(200)],
  ];
  const records = await openRecords(join(root, 'runtime/app.db'));
  for (const [field, value, usable] of cases) {
    const form = { ...FORM, attributes: null, [field]: value } as unknown as DraftForm;
    await assert.rejects(sidecar.invoke('builder.save', { id, revision: draft.revision, form }), {
      code: 'invalid_payload',
    });
    // Goes past the save command, which has just refused this form, to get it into the database
    // that the sidecar reads.
    saveDraft(records, { ...draft, form });
    const opened = await sidecar.invoke('builder.get', { id });
    const { attributes: _, ...others } = FORM;
    // The round trip through JSON removes keys that are undefined, such as the price of “蓝”. The
    // strict comparison would otherwise tell them from missing keys.
    assert.deepEqual(opened.form, JSON.parse(JSON.stringify({ ...others, [field]: usable })), field);
    // There is no expected result: the check only has to get through such a form without throwing.
    await sidecar.invoke('builder.check', { id });
  }
  records.close();
});

test('a copy is a separate product, with its own images and SKUs', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  // The three codes test which ones a copy may keep. An empty one is filled by the check,
  // 草稿-SP-0001-03 contains the draft's own product code, and both come out empty. SP-00012 merely
  // begins with the same characters and has to stay.
  const form = {
    ...FORM,
    store_overrides: { recstore01: { 红: { price: 9 } } },
    sku_text_rules: confirm(
      { store_id: '店', category1: '家居', category2: '杯子', spec1: '颜色', skus: [sku('红')] },
      { limits: { value1: { max: 20, method: 'unicode', evidence: '店铺后台' } } },
    ),
    skus: [sku('红', { code: '' }), sku('蓝', { code: 'SP-00012' }), sku('绿', { code: '草稿-SP-0001-03' })],
  };
  await sidecar.invoke('builder.save', { id, revision: draft.revision, form });
  await sidecar.invoke('builder.check', { id });
  const copy = await sidecar.invoke('builder.create', { copy_id: id });
  // The original goes before the copy's images are read, so the copy can't pass by sharing its
  // files.
  await sidecar.invoke('builder.delete', { id });
  await assert.rejects(sidecar.invoke('builder.get', { id }), { message: '填写记录不存在' });

  const [red] = copy.form.skus ?? [];
  assert.notEqual(red?.id, '红');
  assert.deepEqual([red?.value1, red?.image], ['红', 'img0002']);
  // The confirmed texts refer to SKUs by id, so they have to follow the SKU to its new id.
  assert.deepEqual(copy.form.sku_text_rules?.applied_values, [{ id: red?.id, value1: '红', value2: '' }]);
  assert.deepEqual(
    copy.form.skus?.map(({ code }) => code),
    ['', 'SP-00012', ''],
  );
  assert.deepEqual([copy.form.publish_date, copy.form.store_overrides], ['', {}]);
  assert.deepEqual(imagesOf(root, copy), [png('main'), png('sku')]);
  const listed = await sidecar.invoke('builder.list');
  assert.deepEqual(
    listed.map(({ id, title, code, state }) => [id, title, code, state]),
    [[copy.id, FORM.title, copy.code, 'editing']],
  );
});

/**
 * Builds objects inside each other: nested(2) is { inner: { inner: {} } }.
 */
function nested(levels: number): object {
  return levels === 0 ? {} : { inner: nested(levels - 1) };
}
