import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Draft, DraftForm, DraftSku } from '../../contract/drafts.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { startSidecar, testRoot, writeScript } from '../test-process.ts';

const TODAY = '2026-03-02';
const STORES = ['recstore01', 'recstore02'];

function png(content: string): Buffer {
  return Buffer.from(`\x89PNG\r\n\x1a\n${content}`, 'latin1');
}

function writeFiles(folder: string, files: Record<string, Buffer>): string {
  for (const [name, bytes] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), bytes);
  }
  return folder;
}

function imagesOf(root: string, { id, assets }: Draft): Buffer[] {
  return assets.map(({ file }) => readFileSync(join(root, 'runtime/task-builder', id, file)));
}

function sku(id: string, more: Partial<DraftSku> = {}): DraftSku {
  return { id, code: id, value1: id, value2: '', price: 19.9, stock: 50, image: 'img0002', ...more };
}

const FORM: DraftForm = {
  title: '免打孔厨房置物架',
  store_ids: STORES,
  publish_date: TODAY,
  category1: '家居日用',
  category2: '收纳整理',
  category3: '收纳箱',
  attributes: [{ name: '材质', value: '金属' }],
  skus: [sku('红'), sku('蓝')],
};

/** A draft that holds a main image, img0001, and a SKU's, img0002. */
async function withDraft(t: TestContext) {
  const root = testRoot();
  writeScript(root, { now: `${TODAY}T12:00:00Z` });
  const materials = writeFiles(join(root, '素材'), { '主图/1.png': png('main'), 'SKU/1.png': png('sku') });
  const sidecar = startSidecar(t, root);
  const { id } = await sidecar.invoke('builder.create', {});
  const draft = await sidecar.invoke('builder.import_folder', { id, folder: materials });
  return { root, sidecar, id, draft };
}

test('a draft becomes one product record, whatever a commit went through, and only as approved', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  const form = { ...FORM, own_key: { kept: [null, ''] } };
  const saved = await sidecar.invoke('builder.save', { id, revision: draft.revision, form });
  assert.deepEqual(saved.form, form);
  await assert.rejects(sidecar.invoke('builder.save', { id, revision: draft.revision, form: {} }), {
    message: '资料版本冲突，请重新打开当前任务',
  });
  assert.equal((await sidecar.invoke('builder.check', { id })).ok, true);

  const approved = { id, revision: saved.revision, approved_form: form, approved_assets: saved.assets };
  const others = [
    { ...approved, revision: draft.revision },
    { ...approved, approved_form: { ...form, title: '另一个标题' } },
    { ...approved, approved_assets: saved.assets.slice(1) },
  ];
  for (const other of others) await assert.rejects(sidecar.invoke('builder.sop_commit', other));
  await assert.rejects(sidecar.invoke('builder.authorize', { id }));

  writeScript(root, { rules: [{ type: 'builder.sop_commit', do: 'half', message: '连接中断' }] });
  await assert.rejects(sidecar.invoke('builder.sop_commit', approved), { message: '连接中断' });
  const stopped = await sidecar.invoke('builder.get', { id });
  assert.deepEqual([stopped.state, stopped.phase], ['syncing', 'syncing']);
  await assert.rejects(sidecar.invoke('builder.save', { id, revision: stopped.revision, form }), {
    message: '记录已提交，不能修改',
  });

  const created = await sidecar.invoke('builder.sop_commit', approved);
  assert.equal(created.state, 'created');
  assert.match(created.code, /^[A-Za-z\d-]+$/);
  assert.ok(stopped.steps?.product?.id);
  assert.deepEqual(
    [created.steps, created.code, created.task_record?.任务编号],
    [stopped.steps, stopped.code, stopped.task_record?.任务编号],
  );
  assert.deepEqual(await sidecar.invoke('builder.commit', { id }), created);

  assert.equal((await sidecar.invoke('builder.authorize', { id })).state, 'ready');
  const { tasks } = await sidecar.invoke('tasks.sync', { publish_date: TODAY, product_code: created.code });
  assert.deepEqual(
    tasks.map(({ task_key }) => task_key),
    STORES.map(store => `${created.steps?.product?.id}:${store}`),
  );
});

