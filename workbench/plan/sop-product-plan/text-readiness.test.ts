/*
 * Checks `copyInfo` against a product whose texts all pass, then breaks one thing at a time.
 * `completeCopy` builds its records anew for each call, because the tests write straight into
 * them. The remaining tests cover a SKU without a text, a product without any texts, and warnings
 * that leave the listing complete.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { adoptedCopy, type CopySkill } from '../../../contract/products/listing-texts.ts';
import type { PreparationRecord, ProductFact } from '../../../contract/products/preparation.ts';
import { testSku } from '../../../images/plans/test-planned-product.ts';
import { copyInfo, factsDigest } from './text-readiness.ts';

const FACT: ProductFact = { id: 'f1', field: '材质', value: '塑料', source: '包装', status: 'confirmed' };
/**
 * It rests on `f1`, the only fact of the product, so a point that names `f2` has nothing behind
 * it.
 */
const POINT = { text: '可折叠', fact_ids: ['f1'] };
const TITLE = '折叠收纳箱';

/** A product whose texts are all adopted. */
function completeCopy() {
  // The row has the id of the form's only SKU; the faulty case breaks this link by changing the
  // form to `s2`.
  const sku_copy = [{ id: 's1', value1: '白色', value2: '小号', fact_ids: [] }];
  // The title keeps a digest of the facts it was made from. Changing 塑料 to 玻璃 therefore makes it
  // invalid, although its wording stays the same.
  const copy_skills = {
    title: {
      adopted: {
        ...adoptedCopy('title', TITLE, 'system_default'),
        title_rule: { valid: true, title: TITLE, reasons: [] },
        facts_digest: factsDigest([FACT]),
      },
    },
    selling_points: { adopted: adoptedCopy('selling_points', Array(6).fill(POINT), 'manual') },
    sku_copy: { adopted: adoptedCopy('sku_copy', sku_copy, 'manual') },
    description: { adopted: adoptedCopy('description', '折叠后不占地方', 'manual') },
  };
  const form: DraftForm = { skus: [testSku('s1', '小号')] };
  // `satisfies` checks the record but keeps its exact type, so the tests can reach
  // `copy_skills.title.adopted` without handling absent fields.
  return { preparation: { facts: [FACT], copy_skills } satisfies PreparationRecord, form };
}

type Product = ReturnType<typeof completeCopy>;

test('a listing has all its texts until something about one of them is wrong', () => {
  const { preparation, form } = completeCopy();
  // This has to hold first: only then is a blocker in the loop below the result of the one change
  // made there.
  const complete = copyInfo(preparation, form);
  assert.deepEqual([complete.completed, complete.warnings], [true, []]);

  // A title can fail by its wording or by its facts, with the same code. The invalidated
  // description still has its text, so the mark alone blocks it.
  const faults: [string, CopySkill, change: (product: Product) => unknown][] = [
    [
      'copy_title_invalid',
      'title',
      ({ preparation }) => (preparation.copy_skills.title.adopted.value = '箱'),
    ],
    ['copy_title_invalid', 'title', ({ preparation }) => (preparation.facts = [{ ...FACT, value: '玻璃' }])],
    [
      'copy_selling_points_invalid',
      'selling_points',
      ({ preparation }) =>
        (preparation.copy_skills.selling_points.adopted.value = [{ text: '防水', fact_ids: ['f2'] }]),
    ],
    ['copy_sku_copy_invalid', 'sku_copy', ({ form }) => (form.skus = [testSku('s2', '小号')])],
    [
      'copy_description_missing',
      'description',
      ({ preparation }) => Object.assign(preparation.copy_skills, { description: {} }),
    ],
    [
      'copy_invalidated',
      'description',
      ({ preparation }) => Object.assign(preparation.copy_skills.description, { invalidated: true }),
    ],
    [
      'copy_advertising_blocker',
      'description',
      ({ preparation }) => (preparation.copy_skills.description.adopted.value = '最佳收纳'),
    ],
  ];
  for (const [code, field, change] of faults) {
    // A new product for each fault keeps the earlier ones from adding blockers.
    const product = completeCopy();
    change(product);
    const { blocking_items, completed } = copyInfo(product.preparation, product.form);
    // The whole list is compared, so a fault that also blocks a second text would fail here.
    assert.deepEqual(
      blocking_items.map(item => [item.code, item.field]),
      [[code, field]],
    );
    assert.equal(completed, false);
  }
});

test('a new SKU without a text is not left to a model', () => {
  const { preparation, form } = completeCopy();
  // With both values blank there is nothing to write a text from, so the reason asks the seller to
  // fill in the SKU or remove it.
  form.skus?.push({ ...testSku('s2', ''), value1: '' });
  assert.match(copyInfo(preparation, form).blocking_items[0]?.reason ?? '', /填写，或移除这个SKU/);
});

test('a product without texts lacks all but the audiences', () => {
  // The form is left out too, which must not throw.
  const { blocking_items, skills } = copyInfo({});
  assert.deepEqual(
    blocking_items.map(({ code }) => code),
    [
      'copy_title_missing',
      'copy_selling_points_missing',
      'copy_sku_copy_missing',
      'copy_description_missing',
    ],
  );
  // Audiences are optional, so their absence gives neither a blocker nor an entry.
  assert.equal('audiences' in skills, false);
});

test('the seller is warned of words that only some listings may use, and of texts that contradict the source', () => {
  const { preparation, form } = completeCopy();
  const { selling_points, sku_copy } = preparation.copy_skills;
  // A single point in place of six falls below the recommended number, and its 防水 is among the
  // banned words given below. In the SKU text, 密封 goes against the 无盖 of the form.
  selling_points.adopted.value = [{ ...POINT, text: '防水' }];
  sku_copy.adopted.value = [{ id: 's1', value1: '密封白色', value2: '小号', fact_ids: [] }];
  const { warnings, completed } = copyInfo(
    {
      ...preparation,
      operation_plan: { rule_words: { banned: ['防水'], illegal: [], scope: [], notice: '' } },
    },
    { ...form, skus: [{ ...testSku('s1', '小号'), value1: '白色无盖' }] },
  );
  assert.deepEqual(
    warnings.map(({ code }) => code),
    ['fact_conflict_warnings', 'copy_rule_warning', 'selling_points_below_recommendation'],
  );
  // Warnings inform the seller but don't keep the texts from being complete.
  assert.equal(completed, true);
});
