/*
 * Runs starts of products through an opened service, from templates, source tables and plain
 * requests, and checks what each product ends up with. openEntry gives the tests a start function
 * with default values and a builder for templates; outcome reduces a product to values that can be
 * compared between runs. The first test interrupts the start at successive calls and expects the
 * retry to reach the same result. Others cover photo roles, image plans that are copied or come
 * late, SKUs that can't be told apart, and refusals that must leave no product.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { EntryPhoto, PlanStart, SourcePreview } from '../../../../contract/products/plan-start.ts';
import { type Between, noReference, openService } from '../../../../host/sop-api/test-service.ts';
import { openProductEntry } from '../../../../host/sop-workbench/product-entry.ts';
import { freezeSources } from '../../../../images/design/photos/sop-source-images.ts';
import { writeTemplate } from '../../../../sidecar/product-template/write.ts';
import { TEST_MAPPING, testTable } from '../../../../skus/tables/test-table.ts';
import { testPhoto } from '../../files/test-photos.ts';
import { openOrders } from '../../orders/test-order.ts';
import type { ProductView } from '../../test-opened-product.ts';

/**
 * The shade decides the contents: the first and third photo are both made with shade 1 and are
 * expected to end as one attachment, under the first name. 大号.PNG has capitals in its ending so
 * that it must still match 大号.png in the template.
 */
const PHOTOS: EntryPhoto[] = [
  { ...(await testPhoto('正面.png', { shade: 1 })), role: 'product_primary' },
  { ...(await testPhoto('大号.PNG', { shade: 2 })), role: 'product_front' },
  { ...(await testPhoto('又是正面.png', { shade: 1 })), role: 'product_front' },
  { ...(await testPhoto('质检报告.png', { shade: 3 })), role: 'qualification' },
];

async function openEntry(t: TestContext, between?: Between) {
  const service = await openService(t, between);
  const { root, invoke } = service;
  const entry = openProductEntry({ root, invoke, jobs: service.service, readReference: noReference });
  // The defaults include the request id, so two starts without one of their own are the same
  // request and lead to the same product.
  const start = async (request: Partial<PlanStart>) =>
    (await entry.start({ request_id: 'q1', name: '保鲜盒', ...request })) as ProductView;
  // The material is a parameter so that a test can get a template with other contents and
  // therefore another digest. The second row leaves out the stock and names a photo that isn't
  // among PHOTOS, which is where the default stock and the warning come from.
  async function template(material = '高硼硅玻璃') {
    const bytes = await writeTemplate({
      商品: [['材质', material, '']],
      SKU: [
        ['640ML', 'ml', 3, '带盖', 39.9, 800, '', '', '', 'B-1', '大号.png', ''],
        ['透明', '', '', '', 19.9, '', '', '', '', '', '小号.png', ''],
      ],
    });
    const file = { name: '保鲜盒.xlsx', data: bytes.toString('base64') };
    return (await entry.templatePreview(file)).token;
  }
  return { ...service, entry, start, template };
}

/** What a start leads to, without the ids and times that are new each time. */
function outcome({ form, preparation }: ProductView) {
  const { facts = [], attachments = [], plan_source, operation_plan, material_template } = preparation;
  // Bindings refer to attachments by id. Replacing the ids with names makes two separately created
  // products comparable, and a binding without a file becomes an empty string.
  const names = new Map(attachments.map(({ id, name }) => [id, name]));
  return {
    name: preparation.name,
    skus: form?.skus?.map(({ code, value1, value2, price, stock }) => [code, value1, value2, price, stock]),
    facts: facts.map(({ field, value }) => `${field}：${value}`),
    files: attachments.map(({ name, role = '', sku_ids = [], error }) => [name, role, sku_ids.length, error]),
    bindings: material_template?.reference_bindings?.map(row => names.get(row.attachment_id) ?? ''),
    removed: preparation.deleted_skus?.length,
    pending: plan_source?.pending,
    images: operation_plan?.image_draft?.images.map(({ kind, copy }) => `${kind} ${copy}`),
  };
}