test('a check names every fault as the seller knows the thing, and lets only warnings be approved', async t => {
  const { sidecar, id, draft } = await withDraft(t);
  let { revision } = draft;
  const cases: [change: Partial<DraftForm>, errors: string[], warnings?: string[]][] = [
    [{}, []],
    [{ title: ' ' }, ['商品标题：没有填写']],
    [{ store_ids: [], title: '' }, ['目标店铺：没有选择', '商品标题：没有填写']],
    [{ store_ids: ['recstore01', 'recstore06'] }, ['店铺“山野户外”：已停用']],
    [{ publish_date: '' }, ['发布日期：没有填写']],
    [{ publish_date: '2026-03-01' }, ['发布日期：2026-03-01已经过去']],
    [{ category3: '' }, ['商品类目：没有选完三级']],
    [{ category3: '置物架' }, ['商品类目：没有“家居日用 → 收纳整理 → 置物架”']],
    [{ attributes: [{ name: '材质', value: '' }] }, ['属性“材质”：必填，没有填写']],
    [{ skus: [] }, ['SKU：没有填写']],
    [
      { skus: [sku('红', { value1: '', price: 0, stock: 1.5, image: 'gone' })] },
      [
        '第1个SKU的规格：没有填写',
        '第1个SKU的价格：必须大于0，最多两位小数',
        '第1个SKU的库存：必须是不小于0的整数',
        '第1个SKU的图片：没有图片',
      ],
    ],
    [{ skus: [sku('红'), sku('蓝', { value1: '红 ' })] }, ['SKU“红”的规格：与另一个SKU相同']],
    [
      { skus: [sku('红', { code: 'A', price: 2.5 }), sku('蓝', { code: 'A' })] },
      [],
      ['SKU编码“A”：重复用于SKU“红”、SKU“蓝”', 'SKU“红”的价格：2.5元，低于3元'],
    ],
    [
      { store_overrides: { recstore02: { 红: { price: 0 } } } },
      ['SKU“红”在“小满厨房”的价格：必须大于0，最多两位小数'],
    ],
  ];
  for (const [change, errors, warnings = []] of cases) {
    ({ revision } = await sidecar.invoke('builder.save', { id, revision, form: { ...FORM, ...change } }));
    const check = await sidecar.invoke('builder.check', { id });
    assert.deepEqual([check.errors, check.warnings], [errors, warnings]);
    assert.deepEqual([check.ok, check.requires_confirmation], [!errors[0] && !warnings[0], !!warnings[0]]);

    const approvals = { approve_duplicates: true, approve_low_prices: true };
    const approved = await sidecar.invoke('builder.check', { id, ...approvals });
    assert.deepEqual([approved.ok, approved.errors, approved.warnings], [!errors[0], errors, []]);
  }

  const skus = [sku('红', { code: '' }), sku('蓝', { code: '' })];
  ({ revision } = await sidecar.invoke('builder.save', { id, revision, form: { ...FORM, skus } }));
  await sidecar.invoke('builder.check', { id });
  const { form } = await sidecar.invoke('builder.get', { id });
  assert.deepEqual(
    form.skus?.map(({ code }) => code),
    ['SP-0001-1', 'SP-0001-2'],
  );
  // The page goes on with the revision that it had before the check.
  await sidecar.invoke('builder.save', { id, revision, form });
});

