/*
 * Checks how autoTypeUnifiedImages turns the images that a model has described into ones drawn
 * from the product's photo. The fixtures give a product with one primary photo and three style
 * photos, and a plan whose selling points are backed by confirmed facts. The first two tests call
 * the function directly and compare backgrounds, detail types and object identity. The last one
 * also passes the result through validate, so a marketing image has to satisfy the plan's own
 * rules as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ImageSlot } from '../../../../contract/images/planned-image.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { PlannedProduct } from '../../../../images/plans/planned-product.ts';
import { testAttachment, testPlannedProduct } from '../../../../images/plans/test-planned-product.ts';
import { modelPlan } from '../test-model-plan.ts';
import { validate } from '../validate.ts';
import { autoTypeUnifiedImages } from './drawn-by-templates.ts';

const STYLES = ['a', 'b', 'c'];
const POINTS = ['可折叠', '带盖', 'PP塑料'];

function product(): PlannedProduct {
  const styles = STYLES.map(id => testAttachment(id, 'style_reference'));
  // One primary photo is a precondition of any typing; the style photos are there for the cards of
  // the marketing image.
  return testPlannedProduct({ attachments: [testAttachment('front', 'product_primary'), ...styles] });
}

/**
 * Pairs photo a with the first selling point, b with the second and c with the third. The spaces
 * around the note show that notes are trimmed before they are compared.
 */
const bindings = STYLES.map((attachment_id, index) => ({
  attachment_id,
  kind: '参考图',
  note: ` ${POINTS[index]} `,
}));

function planWith(change: (images: ImageSlot[]) => unknown = () => {}): ProductPlan {
  const plan = modelPlan(product());
  // A selling point becomes a card only when it names exactly one fact that says the same words,
  // so the fact ids here have to match the test product's facts.
  plan.selling_points = POINTS.map(text => ({
    text,
    fact_ids: [text === 'PP塑料' ? 'material' : 'feature'],
  }));
  change(plan.images ?? []);
  return plan;
}

/**
 * Reduces a plan to one word per image, leaving SKU images out: a standard image gives its
 * background, a typed detail its type, and an image that is still just described gives ''.
 */
const shapes = ({ images = [] }: ProductPlan) =>
  images
    .filter(({ kind }) => kind !== 'sku')
    .map(image => image.recipe?.background ?? image.detail_type ?? '');

test('a described image is drawn from the product when its photo and data allow it', () => {
  const cases: [name: string, change: (images: ImageSlot[]) => unknown, shapes: string[]][] = [
    ['as proposed', () => {}, ['#ffffff', '#f5f5f5', '', 'D1', 'D2', 'D3']],
    [
      'a SKU that the photo does not show',
      ([first]) => Object.assign(first ?? {}, { sku_ids: ['s1'] }),
      ['', '#ffffff', '#f5f5f5', 'D1', 'D2', 'D3'],
    ],
    [
      'a marketing image and one that is typed already',
      ([first, second]) => {
        Object.assign(first ?? {}, { purpose: 'marketing' });
        // The typed image uses up the first of the two backgrounds, so the third main image gets
        // '#f5f5f5' and the marketing one is passed over.
        Object.assign(second ?? {}, { image_type: 'standard_hero', recipe: { background: '#ffffff' } });
      },
      ['', '#ffffff', '#f5f5f5', 'D1', 'D2', 'D3'],
    ],
    [
      'more detail images than the product has data for',
      images =>
        images.push(...[4, 5, 6].map(order => ({ ...(images[5] as ImageSlot), id: `detail-${order}` }))),
      ['#ffffff', '#f5f5f5', '', 'D1', 'D2', 'D3', 'D5', 'D7', ''],
    ],
  ];
  for (const [name, change, expected] of cases) {
    const plan = planWith(change);
    const before = structuredClone(plan);
    // With no bindings there are no cards, so the main image left over after the two backgrounds
    // stays untyped.
    const typed = autoTypeUnifiedImages(plan, product(), []);
    assert.deepEqual(shapes(typed), expected, name);
    // The typing has to build new objects; the plan handed in must not change.
    assert.deepEqual(plan, before);
    const details = typed.images?.filter(({ detail_type }) => detail_type);
    // The detail images and the items of the detail plan must agree in id and sequence, with order
    // counting from 1.
    assert.deepEqual(
      details?.map(({ id, order }) => [id, order]),
      typed.detail_plan?.items.map(({ id }, index) => [id, index + 1]),
    );
  }
});

test('without one main photo, and with images that nobody can read, a plan stays as it is', () => {
  const two = testPlannedProduct();
  const plan = planWith();
  // Strict equality on objects: the very same plan has to come back, not a copy.
  assert.equal(autoTypeUnifiedImages(plan, two, bindings), plan);
  // The last value is a list of records, but its image has no sku_ids, which the later steps read.
  for (const images of [null, 'none', [null], [{ kind: 'main' }]]) {
    const broken = { ...plan, images } as unknown as ProductPlan;
    assert.equal(autoTypeUnifiedImages(broken, product(), bindings), broken);
  }
});

test('three selling points with a photo each make a marketing image', () => {
  const heroOf = (rows: typeof bindings, plan = planWith()) => {
    const typed = validate(autoTypeUnifiedImages(plan, product(), rows), product());
    return typed.images?.find(({ image_type }) => image_type === 'marketing_hero');
  };
  const hero = heroOf(bindings);
  assert.equal(hero?.id, 'main-3');
  assert.deepEqual(hero.reference_ids, ['front', ...STYLES]);
  // The lines are the title, the subtitle taken from the first card, the three card labels and the
  // footer taken from the third card.
  assert.equal(hero.copy, ['折叠收纳箱', '可折叠', ...POINTS, 'PP塑料'].join('\n'));

  const withThird = (change: object) =>
    bindings.map((row, index) => (index === 2 ? { ...row, ...change } : row));
  // In turn: two cards, four cards, a photo used twice, a photo that isn't a style reference, a
  // note that matches no selling point, a text used twice, and a kind that can't show a selling
  // point.
  const cases = [
    bindings.slice(1),
    [...bindings, ...bindings.slice(2)],
    withThird({ attachment_id: 'a' }),
    withThird({ attachment_id: 'front' }),
    withThird({ note: '塑料' }),
    withThird({ note: '可折叠' }),
    withThird({ kind: '白底图' }),
  ];
  for (const rows of cases) assert.equal(heroOf(rows), undefined, JSON.stringify(rows));

  // The product's photo doesn't show this SKU.
  const ofOneSku = planWith(images => Object.assign(images[2] ?? {}, { sku_ids: ['s1'] }));
  assert.equal(heroOf(bindings, ofOneSku), undefined);
});
