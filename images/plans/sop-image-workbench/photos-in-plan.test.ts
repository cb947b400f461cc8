/*
 * Checks how photos are picked for a new draft, kept when the product changes, given their parts
 * in a plan, and found again from a plan's draft. The tests share the photos of one fixture
 * product and vary them by copying, so no test changes what another one sees. Expected values are
 * asset ids and roles, which makes the order of the fixture's photos and their SKU ids part of
 * what is tested.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageDraft, MaterialSelection } from '../../../contract/images/plan-draft.ts';
import type { SourceImage } from '../../../contract/images/source-images.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { testAttachment, testPlannedProduct, testSku } from '../test-planned-product.ts';
import { newDraftSelection, presentSelection } from './main-and-sku-photos.ts';
import { projectSources, resolveDraftSources, sourcesSnapshot } from './photos-in-plan.ts';
import { noStyles, syncStyleDomains } from './style-photos.ts';

const { sources } = testPlannedProduct();
const [front, small, large, style] = sources as [SourceImage, SourceImage, SourceImage, SourceImage];

test('a draft starts only with photos that leave no doubt', () => {
  const skus = [testSku('s1', '小号'), testSku('s2', '大号')];
  const chosen = (photos: SourceImage[], listed = skus) => {
    const { primary_asset_id, sku_bindings } = newDraftSelection(photos, listed);
    return [primary_asset_id, sku_bindings];
  };
  const second = { ...front, asset_id: 'second', id: 'second' };
  const view = { ...front, role: 'product_front' } as const;
  const both = { s1: 'small', s2: 'large' };
  assert.deepEqual(chosen(sources), ['front', both]);
  // `front` and `second` belong to no SKU and are both main photos, so `clearest` returns nothing
  // rather than guessing. The SKU's own photo isn't affected by that.
  assert.deepEqual(chosen([front, second, small]), [null, { s1: 'small' }], 'two main photos');
  // The two SKU photos are both main photos, so neither can stand for the whole product and the
  // general front view does. With only one of them, that one would become the main photo.
  assert.deepEqual(chosen([view, small, large]), ['front', both], 'only a front view');
  const newer = { ...small, asset_id: 'newer', id: 'newer' };
  assert.deepEqual(chosen([front, small, newer]), ['front', { s1: 'newer' }], 'two photos of a SKU');
  assert.deepEqual(chosen([view, { ...second, role: 'product_front' }]), [null, {}]);
  assert.deepEqual(chosen([style]), [null, {}]);
  const only = skus.slice(0, 1);
  assert.deepEqual(chosen([front], only), ['front', { s1: 'front' }], 'the main photo shows the only SKU');
  assert.deepEqual(chosen([front, small], only), ['front', { s1: 'small' }]);
  // This one is the only main photo, so it counts for the whole product although it is bound to
  // SKUs, and it wins over a general front view.
  const shared = { ...front, sku_ids: ['s1', 's2'] };
  const of_all = { s1: 'front', s2: 'front' };
  assert.deepEqual(chosen([shared, { ...second, role: 'product_front' }]), ['front', of_all], 'one for all');
});

test('the main photo stays when it is chosen for a SKU, too', () => {
  const product = testPlannedProduct();
  const draft = {
    material_selection: newDraftSelection(sources, [testSku('s1', '小号'), testSku('s2', '大号')]),
    source_bindings: sources,
    sku_display: { rows: [] },
  } as unknown as ImageDraft;
  // With a SKU of its own the photo counts as changed, and a new selection finds no general main
  // photo among the rest. Only its unchanged role keeps it as the main one.
  const chosen = sources.map(photo => (photo === front ? { ...photo, sku_ids: ['s3'] } : photo));
  assert.equal(presentSelection({ ...product, sources: chosen }, draft).primary_asset_id, 'front');
});

test('each photo has the part in a plan that the seller has chosen, else the one that follows from its use', () => {
  // The image refers to the photo, so it is always wanted. An undefined role therefore means that
  // the plan refuses the photo, not that nothing uses it.
  const role = (photo: SourceImage, selection: Partial<MaterialSelection>) =>
    projectSources([photo], { images: [{ reference_ids: [photo.asset_id] }], ...selection })[0]?.role;
  const cases: [SourceImage['role'], Partial<MaterialSelection>, string | undefined][] = [
    ['product_side', {}, 'product_side'],
    ['white_bg', {}, 'product_front'],
    ['white_bg', { primary_asset_id: 'front' }, 'product_primary'],
    ['product_side', { sku_bindings: { s1: 'front', s2: 'front' } }, 'product_primary'],
    ['product_side', { asset_roles: { front: 'detail_reference' } }, 'style_reference'],
    ['product_side', { asset_roles: { front: 'unused' } }, undefined],
    ['unused', {}, undefined],
  ];
  for (const [own, selection, expected] of cases)
    assert.equal(role({ ...front, role: own }, selection), expected, `${own} ${JSON.stringify(selection)}`);

  assert.deepEqual(projectSources(sources, {}), [], 'a plan that uses no photo');
  // The SKU ids come from the bindings of the plan and replace those that the photo itself has.
  const [bound] = projectSources(sources, { sku_bindings: { s1: 'large', s2: 'large' } });
  assert.deepEqual([bound?.asset_id, bound?.sku_ids], ['large', ['s1', 's2']]);
  // Equal id, content, role and SKUs give the same binding id, which has to be unique within a
  // draft.
  assert.throws(() => sourcesSnapshot([front, front]), /出现了两次/);
});

test('style references stay where the seller may have them', () => {
  const photos = ['a', 'b'].map(id => ({ ...style, asset_id: id, id }));
  // `gone` has no photo in the list, so it has to drop out of the result.
  const listed = { ...noStyles(), detail: { asset_ids: ['a', 'b', 'gone'], primary_asset_id: 'b' } };
  const synced = (...rest: [Record<string, 'hero' | 'detail'>?, MaterialSelection['asset_roles']?]) =>
    syncStyleDomains(listed, photos, ...rest).detail;
  assert.deepEqual(synced(), { asset_ids: ['a', 'b'], primary_asset_id: 'b' });
  assert.deepEqual(
    synced({}, { b: 'main_reference' }),
    { asset_ids: ['a'], primary_asset_id: 'a' },
    'the only one left counts most',
  );
  assert.deepEqual(synced({}, { a: 'product_side', b: 'unused' }), { asset_ids: [], primary_asset_id: null });

  // The photo's own domain is hero, which takes it out of detail unless the third argument places
  // it there.
  const hero = [{ ...style, asset_id: 'a', id: 'a', style_domain: 'hero' as const }];
  assert.deepEqual(syncStyleDomains(listed, hero).detail.asset_ids, []);
  assert.deepEqual(syncStyleDomains(listed, hero, { a: 'detail' }).detail.asset_ids, ['a']);
});

test('a plan finds the photos of its draft until one of them is another', () => {
  // Only `s1` is bound, so `large` is in the plan just as an auxiliary photo. The mode `none`
  // keeps the hero style out although the draft lists it.
  const image_draft = {
    version_id: 'v1',
    source_bindings: sourcesSnapshot(sources),
    material_selection: {
      ...newDraftSelection(sources, [testSku('s1', '小号')]),
      auxiliary_asset_ids: ['large'],
    },
    reference_mode: 'none',
    style_references: { ...noStyles(), hero: { asset_ids: ['style'], primary_asset_id: 'style' } },
    images: [],
  } as unknown as ImageDraft;
  const resolve = (changes: PreparationRecord = {}, image_draft_version_id = 'v1') => {
    const { preparation } = testPlannedProduct({ operation_plan: { image_draft }, ...changes });
    return resolveDraftSources({ image_draft_version_id }, preparation);
  };
  const found = resolve()?.map(({ asset_id, path, planning_primary }) => [asset_id, path, planning_primary]);
  assert.deepEqual(found, [
    ['front', '/photos/front.png', true],
    ['small', '/photos/small.png', false],
    ['large', '/photos/large.png', false],
  ]);
  assert.equal(resolveDraftSources({}, {}), null);
  assert.throws(() => resolve({}, 'v0'), /来源版本无效/);

  const { attachments = [] } = testPlannedProduct().preparation;
  const changed = (id: string, change: object) =>
    attachments.map(photo => (photo.id === id ? { ...photo, ...change } : photo));
  // `front` has a role chosen in the draft, so its own role may differ. `large` has none, which is
  // why the same change fails below.
  assert.ok(resolve({ attachments: changed('front', { role: 'product_side' }) }), 'the draft says its role');
  assert.ok(resolve({ attachments: changed('style', { role: 'unused' }) }), 'the plan does not use it');
  // In turn: another role, another SKU, another content, and a product that has lost `small` and
  // `large`.
  const broken = [
    changed('large', { role: 'product_side' }),
    changed('large', { sku_ids: ['s1'] }),
    changed('front', { sha256: 'other' }),
    [testAttachment('front', 'product_primary')],
  ];
  for (const photos of broken) assert.throws(() => resolve({ attachments: photos }), /重新规划图片/);
});
