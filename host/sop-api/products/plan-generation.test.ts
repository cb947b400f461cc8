/*
 * Generates product plans with a scripted model and checks both what is proposed and how often the
 * model is asked. openStarted takes the seller's path from template to product, while openPlain
 * prepares a product directly and lets a test script the proposals. Both hand out a generate
 * function, and planOf takes the proposed plan out of the view it returns. In the last test each
 * step builds on the plan that the step before it left behind.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../../contract/commands/index.ts';
import type { PlanScope, ProductPlan } from '../../../contract/product-plan.ts';
import { writeTemplate } from '../../../sidecar/product-template/file.ts';
import { testPhoto } from '../../../workbench/preparation/test-photos.ts';
import { openProductEntry } from '../../sop-workbench/product-entry.ts';
import { openFilledOrders } from '../test-order.ts';
import type { ProductView } from '../test-product.ts';
import { type Between, openService } from '../test-service.ts';

const WHOLE = {
  content: '根据已确认商品事实生成本款可上架商品方案',
  product_plan_mode: true,
  unified_image_system: true,
  image_content_version: 2,
};

/** A product that was started from a template with a photo. The seller works on its images. */
async function openStarted(t: TestContext) {
  const { root, invoke, route, service, sent } = await openService(t);
  const entry = openProductEntry({ root, invoke, jobs: service });
  const bytes = await writeTemplate({
    商品: [['材质', '高硼硅玻璃', '']],
    SKU: [
      ['640ML', 'ml', 3, '带盖', 39.9, 800, '', '', '', 'B-1', '', ''],
      ['1040ML', 'ml', 1, '带盖', 49.9, 800, '', '', '', '', '', ''],
    ],
  });
  const file = { name: '保鲜盒.xlsx', data: bytes.toString('base64') };
  // The preview has to come first: its token is how the start refers to the uploaded template.
  const { token: template_token } = await entry.templatePreview(file);
  const photo = { ...(await testPhoto('正面.png')), role: 'product_primary' as const };
  const start = { request_id: 'q1', name: '保鲜盒', template_token, materials: '用途：收纳食物' };
  const { id } = (await entry.start({ ...start, attachments: [photo] })) as ProductView;
  async function generate(): Promise<ProductView> {
    // The revisions are read anew for each call, so a repeated generate sends current ones and
    // differs from the first in nothing else.
    const { revision, preparation } = await route<ProductView>('GET', `preparation-jobs/${id}`);
    const shown = { revision, preparation_revision: preparation.revision };
    return route('POST', `preparation-jobs/${id}/plan_generate`, { ...shown, ...WHOLE });
  }
  return { generate, sent };
}

/** A product with a photo, whose images nobody has planned yet. */
async function openPlain(t: TestContext, between?: Between) {
  const product = await openFilledOrders(t, between);
  const { act, attachNew, store, script } = product;
  const photo = await testPhoto('正面.png');
  const { preparation } = await attachNew({ [photo.name]: Buffer.from(photo.data, 'base64') });
  const attachment_id = preparation.attachments?.[0]?.id;
  await act('source_images_reclassify', {
    images: [{ attachment_id, role: 'product_primary', sku_ids: [] }],
  });
  // The pending entry has to turn up among the plan's remaining work, which the last test looks
  // for.
  await store({ plan_source: { kind: 'materials', pending: ['缺少一张图'] } });
  return {
    ...product,
    // The body comes after the defaults, so a single part can turn product_plan_mode off and bring
    // its own scope and content.
    generate: (body: Payload = {}) => act('plan_generate', { ...WHOLE, ...body }),
    /** Changes what is proposed. */
    propose: (plan: object) =>
      script({ rules: [{ type: 'builder.sop_plan', do: 'merge', result: { plan }, times: 0 }] }),
  };
}

function planOf({ preparation }: ProductView): ProductPlan {
  return preparation.operation_plan?.proposed ?? {};
}

