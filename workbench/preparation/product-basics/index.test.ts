/*
 * Pins down the rules for what a model is told, how its category proposals are normalized, when a
 * benchmark is replaced and when a store's certificates count as complete. The tests call the
 * functions directly with small literal inputs and need no services. The certificate tests share
 * one flawless observation, which each case spoils in its own way so that the verdict can be
 * traced to that change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StoreObservation } from '../../../contract/listings/store-observation.ts';
import type { ProductReference } from '../../../contract/products/marketplace-product.ts';
import { MARKETPLACE } from '../../../contract/service-addresses.ts';
import {
  context,
  normalizeClassification,
  platformQualificationObservation,
  saveBenchmark,
} from './index.ts';

test('a model hears only confirmed facts, and of each part that has a text', () => {
  const fact = { id: 'f1', field: '材质', value: '陶瓷', source: '吊牌' };
  const facts = [
    { ...fact, status: 'confirmed' as const },
    { ...fact, id: 'f2', status: 'pending' as const },
  ];
  // The second SKU has no id and so must not become a source. The empty value2 of the first must
  // leave no gap in its summary, which joins 白色 and A1 only.
  const skus = [
    { id: 's1', code: 'A1', value1: '白色', value2: '', price: 1, stock: 1, image: '' },
    { id: '', code: 'A2', value1: '黑色', value2: '', price: 1, stock: 1, image: '' },
  ];
  const known = context({ job: { preparation: { name: '马克杯', facts } }, form: { skus } });
  // Strict equality also shows that the status is left out of what the model gets.
  assert.deepEqual(known.facts, [fact]);
  assert.deepEqual(known.evidence_sources, [
    { id: 'product-name', kind: 'product_name', summary: '马克杯' },
    { id: 'sku-s1', kind: 'sku', summary: '白色 / A1' },
  ]);
});

test('the recommended category is never among its alternatives', () => {
  const candidates = Array.from({ length: 12 }, (_, index) => ({ id: `c${index}`, name: `类目${index}` }));
  // An answer may point to its recommendation by id among the candidates, or give it whole beside
  // a list of alternatives that contains it again. Both must end the same: 12 proposals are cut to
  // 10, and without c3 that leaves 9 alternatives, so c10 and c11 are gone.
  const answers = [
    { candidates, recommended_category: { id: 'c3' } },
    { recommended_category: candidates[3], alternative_categories: candidates },
  ];
  for (const answer of answers) {
    const found = normalizeClassification(answer, {});
    assert.equal(found.recommended_category?.id, 'c3');
    assert.equal(found.candidates.length, 10);
    assert.deepEqual(
      found.alternative_categories.map(({ id }) => id),
      ['c0', 'c1', 'c2', 'c4', 'c5', 'c6', 'c7', 'c8', 'c9'],
    );
  }
});

test('a proposed category needs a name, and keeps its id without one of its own', () => {
  // The first candidate has a path but no name and the second is null, so only the third survives.
  const answer = {
    candidates: [{ path: '家居' }, null, { name: '杯子', path: '家居>餐具/杯子' }],
    alternative_categories: [{ name: '杯子', path: '家居>餐具/杯子' }],
  };
  const { candidates, alternative_categories } = normalizeClassification(answer, {});
  assert.deepEqual(
    candidates.map(({ path }) => path),
    [['家居', '餐具', '杯子']],
  );
  // The same text gives three levels in a candidate but two here, where only the > divides and the
  // slash stays in the name.
  assert.deepEqual(alternative_categories[0]?.path, ['家居', '餐具/杯子']);
  assert.match(candidates[0]?.id ?? '', /^[0-9a-f]{16}$/);
  // The made-up id must come out the same for the same answer, because a seller adopts a candidate
  // by its id.
  assert.equal(normalizeClassification(answer, {}).candidates[0]?.id, candidates[0]?.id);
});

test('an adopted category outlasts a new proposal', () => {
  const current_adopted = {
    id: 'a',
    name: '杯子',
    path: ['杯子'],
    reason: '',
    evidence: [],
    source_refs: [],
  };
  // The existing record holds the category only as current_adopted; normalizing must hand it back
  // as current_adopted_category, with its date.
  const existing = { ...normalizeClassification(null, {}), current_adopted, adopted_at: '2026-01-01' };
  const { current_adopted_category, adopted_at } = normalizeClassification(null, { existing });
  assert.deepEqual([current_adopted_category, adopted_at], [current_adopted, '2026-01-01']);
});

const PAGE = 'https://example.com/goods?id=1';

/**
 * Two main images and no detail images explain the count of 2 and the unavailable detail reference
 * expected below.
 */
function page(title: string, url = PAGE): Partial<ProductReference> {
  const source = { platform: '', url, product_id: '1', captured_at: '' };
  return { source, title, reference_images: { main: [{ url: 'a' }, { url: 'b' }], detail: [] } };
}

test('a benchmark is read again only when the seller wants it, and a failure keeps the last one', () => {
  // The spaces around the address must be trimmed, or it would not match the address in the
  // profile.
  const first = saveBenchmark(null, { url: ` ${PAGE} `, profile: page('旧标题') });
  assert.deepEqual(first.categories.title_keyword_reference.items, [
    { title: '旧标题', mode: 'KEYWORD_REFERENCE' },
  ]);
  assert.equal(first.categories.hero_visual_reference.items[0]?.count, 2);
  assert.equal(first.categories.detail_visual_reference.status, 'unavailable');

  // A benchmark that was read well stays as it is without rerun, even if a newer profile is sent.
  assert.deepEqual(saveBenchmark(first, { url: PAGE, profile: page('新标题') }), first);
  const again = saveBenchmark(first, { url: PAGE, profile: page('新标题'), rerun: true });
  assert.equal(again.categories.title_keyword_reference.items[0]?.title, '新标题');

  // A failed rerun keeps the profile of the good benchmark before it. A second failure starts from
  // a failed one and carries no profile on.
  const failed = saveBenchmark(first, { url: PAGE, error: '页面打不开', rerun: true });
  assert.deepEqual([failed.status, 'last_successful_profile' in failed], ['failed', true]);
  const failedAgain = saveBenchmark(failed, { url: PAGE, error: '页面打不开' });
  assert.equal('last_successful_profile' in failedAgain, false);
  // After a failure no rerun is needed: only a good benchmark holds back a new reading.
  assert.equal(saveBenchmark(failed, { url: PAGE, profile: page('新标题') }).status, 'ready');
});

