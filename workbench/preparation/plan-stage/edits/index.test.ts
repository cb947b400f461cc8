/*
 * Takes a proposed plan through the seller's actions, from edits to adoption. One test follows
 * successful edits into the adopted plan, one shows that refused edits leave the stored plan
 * alone, and one changes the SKUs between edits. They share a helper that opens the proposal and
 * sends each edit with the plan's current revision.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../../../contract/commands/index.ts';
import { TITLE } from '../../orders/test-order.ts';
import { planImages } from '../../planned-images.ts';
import { normalizedDraft, type ProductJob } from '../../record.ts';
import { openProposal } from '../test-plan.ts';

const BY_HAND = { product_plan_only: true, execution_policy: { ai_image_generation: false } };

async function openReview(t: TestContext) {
  const product = await openProposal(t);
  const { act, read } = product;
  const plan = async () => (await read()).preparation.operation_plan ?? {};
  // The revision is read anew for each edit, since a successful one raises it. The changes are
  // spread after it, so a case can replace it with a wrong one, such as 7.
  const edit = async (changes: Payload, action = 'plan_copy_set') =>
    act(action, { plan_revision: (await plan()).revision, ...changes });
  return { ...product, plan, edit };
}

test('texts and images that the seller has changed are those that are adopted', async t => {
  const { edit, adopt, read } = await openReview(t);
  const photo = (await read()).preparation.attachments?.[0]?.id;
  const point = { text: '塑料材质', fact_ids: ['f1'] };
  const recipe = { version: 1, background: '#f5f5f5' };
  const hero = { id: 'main-2', image_type: 'standard_hero', recipe, reference_ids: [photo] };
  // The spaces around the title are there to be trimmed: the adopted title has to equal TITLE.
  await edit({ title: ` ${TITLE} `, direction: '家用', selling_points: [point] });
  await edit({ image_recipes: [hero], image_copies: [{ id: 'sku-1', copy: '塑料箱', fact_ids: ['f1'] }] });
  // Two types are requested, but the plan for this product is expected to hold an image only for
  // D7.
  const wish = { version: 1, requested_types: ['D3', 'D7'], visual: { D3: { mode: 'ai_background' } } };
  const { preparation } = await edit({ detail_plan: wish });
  const { revision, proposed, execution_ready_plan } = preparation.operation_plan ?? {};
  // Three edits, each stored as one revision, bring the plan to revision 4. The plan that is ready
  // for execution has to carry the same number, or it would belong to an earlier state.
  assert.deepEqual([revision, execution_ready_plan?.plan_version_id.endsWith(':plan:4')], [4, true]);
  assert.deepEqual(
    proposed?.images?.filter(({ kind }) => kind === 'detail').map(({ detail_type }) => detail_type),
    ['D7'],
  );

  const { form, preparation: after } = await adopt(BY_HAND);
  const { adopted } = after.operation_plan ?? {};
  assert.deepEqual([form?.title, adopted?.direction], [TITLE, '家用']);
  assert.deepEqual(
    adopted?.selling_points?.map(({ text }) => text),
    [point.text],
  );
  // Both edited images must come through adoption without a refresh mark. The main image has lost
  // its text, because a standard one has none.
  const changed = adopted?.images?.filter(({ id }) => ['main-2', 'sku-1'].includes(id));
  assert.deepEqual(
    changed?.map(({ copy, image_type, needs_refresh }) => [copy, image_type, needs_refresh]),
    [
      ['', 'standard_hero', false],
      ['塑料箱', undefined, false],
    ],
  );
});

test('a wish that cannot be met changes nothing', async t => {
  const { edit, read, plan } = await openReview(t);
  const before = await plan();
  const photo = (await read()).preparation.attachments?.[0]?.id;
  const hero = { id: 'main-1', image_type: 'standard_hero', recipe: { version: 1, background: '#ffffff' } };
  const copy = { id: 'sku-1', copy: '塑料箱', fact_ids: ['f1'] };
  // Each wish is sent on its own to the same product. Where the client names no revision, the
  // current one is filled in, so the refusal comes from the wish itself. The messages are matched
  // to prove that the intended check refused it, not an earlier one.
  const cases: [Payload, RegExp][] = [
    [{}, /没有要修改的内容/],
    [{ sku_copy: [] }, /不支持的字段/],
    [{ direction: '家用', plan_revision: 7 }, /经营方案已变化/],
    [{ direction: ' ' }, /需要制作方向/],
    [{ title: ' ' }, /标题不能为空/],
    [{ title: TITLE.slice(1) }, /现在有 29 个/],
    [{ selling_points: [{ text: '塑料' }] }, /每条卖点都要有/],
    [{ selling_points: [{ text: '防水', fact_ids: ['gone'] }] }, /不存在的已确认事实/],
    [{ image_copies: [copy, copy] }, /编号缺失或重复/],
    [{ image_copies: [{ ...copy, id: 'gone' }] }, /图上的文字没有保存/],
    [{ image_copies: [{ ...copy, fact_ids: ['gone'] }] }, /没有的已确认事实/],
    [{ image_recipes: [{ ...hero, reference_ids: [photo, photo] }] }, /选一张商品照片/],
    [{ image_recipes: [{ ...hero, id: 'sku-1', reference_ids: [photo] }] }, /不能改为标准主图/],
    [{ image_recipes: [{ ...hero, image_type: 'marketing_hero' }] }, /不能改为营销主图/],
    [{ detail_plan: { requested_types: ['D1', 'D1'] } }, /类型选择无效/],
    [{ detail_plan: { visual: { D3: { mode: 'x' } } } }, /背景/],
    [{ detail_plan: { items: [null] } }, /详情图的选择没有保存/],
    [{ detail_plan: 'D1' }, /详情图的选择没有保存/],
    [{ style_profiles: {} }, /必须为数组/],
    [{ style_profiles: [{}] }, /店铺风格和目标店铺对不上/],
    [{ style_references: {} }, /历史图片方案/],
    [{ image_content_v2: { replacements: [null] } }, /主题修改结构无效/],
  ];
  for (const [changes, message] of cases) await assert.rejects(edit(changes), message);
  // The whole record is compared, so a raised revision would fail the test as well as a changed
  // text.
  assert.deepEqual(await plan(), before);
});

test('a plan can be changed and adopted whatever has happened to the SKUs since', async t => {
  const { edit, adopt, act, read, save, store, service, invoke, id, builder_id } = await openReview(t);
  // The images are planned on copies of the job and the draft. Only storing the preparation makes
  // the service see them.
  const job = structuredClone(service.get(id)) as ProductJob;
  const draft = normalizedDraft(await invoke('builder.get', { id: builder_id }));
  for (const operation of ['create', 'generate']) planImages(job, draft, { operation });
  await store(job.preparation);
  // The key alone makes this an image edit. Even an empty order is refused once the images have a
  // plan of their own.
  await assert.rejects(edit({ image_order: [] }), /这些图片在图片规划里修改/);

  const skus = async () => (await read()).form?.skus ?? [];
  // The changes build on each other: new colour text, new price, new size, and then only the first
  // SKU is left. They are functions so that each reads the SKUs as the one before has left them.
  const changes: (() => Promise<unknown>)[] = [
    () => act('sku_copy_replace', { scope: 'all', search: '白色', replacement: '奶油白色' }),
    async () => save({ skus: (await skus()).map(sku => ({ ...sku, price: 45 })) }),
    async () => save({ skus: (await skus()).map(sku => ({ ...sku, value2: '中号' })) }),
    async () => save({ skus: (await skus()).slice(0, 1) }),
  ];
  // After each change the title, the specification names and the direction must still be editable,
  // although the plan was proposed for other SKUs.
  for (const change of changes) {
    await change();
    await edit({ title: TITLE }, 'plan_title_set');
    await edit({ names: ['款式', '尺寸'], source: 'manual' }, 'plan_spec_names_set');
    await edit({ direction: '家用' });
  }
  // What the seller types in the listing is in the plan, too.
  const title = `新款${TITLE.slice(2)}`;
  // The new title swaps two characters for two, so its length stays the same.
  const { preparation } = await save({ title });
  assert.equal(preparation.operation_plan?.proposed?.title, title);

  const { form, preparation: after } = await adopt(BY_HAND);
  assert.equal(form?.title, title);
  const { sku_plan, images } = after.operation_plan?.adopted ?? {};
  // One combination is left, with the replaced colour and the new size: the adopted plan follows
  // the SKUs as they are now.
  assert.deepEqual(
    sku_plan?.combinations.map(({ sale_content }) => sale_content),
    ['奶油白色 / 中号'],
  );
  const shown = images?.filter(({ kind }) => kind === 'sku');
  // The image keeps only the SKU that still exists, and isn't marked as outdated.
  assert.deepEqual(
    shown?.map(({ sku_ids, needs_refresh }) => [sku_ids, needs_refresh]),
    [[['s1'], false]],
  );
});