test('a product starts from a template and photos, and ends complete wherever it was cut off', async t => {
  let calls = 0;
  // Infinity means no interruption. A finite value names the last call that still reaches the
  // service.
  let last = Number.POSITIVE_INFINITY;
  const { start, template, sent, route } = await openEntry(t, invoke => async (type, payload) => {
    calls += 1;
    // Calls after the cut fail without doing anything, so cleanup or further steps can't get
    // through either.
    if (calls > last) throw new Error('已中断');
    const answer = await invoke(type, payload as never);
    // The call at the cut has done its work and just its answer is lost. The retry thus has to
    // cope with a step that is already stored.
    if (calls === last) throw new Error('已中断');
    // The template is stored under the digest of its bytes, whatever is said about them.
    return type === 'builder.product_template'
      ? { ...(answer as object), source: { sha256: '../x' } }
      : answer;
  });
  // The text contradicts the template on 材质 and repeats 用途. One fact of each is expected, with the
  // template's material, while the full text is kept unaltered.
  const request = {
    template_token: await template(),
    materials: '用途：收纳食物；材质：玻璃；用途：收纳食物',
    attachments: PHOTOS,
  };
  const complete = await start(request);
  const warning = '图片 小号.png 尚未上传，可先生成方案，制作该SKU图片前补充';
  // The empty stock of the second row becomes 5000. Four files remain of the template and four
  // photos, as two photos have the same contents. The images are compared with themselves here;
  // the two checks that follow look at them.
  assert.deepEqual(outcome(complete), {
    name: '保鲜盒',
    skus: [
      ['B-1', '640ML', '3装 带盖', 39.9, 800],
      ['', '透明', '', 19.9, 5000],
    ],
    facts: [
      '商品名称：保鲜盒',
      '材质：高硼硅玻璃',
      '用途：收纳食物',
      '商品资料：用途：收纳食物；材质：玻璃；用途：收纳食物',
    ],
    files: [
      ['保鲜盒.xlsx', '', 0, ''],
      ['正面.png', 'product_primary', 0, ''],
      ['大号.PNG', 'product_front', 1, ''],
      ['质检报告.png', 'qualification', 0, ''],
    ],
    bindings: ['大号.PNG', ''],
    removed: 0,
    pending: [warning],
    images: outcome(complete).images,
  });
  assert.ok(outcome(complete).images?.includes('sku 640ML / 3装 带盖'));
  // "ml" belongs to the size, not to the number of pieces.
  assert.doesNotMatch(String(outcome(complete).images), /3ml/);

  // The number of calls up to the end of the first complete start sets how far the cuts go. The
  // loop begins with a cut after the first call and moves it one call later in each round.
  const needed = calls;
  for (let count = 1; count < needed; count += 1) {
    // A request id for each cut gives each round a new product, so no round profits from what an
    // earlier one has stored.
    const again = { ...request, request_id: `cut-${count}` };
    [calls, last] = [0, count];
    // The seller changes the name and the photos before they try again.
    const earlier = { name: '饭盒', attachments: [await testPhoto('糊了.png', { shade: 4 }), ...PHOTOS] };
    // The interrupted start is expected to fail, and its error is dropped. What matters is the
    // state that it leaves for the retry.
    await start({ ...again, ...earlier }).catch(() => {});
    last = Number.POSITIVE_INFINITY;
    // The retry has the original name and photos. An equal outcome shows that the blurred photo
    // and the name 饭盒 from the first try are gone and that nothing was added twice.
    assert.deepEqual(outcome(await start(again)), outcome(complete), `cut off after ${count}`);
  }

  const { id, revision, preparation, form } = complete;
  // The seller removes the first SKU after the start. Repeating the request must return that
  // shortened list with no further builder.save, rather than fill the product from the template
  // again.
  const skus = form?.skus?.slice(1) ?? [];
  const changes = { revision, preparation_revision: preparation.revision, form: { ...form, skus } };
  await route('POST', `preparation-jobs/${id}/save`, changes);
  const saves = sent('builder.save');
  assert.deepEqual((await start(request)).form?.skus, skus);
  assert.equal(sent('builder.save'), saves);
  // The same request id with another material means another template digest, which a finished
  // product refuses.
  await assert.rejects(start({ ...request, template_token: await template('塑料') }), /已保存其他资料/);
});

test('the template says what the photos of a product are, unless the seller has chosen something else', async t => {
  const { entry, start } = await openEntry(t);
  // The names in the template have no ending in some rows. The SKU names 又是正面, whose contents
  // equal those of 正面.png, so its binding is expected on that one attachment: one SKU id beside
  // 正面.png.
  const bytes = await writeTemplate({
    SKU: [['红', '', '', '', 9.9, '', '', '', '', '', '又是正面', '']],
    图片: [
      ['正面', '产品正面', '', ''],
      ['大号.png', '详情参考', '', ''],
      ['质检报告', '资质图', '', ''],
    ],
  });
  const file = { name: '保鲜盒.xlsx', data: bytes.toString('base64') };
  const { token: template_token } = await entry.templatePreview(file);
  // The roles are taken off so that those of the template apply. The certificate gets one back
  // with manual_override, and therefore stays product_detail although the template calls it 资质图.
  const photos = PHOTOS.map(({ role, ...photo }) => photo);
  const certificate = { ...photos[3], role: 'product_detail', manual_override: true } as EntryPhoto;
  const { preparation } = await start({ template_token, attachments: [...photos.slice(0, 3), certificate] });
  const frozen = freezeSources(
    preparation.attachments ?? [],
    undefined,
    preparation.material_template?.reference_bindings,
  );
  assert.deepEqual(
    frozen.map(({ name, role, style_domain, sku_ids }) => [name, role, style_domain, sku_ids?.length]),
    [
      ['正面.png', 'product_front', undefined, 1],
      ['大号.PNG', 'style_reference', 'detail', undefined],
      ['质检报告.png', 'product_detail', undefined, undefined],
    ],
  );
});