test('a page of another address is never stored as the benchmark', () => {
  // A missing profile without an error is refused in the same way as a profile of another page.
  for (const profile of [page('标题', 'https://example.com/goods?id=2'), undefined])
    assert.throws(() => saveBenchmark(null, { url: PAGE, profile }), /同次读取校验/);
  assert.throws(() => saveBenchmark(null, {}), /URL不能为空/);
});

const CATEGORY = ['家居', '餐具', '杯子'];

/** A store that has everything that the marketplace demands. */
function observation() {
  const page_url = MARKETPLACE.newProductPage;
  const control = {
    label: '',
    visible: true,
    required: true,
    satisfied: true,
    required_basis: '页面标为必填',
  };
  // Two details are deliberate tests of tolerance: the hash is in capitals, and the controls stand
  // in the reverse of the order that they are compared in after sorting.
  const qualification = {
    complete: true,
    store_id: 'store-1',
    category: CATEGORY,
    source: 'store_browser' as const,
    page_url,
    rule_hash: 'A'.repeat(64),
    controls: [
      { ...control, control_id: 'service.qualification_id_list', label: '店铺资质' },
      { ...control, control_id: 'goods.qualification_images' },
    ] as [typeof control & { control_id: string }, typeof control & { control_id: string }],
  };
  return { complete: true, page_url, qualification };
}

/**
 * The cast lets through the shapes that the cases below spoil. Without a page, the observation may
 * be of any page for new products.
 */
function judge(seen: ReturnType<typeof observation>, store = 'store-1', page?: string) {
  return platformQualificationObservation(seen as unknown as StoreObservation, store, CATEGORY, page);
}

test('a store that lacks a certificate is told which one', () => {
  const seen = observation();
  assert.deepEqual([judge(seen).status, judge(seen).issues], ['clear', []]);
  for (const control of seen.qualification.controls) control.satisfied = false;
  assert.equal(judge(seen).status, 'blocked');
  // The colon and the full stop in the pattern enclose the whole list of names. The control with
  // an empty label appears as 资质图片.
  assert.match(judge(seen).issues.join(), /：店铺资质、资质图片。/);
  // An unsatisfied control that isn't required is not missing, so only the other one is still
  // named.
  seen.qualification.controls[0].required = false;
  assert.match(judge(seen).issues.join(), /：资质图片。/);
});

test('what was not seen completely, or elsewhere, never says that nothing is missing', () => {
  type Seen = ReturnType<typeof observation>;
  // Each case breaks one condition and leaves the others met; its name is the message if the
  // assertion fails.
  const cases: [name: string, spoil: (seen: Seen) => void][] = [
    ['an incomplete page', seen => Object.assign(seen, { complete: false })],
    ['incomplete certificates', ({ qualification }) => Object.assign(qualification, { complete: false })],
    ['another category', ({ qualification }) => Object.assign(qualification, { category: ['家居'] })],
    ['another store', ({ qualification }) => Object.assign(qualification, { store_id: 'store-2' })],
    ['another source', ({ qualification }) => Object.assign(qualification, { source: 'cache' })],
    ['a page beside it', ({ qualification }) => Object.assign(qualification, { page_url: PAGE })],
    ['no rules', ({ qualification }) => Object.assign(qualification, { rule_hash: '' })],
    ['a third control', ({ qualification: { controls } }) => controls.push({ ...controls[0] })],
    ['a hidden control', ({ qualification: { controls } }) => Object.assign(controls[0], { visible: false })],
    [
      'an unclear control',
      ({ qualification: { controls } }) => Object.assign(controls[0], { required: null }),
    ],
    [
      'an unclear answer',
      ({ qualification: { controls } }) => Object.assign(controls[0], { satisfied: '否' }),
    ],
    ['no reason', ({ qualification: { controls } }) => Object.assign(controls[0], { required_basis: ' ' })],
    ['no certificates', seen => Object.assign(seen, { qualification: undefined })],
  ];
  for (const [name, spoil] of cases) {
    // A new observation for each case, because spoil changes it in place.
    const seen = observation();
    spoil(seen);
    assert.equal(judge(seen).status, 'untrusted', name);
  }
  const elsewhere = observation();
  // Both addresses change together so that they still agree, which leaves the kind of page as the
  // only reason for distrust.
  elsewhere.page_url = elsewhere.qualification.page_url = PAGE;
  assert.equal(judge(elsewhere).status, 'untrusted', 'no page for new products');
  const nowhere = observation();
  // Store and observation are both empty and therefore equal; an empty store must be refused all
  // the same.
  nowhere.qualification.store_id = '';
  assert.equal(judge(nowhere, '').status, 'untrusted', 'no store');
  // The observation itself is flawless here, but it was made on a page other than the one asked
  // about.
  const otherProduct = `${MARKETPLACE.newProductPage}?goods_id=1`;
  assert.equal(judge(observation(), 'store-1', otherProduct).status, 'untrusted', 'another product');
});
