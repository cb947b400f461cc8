/*
 * Checks how a product gets its category, benchmark, attributes and store styles, and what a
 * refused or failed change leaves behind. The tests send the seller's actions and compare the
 * answers with what is read afterwards. Where a state is hard to reach by actions, such as a
 * candidate with too deep a path, they write it with `store`. The last test follows a style from
 * its store through the plan to the image order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Payload } from '../../../contract/commands/index.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { FORBIDDEN, type StoreStyleProfile } from '../../../contract/images/store-styles.ts';
import type {
  BenchmarkReference,
  CategoryCandidate,
} from '../../../contract/products/category-and-benchmark.ts';
import { sidecarRequests } from '../../../host/sop-api/test-service.ts';
import { capture } from '../../plan/p6-product-plan-dependencies.ts';
import { openFilledOrders, openOrders } from '../orders/test-order.ts';
import { addChannel, openProposal } from '../plan-stage/test-plan.ts';
import { openProduct } from '../test-opened-product.ts';

const PAGE = 'https://example.com/goods?id=1';
/**
 * Its source has the same address as the request, since a profile of another page is refused.
 */
const PROFILE = { source: { platform: '', url: PAGE, product_id: '1', captured_at: '' }, title: '收纳箱' };

test('a model proposes categories for the product as it is, and the seller adopts one', async t => {
  // Runs after the model has answered and before the action goes on with the answer. It does
  // nothing until a test of the conflict below sets it.
  let meanwhile: () => Promise<unknown> = async () => {};
  const { act, read, root, store } = await openOrders(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload);
    if (type === 'builder.product_classification') await meanwhile();
    return answer;
  });
  const { preparation: measured } = await act('benchmark_save', { url: PAGE, profile: PROFILE });
  const { preparation } = await act('product_classification_recommend');
  const candidates = preparation.product_classification?.candidates ?? [];
  assert.ok(candidates.length > 1);
  const asked = sidecarRequests(root, 'builder.product_classification').at(-1);
  // The model is given the benchmark's categories to compare with, not the whole record.
  assert.deepEqual(asked?.comparator, measured.benchmark_reference?.categories);

  const candidate_id = candidates[1]?.id;
  const adopted = (await act('product_classification_adopt', { candidate_id })).preparation;
  assert.deepEqual(adopted.product_classification?.current_adopted, candidates[1]);
  // New proposals don't push out the category that the seller has adopted.
  const again = (await act('product_classification_recommend')).preparation;
  assert.deepEqual(again.product_classification?.current_adopted, candidates[1]);
  // Four actions have succeeded by now, each raising the revision by one: the benchmark, a
  // recommendation, the adoption and another recommendation.
  assert.equal(again.revision, 4);

  // The product moves from revision 4 to 9 while the model is at work, so its answer is for an
  // outdated product.
  meanwhile = () => store({ revision: 9 });
  await assert.rejects(act('product_classification_recommend'), /资料版本冲突/);
  // Only the classification is compared, because the revision was changed on purpose.
  assert.deepEqual((await read()).preparation.product_classification, again.product_classification);
});

test('a category needs a name and a path of up to eight levels, whoever names it', async t => {
  const { act, store, read } = await openOrders(t);
  // The spaces around the name are there to be trimmed.
  const manual = { name: ' 收纳箱 ', path: ['家居', '收纳'] };
  const { preparation } = await act('product_classification_adopt', { manual });
  const { current_adopted } = preparation.product_classification ?? {};
  assert.deepEqual([current_adopted?.name, current_adopted?.path], ['收纳箱', manual.path]);

  // Nine levels, one more than allowed. It is stored as a proposal to show that a candidate is
  // checked on adoption just like a manual category.
  const deep: Partial<CategoryCandidate> = { id: 'deep', name: '收纳箱', path: Array(9).fill('家居') };
  await store({
    product_classification: { ...preparation.product_classification, candidates: [deep] } as never,
  });
  const before = await read();
  // The name of blanks is empty once trimmed, and the last path has a level of 101 characters.
  const cases: [refusal: RegExp, body: Payload][] = [
    [/候选不存在/, { candidate_id: 'unknown' }],
    [/名称或路径无效/, { candidate_id: 'deep' }],
    [/名称或路径无效/, { manual: { ...manual, name: ' ' } }],
    [/名称或路径无效/, { manual: { ...manual, path: [] } }],
    [/名称或路径无效/, { manual: { ...manual, path: ['家居', '长'.repeat(101)] } }],
  ];
  for (const [refusal, body] of cases)
    await assert.rejects(act('product_classification_adopt', body), refusal);
  // Compares the whole product, so a refusal may not even raise the revision.
  assert.deepEqual(await read(), before);
});

test('a page that could not be read again keeps what was learned from it before', async t => {
  const { act } = await openProduct(t);
  const first = await act('benchmark_save', { url: PAGE, profile: PROFILE });
  // Without `rerun`, the record of this address would be returned as it is and the error ignored.
  const { preparation } = await act('benchmark_save', { url: PAGE, error: '页面打不开', rerun: true });
  const failed = preparation.benchmark_reference as Extract<BenchmarkReference, { status: 'failed' }>;
  // The failure is stored like any other result and counts as the second revision.
  assert.deepEqual([failed.error, preparation.revision], ['页面打不开', 2]);
  assert.deepEqual(failed.last_successful_profile, first.preparation.benchmark_reference);
});