test('a product starts from a source table, with a plan for its images as soon as it has a main photo', async t => {
  const { entry, start } = await openEntry(t);
  const { token: source_token } = (await entry.source({})) as SourcePreview;
  const view = await start({ source_token, name: '厨房保鲜盒' });
  const { preparation, form } = view;
  assert.deepEqual([preparation.name, form?.skus?.length, form?.skus?.[0]?.price], ['厨房保鲜盒', 10, 15.9]);
  // Without a main photo the images are an empty list, not missing: the plan exists and waits.
  assert.deepEqual([preparation.plan_source?.kind, outcome(view).images], ['snapshot', []]);
  // This start has another request id and the default name. It still finds the first product,
  // because a table's product is identified by its source and SPU codes.
  assert.equal((await start({ source_token, request_id: 'q2' })).id, view.id);

  const main = PHOTOS.slice(0, 1);
  const designed = await start({ request_id: 'q3', attachments: main, image_system_version: 2 });
  assert.equal(designed.preparation.operation_plan?.image_draft?.image_system_version, 2);
  const origin = {
    image_plan_start: 'from_existing' as const,
    origin_product_id: designed.id,
    origin_plan_id: designed.preparation.active_image_plan_id,
  };
  // Copying designed images without a main photo is refused. The next start uses the same request
  // id with the photo added and succeeds, so the refusal doesn't block the request.
  await assert.rejects(start({ ...origin, request_id: 'q4' }), /要有主照片/);
  const copied = await start({ ...origin, request_id: 'q4', attachments: main });
  assert.deepEqual(outcome(copied).images, outcome(designed).images);
  assert.equal(copied.preparation.image_plan_origin?.origin_product_id, designed.id);
  // The plan id none has a valid form, so it is the lookup that fails here and not the check of
  // the pattern.
  await assert.rejects(start({ ...origin, origin_plan_id: 'none', request_id: 'q5' }), /不能作为复用起点/);
});

test('a product starts also when its facts are too long for any image', async t => {
  const { start, template } = await openEntry(t);
  // Six characters repeated 5000 times make a fact of 30000. The product must still be created
  // with both facts, the name and the material, and an empty list of images.
  const template_token = await template('高硼硅玻璃；'.repeat(5000));
  const view = await start({ template_token, attachments: PHOTOS, image_system_version: 2 });
  assert.deepEqual([outcome(view).facts.length, outcome(view).images], [2, []]);
});

test('the images of a product that started without photos are planned with its first main photo', async t => {
  const { root, service, route, start } = await openEntry(t);
  const { id, revision, preparation } = await start({ image_system_version: 2 });
  const path = join(root, '正面.png');
  writeFileSync(path, Buffer.from((await testPhoto('正面.png')).data, 'base64'));
  const shown = { revision, preparation_revision: preparation.revision };
  // Attaching the file alone plans nothing, as the photo has no role of a main photo yet.
  const attached = (await service.attach(id, shown, [path])) as ProductView;
  assert.deepEqual(outcome(attached).images, []);

  const [photo] = attached.preparation.attachments ?? [];
  const { preparation: planned } = await route<ProductView>(
    'POST',
    `preparation-jobs/${id}/source_images_reclassify`,
    {
      revision: attached.revision,
      preparation_revision: attached.preparation.revision,
      images: [{ attachment_id: photo?.id, role: 'product_primary', sku_ids: [] }],
    },
  );
  // Making the photo the main one starts the planning. The version 2 that was asked for at the
  // start must still apply, though this request doesn't repeat it.
  const { images = [], image_system_version } = planned.operation_plan?.image_draft ?? {};
  assert.deepEqual([images.length > 0, image_system_version], [true, 2]);
});