test('a started product gets a whole plan and a filled draft, and the same request asks no model again', async t => {
  const { generate, sent } = await openStarted(t);
  const view = await generate();
  const { form, preparation } = view;
  const { image_draft, state, revision } = preparation.operation_plan ?? {};
  const { title, images = [], sku_plan } = planOf(view);
  assert.deepEqual([form?.title, state, preparation.copy_info?.completed], [title, '待审核方案', true]);
  // The image draft holds the same images as the plan, in the same order.
  assert.deepEqual(
    images.map(({ id }) => id),
    image_draft?.images.map(({ id }) => id),
  );
  // The material stands only in the template, so finding it in an image's copy shows that template
  // data reaches the images.
  assert.ok(images.some(({ copy }) => copy.includes('高硼硅玻璃')));
  assert.ok(!images.some(({ needs_refresh }) => needs_refresh));
  assert.equal(sku_plan?.combinations.length, 2);

  const again = await generate();
  assert.equal(again.preparation.operation_plan?.revision, revision);
  // Two generates led to one model call, so the second was answered from what was already there.
  assert.equal(sent('builder.sop_plan'), 1);
});

test('each part of a plan is proposed anew, and the others stay', async t => {
  const { generate, propose, sent } = await openPlain(t);
  const part = (scope: PlanScope, content = '换一个') =>
    generate({ scope, content, product_plan_mode: false });
  // Both refusals come before there is a plan. The second still complains of the scope, so the
  // scope is checked before the plan is looked for.
  await assert.rejects(part('title'), /还没有经营方案/);
  await assert.rejects(part('other' as PlanScope), /修改范围无效/);
  const first = await generate();
  const whole = planOf(first);
  assert.deepEqual(
    [first.form?.title, first.form?.description, first.preparation.operation_plan?.remaining],
    [whole.title, whole.description, ['缺少一张图']],
  );

  const titled = planOf(await part('title'));
  assert.notEqual(titled.title, whole.title);
  // The suggestion moves on to the new title, while the original title stays that of the first
  // plan.
  assert.deepEqual(
    [titled.title_decision?.ai_suggested_title, titled.title_decision?.original_title],
    [titled.title, whole.title_decision?.original_title],
  );
  for (const key of ['description', 'selling_points', 'sku_copy', 'images'])
    assert.deepEqual(titled[key], whole[key], key);

  // The images of the SKUs take their text from the SKU copy: s1 with 塑料白色 and 大号 gives '塑料白色 /
  // 大号'.
  propose({ sku_copy: [row('s1', '塑料白色'), row('s2', '蓝色')] });
  const texts = planOf(await part('sku_copy'));
  assert.deepEqual(
    texts.images?.filter(({ kind }) => kind === 'sku').map(({ copy }) => copy),
    ['塑料白色 / 大号', '蓝色 / 大号'],
  );
  // The title is the one from the step before, not that of the first plan, so the parts build on
  // each other.
  assert.equal(texts.title, titled.title);

  propose({});
  const named = planOf(await part('spec_names'));
  assert.deepEqual(
    named.sku_plan?.dimensions.map(({ decision }) => decision.ai_suggested_name),
    ['颜色分类', '规格'],
  );
  // An empty list has fewer names than the product has dimensions, so it is refused. The content
  // differs from the earlier call for the same scope, which makes this a new request that really
  // reaches the model.
  propose({ spec_names: [] });
  await assert.rejects(part('spec_names', '再换'), /do not match current dimensions/);

  propose({});
  // The calls are counted from here, so that the check at the end covers the images alone.
  const asked = sent('builder.sop_plan');
  // Templates draw the others from the product's data.
  const described = planOf(await part('images')).images?.filter(({ scene }) => scene.endsWith('（新）'));
  assert.deepEqual(
    described?.map(({ kind }) => kind),
    ['sku', 'sku'],
  );
  assert.equal(sent('builder.sop_plan'), asked + 1);
});

function row(id: string, value1: string) {
  return { id, value1, value2: '大号', fact_ids: ['f1'] };
}
