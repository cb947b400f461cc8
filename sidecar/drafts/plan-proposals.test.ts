import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlanContext } from '../../contract/plan-proposal.ts';
import type { ProductFact } from '../../contract/preparation.ts';
import type { PlanScope } from '../../contract/product-plan.ts';
import { bytesDigest } from '../../platform/digest.ts';
import { png, sku, withDraft } from './test-draft.ts';

const FACTS: ProductFact[] = [
  { id: 'f1', field: '商品名称', value: '折叠收纳箱', source: '', status: 'confirmed' },
  { id: 'f2', field: '材质', value: '加厚牛津布', source: '', status: 'confirmed' },
];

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
  assert.equal(new Set(images.map(image => image.id)).size, 8);
  assert.ok(images.every(({ reference_ids }) => reference_ids.join() === 'a2'));
  assert.equal(image_analysis?.inventory[0]?.sha256, bytesDigest(png('front')));

  const other = await propose({ scope: 'title', previous: plan });
  assert.deepEqual(Object.keys(other.plan), ['title']);
  assert.notEqual(other.plan.title, title);
  const short = await propose({ scope: 'title', name: '水杯', facts: [] });
  assert.equal([...(short.plan.title ?? '')].length, 30);
  const names = await propose({ scope: 'spec_names', previous: plan });
  assert.deepEqual(names.plan.spec_names, [
    { dimension: 'spec1', name: '颜色分类' },
    { dimension: 'spec2', name: '规格' },
  ]);
  assert.deepEqual(Object.keys((await propose({}, 'sku_copy')).plan), ['sku_copy']);

  await sidecar.invoke('builder.save', { id, revision, form: draft.form });
  await assert.rejects(propose(), { message: '资料版本冲突，请重新打开当前任务' });
});

test('the proposed categories are like the name of the product', async t => {
  const { sidecar, draft } = await withDraft(t);
  const { id, revision } = draft;
  const context = {
    ...{ name: '折叠收纳箱', title: '', source: '', description: '', facts: [], sku: [], attachments: [] },
    ...{ raw_source_summary: '', evidence_sources: [] },
  };
  const order = { id, revision, context, comparator: null };
  const answer = (await sidecar.invoke('builder.product_classification', order)) as {
    candidates: { path: string[] }[];
  };
  assert.ok(answer.candidates.length > 1);
  assert.deepEqual(answer.candidates[0]?.path, ['家居日用', '收纳整理', '收纳箱']);
});