test('images arrive unchanged under names of their own, and a failed import changes nothing', async t => {
  const { root, sidecar, id } = await withDraft(t);
  const sources = {
    '主图/2.png': png('second'),
    '主图/10.JPG': Buffer.from('\xff\xd8\xfftenth', 'latin1'),
    '详情图/2.png': png('detail'),
    '资质/说明.txt': Buffer.from('no image, and nobody takes it for one'),
  };
  const folder = writeFiles(join(root, '新素材'), sources);
  const draft = await sidecar.invoke('builder.import_folder', { id, folder });
  assert.deepEqual(
    draft.assets.map(({ name, category }) => `${category}/${name}`),
    ['main/2.png', 'main/10.JPG', 'detail/2.png'],
  );
  const images = Object.values(sources).slice(0, 3);
  assert.deepEqual(imagesOf(root, draft), images);
  assert.deepEqual(
    draft.assets.map(({ sha256 }) => sha256),
    images.map(bytesDigest),
  );

  const kept = join(root, 'runtime/task-builder', id);
  const files = readdirSync(kept);
  writeFiles(folder, { '详情图/坏图.png': Buffer.from('<html>') });
  await assert.rejects(sidecar.invoke('builder.import_folder', { id, folder }), /坏图\.png/);
  const { revision } = draft;
  const paths = [join(folder, '主图'), join(folder, '详情图')];
  await assert.rejects(sidecar.invoke('builder.add_images', { id, revision, paths }), /坏图\.png/);
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), draft);
  assert.deepEqual(readdirSync(kept), files);

  // Of an import and a save that come together, the slower one is refused.
  const importing = sidecar.invoke('builder.import_folder', { id, folder: join(folder, '主图') });
  const saving = sidecar.invoke('builder.save', { id, revision, form: FORM });
  await assert.rejects(importing, { message: '资料版本冲突，请重新打开当前任务' });
  assert.deepEqual(await sidecar.invoke('builder.get', { id }), await saving);
  assert.deepEqual(readdirSync(kept), files);
});

test('single images are added, replaced, sorted and shown', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  const folder = writeFiles(join(root, '更多'), { 'a.png': png('a'), 'b.png': png('b') });
  const saved = await sidecar.invoke('builder.save', { id, revision: draft.revision, form: FORM });
  const added = await sidecar.invoke('builder.add_images', { id, revision: saved.revision, paths: [folder] });
  const [first = '', skuImage = '', a = '', b = ''] = added.assets.map(asset => asset.id);

  const order = { id, revision: added.revision };
  await assert.rejects(sidecar.invoke('builder.reorder_images', { ...order, order: [a, a, b] }));
  const sorted = await sidecar.invoke('builder.reorder_images', { ...order, order: [b, first, a] });
  assert.deepEqual(
    sorted.assets.map(asset => asset.id),
    [b, skuImage, first, a],
  );

  const { revision } = await sidecar.invoke('builder.classify', { id, asset_id: a, category: 'sku' });
  const paths = [join(folder, 'b.png')];
  const replaced = await sidecar.invoke('builder.add_images', {
    ...{ id, revision, paths },
    replace_id: a,
    sku_id: '蓝',
  });
  assert.deepEqual(
    replaced.assets.map(asset => [asset.id, asset.name, asset.category]),
    [
      [b, 'b.png', 'main'],
      [skuImage, '1.png', 'sku'],
      [first, '1.png', 'main'],
      [a, 'b.png', 'sku'],
    ],
  );
  assert.deepEqual(
    replaced.form.skus?.map(({ image }) => image),
    ['img0002', a],
  );
  assert.equal(
    await sidecar.invoke('builder.preview', { id, asset_id: a }),
    `data:image/png;base64,${png('b').toString('base64')}`,
  );
});

test('a copy is a product of its own, with its own images and SKUs', async t => {
  const { root, sidecar, id, draft } = await withDraft(t);
  const form = {
    ...FORM,
    store_overrides: { recstore01: { 红: { price: 9 } } },
    sku_text_rules: { applied_values: [{ id: '红', value1: '红' }] },
  };
  await sidecar.invoke('builder.save', { id, revision: draft.revision, form });
  const copy = await sidecar.invoke('builder.create', { copy_id: id });
  await sidecar.invoke('builder.delete', { id });
  await assert.rejects(sidecar.invoke('builder.get', { id }), { message: '填写记录不存在' });

  const [red] = copy.form.skus ?? [];
  assert.notEqual(red?.id, '红');
  assert.deepEqual([red?.value1, red?.image], ['红', 'img0002']);
  assert.deepEqual(copy.form.sku_text_rules, { applied_values: [{ id: red?.id, value1: '红' }] });
  assert.deepEqual([copy.form.publish_date, copy.form.store_overrides], ['', {}]);
  assert.deepEqual(imagesOf(root, copy), [png('main'), png('sku')]);
  assert.deepEqual(await sidecar.invoke('builder.list'), [
    { id: copy.id, title: FORM.title, state: 'editing' },
  ]);
});