test('SKUs that a source table doesn’t tell apart are left to the seller, and start without any texts', async t => {
  const { root, service, route } = await openEntry(t);
  const source_path = join(root, '来源表.json');
  // The same row is used twice, so both SKUs have equal texts in the usual columns and the start
  // has to fall back.
  const sku = { source_specification_name: '1个装', suggested_price: 19.9 };
  const table = JSON.stringify(testTable([sku, sku]));
  // Spaces at the end keep the JSON valid, so its size is the one reason for the refusal. The
  // empty product list afterwards shows that the check comes before the product is created.
  writeFileSync(source_path, table.padEnd(1024 * 1024 + 1));
  await assert.rejects(service.startPlan({ source_path, name: '保温杯' }), /来源表读不了/);
  assert.deepEqual(await service.list(), []);
  writeFileSync(source_path, table);
  const { id, form, preparation } = (await service.startPlan({ source_path, name: '保温杯' })) as ProductView;
  const { source_fallback, workflow } = preparation;
  assert.deepEqual(form?.skus, []);
  assert.match(String(source_fallback?.pending), /^来源规格需核对：.*两级规格完全相同/);

  async function act<T = ProductView>(action: string, body: object): Promise<T> {
    // The revisions are read anew before each action, since the one before may have changed them.
    const { revision, preparation } = await route<ProductView>('GET', `preparation-jobs/${id}`);
    const shown = { revision, preparation_revision: preparation.revision };
    return route<T>('POST', `preparation-jobs/${id}/${action}`, { ...shown, ...body });
  }
  // Mapping the second value to the code tells the two rows apart as S1 and S2. The same table
  // that fell back can now be applied.
  const mapping = { ...TEST_MAPPING, value2: 'code', price_field: 'suggested_price', scope_review: true };
  const { snapshot: attachment_id, spu_codes } = workflow ?? {};
  const { token } = await act<{ token: string }>('matrix', { attachment_id, spu_codes, mapping });
  const applied = await act('apply_matrix', { token });
  assert.deepEqual(
    outcome(applied).skus?.map(([, ...texts]) => texts.slice(0, 3)),
    [
      ['白色', 'S1', 19.9],
      ['白色', 'S2', 19.9],
    ],
  );
  assert.equal(applied.preparation.copy_skills?.sku_copy, undefined);
});

test('a plan that follows the reference in another way is proposed anew, also after a second thought', async t => {
  const { act, store } = await openOrders(t);
  const choose = (reference_strategy: string) => act('plan_strategy', { reference_strategy });
  await assert.rejects(choose('mirror'), /当前商品没有参考来源/);
  const proposal = {
    state: '待审核方案',
    reference_strategy: 'optimized',
    request_digest: 'd',
    proposed: {},
  } as const;
  // The digest d stands for a finished proposal and shows whether it survives a choice.
  await store({ product_reference: {} as never, operation_plan: proposal });
  await assert.rejects(choose('other'), /请选择更优方案或1:1对标方案/);
  // Choosing the strategy that already applies keeps the proposal and its digest.
  assert.deepEqual((await choose('optimized')).preparation.operation_plan?.request_digest, 'd');
  await choose('mirror');
  // Going to mirror and back ends with the first strategy, but the digest stays empty: the
  // proposal isn't restored and has to be made again.
  const { reference_strategy, operation_plan } = (await choose('optimized')).preparation;
  assert.deepEqual(
    [reference_strategy, operation_plan?.state, operation_plan?.request_digest],
    ['optimized', '对标模式已更改，待重新生成', ''],
  );
});

test('a client can start a product, but never names a file of this computer', async t => {
  const { root, route, service } = await openEntry(t);
  const body = { external_request_id: 'client-1', name: '保鲜盒', image_plan_start: 'blank' };
  const path = join(root, 'runtime/app.db');
  // Both fields that hold paths are tried one at a time, so that each is refused by itself.
  for (const named of [{ source_path: path }, { reference_paths: [path] }])
    await assert.rejects(route('POST', 'product-plans', { ...body, ...named }), /只能在软件里选择/);
  const data = Buffer.from('x').toString('base64');
  // The file's ending is checked as well. After these three refusals the product list must still
  // be empty.
  const renamed = { ...body, template_file: { name: '模板.json', data } };
  await assert.rejects(route('POST', 'product-plans', renamed), /只能是 .xlsx 文件/);
  assert.deepEqual(await service.list(), []);
  const { id, preparation } = await route<ProductView>('POST', 'product-plans', body);
  assert.deepEqual(preparation.operation_plan?.image_draft?.images, []);
  // With the id of an existing product the request returns that product, even though other is no
  // known way to begin an image plan.
  assert.equal((await route('POST', 'product-plans', { id, image_plan_start: 'other' })).id, id);
});