test('attributes that the seller changes reach the draft, and what was confirmed before has to be confirmed again', async t => {
  const { act, read, store } = await openFilledOrders(t);
  // Makes sure that there is a confirmation which the change can take away.
  await act('confirm');
  const before = await read();
  const image = { id: 'i1', kind: 'main', copy: '塑料收纳箱' } as ImageSlot;
  // Captured with the product as it was before the change. The new attributes then differ from
  // what the plan was made for, and its image is marked for a refresh.
  const adopted = capture({ images: [image] }, { ...before, form: before.form ?? {} });
  await store({ operation_plan: { adopted } });
  const attributes = [{ name: '材质', value: '布艺' }];
  const { form, preparation } = await act('attributes_save', { attributes });
  assert.deepEqual([form?.attributes, preparation.confirmed], [attributes, null]);
  assert.equal(preparation.operation_plan?.adopted?.images?.[0]?.needs_refresh, true);
  // The list is missing, has an entry that is no record, or has a value that is no text.
  for (const unusable of [undefined, [null], [{ name: '材质', value: 1 }]])
    await assert.rejects(act('attributes_save', { attributes: unusable }), /商品属性结构无效/);
  assert.deepEqual((await read()).form?.attributes, attributes);
  // An empty list is valid, unlike a missing one: it clears the attributes.
  assert.deepEqual((await act('attributes_save', { attributes: [] })).form?.attributes, []);
});

const visual = {
  background: '#ffffff',
  lighting: 'preserve_source',
  alignment: 'center',
  subject_ratio: { min: 0.6, max: 0.8 },
  safe_margin_ratio: 0.05,
  forbidden: FORBIDDEN,
};

test('only stores that the product is for get a style here', async t => {
  const { act, fill, id, route } = await openOrders(t);
  // The list is asked for anew each time, since it depends on the stores that the product has at
  // that moment.
  const list = () => route<StoreStyleProfile[]>('POST', `preparation-jobs/${id}/style_profiles`);
  assert.deepEqual(await list(), []);
  // The second id belongs to no store that exists, which is another refusal than a store the
  // product isn't for.
  await fill({ store_ids: ['recstore01', 'gone'] });
  // Revision 0 means that the store has no style yet. `body` comes last, so a case can add or
  // replace fields.
  const save = (store_id: string, body = {}) =>
    act('style_profile_save', { store_id, base_revision: 0, visual, evidence: '已核对', ...body });
  await assert.rejects(save('recstore02'), /只能保存本商品目标店铺的视觉风格/);
  await assert.rejects(save('gone'), /已经不在店铺列表中/);
  await assert.rejects(save('recstore01', { preparation_revision: 7 }), /资料版本冲突/);
  assert.deepEqual(await list(), []);
  const saved = await save('recstore01');
  assert.deepEqual(await list(), [saved]);
  // The style was saved for the first store, so it no longer shows once the product is for another
  // one.
  await fill({ store_ids: ['recstore02'] });
  assert.deepEqual(await list(), []);
});

test('images are ordered in the style of their stores that was adopted with the plan', async t => {
  const { root, act, adopt, fill, read } = await openProposal(t);
  // The policy below names this channel by its default id, so it has to exist before the images
  // are adopted.
  addChannel(root);
  const style = { store_id: 'recstore01', base_revision: 0, visual, evidence: '已核对' };
  const adopted = await act<StoreStyleProfile>('style_profile_save', style);
  // The plan takes the first style here. The store gets a newer one only afterwards, so the two
  // differ when the images are ordered.
  await act('plan_copy_set', { plan_revision: 1, style_profiles: [adopted] });
  const newer = { base_revision: 1, visual: { ...visual, background: '#f5f5f5' } };
  await act('style_profile_save', { ...style, ...newer });

  const execution_policy = {
    ai_image_generation: true,
    image_profile_id: 'channel-1',
    image_types: ['main'],
  };
  const adoptImages = () => adopt({ product_plan_only: true, execution_policy });
  const order = () => act('image_prepare');
  // The adoption has to come first, as the order needs its plan. Each step is refused while the
  // product is for the other store, and works once the store of the style is back. So the stores
  // are checked again when ordering, not just when adopting.
  for (const step of [adoptImages, order]) {
    await fill({ store_id: 'recstore02', store_ids: ['recstore02'] });
    await assert.rejects(step(), /店铺风格和目标店铺对不上/);
    await fill({ store_id: 'recstore01', store_ids: ['recstore01'] });
    await step();
  }
  const [made] = Object.values((await read()).preparation.requests ?? {});
  // The order has the white background from the plan, not the `#f5f5f5` that the store has by now.
  assert.deepEqual(made?.input.style_profiles, [adopted]);
});
