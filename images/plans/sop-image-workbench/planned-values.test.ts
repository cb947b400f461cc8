/*
 * Checks that references noted for an image go stale only when the content behind them changes.
 * The first test takes references from `contentReferences`, alters a copy of the product and
 * compares each stored digest with the one `currentValues` gives now. The second runs
 * `bindContent` twice on one record to show that ids stay stable.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { testPlannedProduct } from '../test-planned-product.ts';
import { sourcesSnapshot } from './photos-in-plan.ts';
import { bindContent, contentReferences, currentValues } from './planned-values.ts';

/**
 * Both 'gone' ids match nothing and yield no reference. With `sku_ids` empty, s2 is reached only
 * through the D5 row.
 */
const slot = {
  id: 'i',
  kind: 'detail',
  order: 1,
  width: 750,
  height: 1000,
  copy: '',
  scene: '',
  sku_ids: [],
  fact_ids: ['material', 'gone'],
  reference_ids: ['front', 'gone'],
  selling_point_binding_id: 'point',
  recipe: { detail_type: 'D5', structured: { rows: [{ sku_id: 's2' }] } },
} as unknown as ImageSlot;

test('an image is outdated by what it shows, and by nothing else', () => {
  const product = testPlannedProduct();
  const references = contentReferences(product, sourcesSnapshot(product.sources))(slot);
  assert.deepEqual(
    references.map(({ kind, id, excerpt }) => [kind, id, excerpt]),
    [
      ['asset', 'front', 'front.png'],
      ['fact', 'material', 'PP塑料'],
      ['sku', 's2', '白色 / 大号'],
      ['selling_point', 'point', '可折叠'],
    ],
  );

  // The clone keeps one case from leaking into the next. `currentValues` remembers its answers, so
  // each case needs a new one.
  const outdated = (change: (changed: typeof product) => void) => {
    const changed = structuredClone(product);
    change(changed);
    const digestNow = currentValues(changed.preparation, changed.form);
    return references.filter(reference => digestNow(reference) !== reference.digest).map(({ kind }) => kind);
  };
  const { facts = [], attachments = [] } = product.preparation;
  const withFact = (change: object) =>
    facts.map(fact => (fact.id === 'material' ? { ...fact, ...change } : fact));
  assert.deepEqual(
    outdated(() => {}),
    [],
  );
  assert.deepEqual(
    outdated(({ preparation, form }) => {
      // None of these enter a digest: SKUs are found by id, so their order doesn't count either.
      preparation.revision = 9;
      preparation.facts = withFact({ source: '质检报告' });
      form.skus?.reverse().forEach(sku => {
        sku.price = 1;
      });
    }),
    [],
    'nothing that the image shows',
  );
  // Content that is removed or no longer confirmed has the digest undefined, which differs from
  // the stored one.
  const cases: [string[], (changed: typeof product) => void][] = [
    [['fact'], ({ preparation }) => (preparation.facts = withFact({ value: 'ABS塑料' }))],
    [['fact'], ({ preparation }) => (preparation.facts = withFact({ status: 'conflict' }))],
    [['asset'], ({ preparation }) => (preparation.attachments = attachments.slice(1))],
    [['sku'], ({ form }) => (form.skus = form.skus?.slice(0, 1))],
    [['sku'], ({ form }) => Object.assign(form.skus?.[1] ?? {}, { value2: '特大号' })],
    [['selling_point'], ({ preparation }) => (preparation.copy_skills = {})],
  ];
  for (const [kinds, change] of cases) assert.deepEqual(outdated(change), kinds, String(change));
});

test('adopted texts get an id once', () => {
  const { preparation } = testPlannedProduct();
  const points = preparation.copy_skills?.selling_points?.adopted?.value ?? [];
  points.push({ text: '带盖', fact_ids: ['feature'] });
  bindContent(preparation);
  const [own, made] = points.map(({ binding_id }) => binding_id);
  // The first point already has an `id`, which serves as its binding, so no `binding_id` is added.
  assert.equal(own, undefined);
  assert.ok(made);
  bindContent(preparation);
  assert.equal(points[1]?.binding_id, made);
});
