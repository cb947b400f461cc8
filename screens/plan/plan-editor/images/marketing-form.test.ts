/*
 * Checks the marketing form's pure functions against one small set of facts, SKUs and photos. The
 * choices in FORM are taken from the options that factPartOptions makes, so the tests use the same
 * texts as the selects. From there they follow a form to a recipe and back, through photo swaps
 * and through the problems that stop it, and last they check which images can be the slot.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { T1Recipe } from '../../../../contract/images/marketing-image.ts';
import type { ImageFact, ImageSlot } from '../../../../contract/images/planned-image.ts';
import type { Attachment } from '../../../../contract/products/attachments.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import {
  factPartOptions,
  marketingSlots,
  materialsOf,
  newForm,
  recipeOf,
  savedForm,
  type T1Form,
  type T1FormCard,
  withPhoto,
} from './marketing-form.ts';

const fact = (id: string, field: string, value: string, more: Partial<ImageFact> = {}): ImageFact => ({
  id,
  field,
  value,
  status: 'confirmed',
  ...more,
});
const photo = (id: string, role = 'product_front'): Attachment => ({
  id,
  role,
  name: `${id}.png`,
  sha256: `sha-${id}`,
  dimensions: { width: 800, height: 800 },
});

/**
 * Only f1 and f2 give choices: f3 belongs to one of the two SKUs, and f4 isn't confirmed.
 */
const FACTS = [
  fact('f1', '材质', '304不锈钢，加厚，防滑'),
  fact('f2', '用途', '不适用于墙纸、木板'),
  fact('f3', '颜色', '白色', { sku_ids: ['s1'] }),
  fact('f4', '产地', '宁波', { status: 'pending' }),
];
const SKUS = [{ id: 's1' }, { id: 's2' }] as never;
/**
 * Photo e is left out for its role, which leaves exactly the four photos that a form needs.
 */
const MATERIALS = materialsOf(
  FACTS as never,
  [photo('a', 'product_primary'), photo('b'), photo('c'), photo('d'), photo('e', 'qualification')],
  SKUS,
);
/**
 * Taken by position: three pieces of f1, then f2 as a whole. A change in how facts are split
 * shifts these names.
 */
const [STEEL = '', THICK = '', GRIP = '', LIMIT = ''] = factPartOptions(MATERIALS.facts).map(
  ({ value }) => value,
);

const card = (fact: string, asset: string, generation = false): T1FormCard => ({ fact, asset, generation });
const FORM: T1Form = {
  primary: 'a',
  title: STEEL,
  subtitle: THICK,
  footer: LIMIT,
  cards: [card(STEEL, 'b'), card(THICK, 'c', true), card(GRIP, 'd')],
};

test('only texts that hold for every SKU can be chosen, in pieces that can stand alone', () => {
  assert.deepEqual(
    factPartOptions(MATERIALS.facts).map(({ label }) => label),
    ['材质：304不锈钢', '材质：加厚', '材质：防滑', '用途：不适用于墙纸、木板'],
  );
  // The exact text matters, because choices are compared as strings and the key order is part of
  // them.
  assert.equal(STEEL, '{"fact_id":"f1","text":"304不锈钢"}');
  assert.deepEqual(
    MATERIALS.photos.map(({ id, isPrimary }) => [id, isPrimary]),
    [
      ['a', true],
      ['b', false],
      ['c', false],
      ['d', false],
    ],
  );
});

test('a form becomes a recipe, and the recipe the same form again', () => {
  const recipe = recipeOf(FORM, MATERIALS) as T1Recipe;
  // The second card is the one with a scene. It still keeps its photo, and its label is one piece
  // while fact_source holds the whole fact.
  assert.deepEqual(recipe.cards[1], {
    card_id: 'card-2',
    selling_point_id: 'fact:f1',
    asset_id: 'c',
    asset_sha: 'sha-c',
    label: '加厚',
    fact_source: { fact_id: 'f1', text: '304不锈钢，加厚，防滑' },
    status: 'ready',
    generation: { method: 'ai_scene', version: 1 },
  });
  const images = [{ kind: 'main', image_type: 'marketing_hero', recipe }] as unknown as ImageSlot[];
  assert.deepEqual(savedForm({ images }), FORM);
});

test('a photo that is chosen twice changes places with the other one', () => {
  const places = ({ primary, cards }: T1Form) => [primary, ...cards.map(({ asset }) => asset)].join('');
  assert.equal(places(newForm(MATERIALS)), 'abcd');
  // Card 3 had d and takes b, so card 1, which had b, gets d.
  assert.equal(places(withPhoto(FORM, 2, 'b')), 'adcb');
  assert.equal(places(withPhoto(FORM, 'primary', 'c')), 'cbad');
});

test('the seller learns what keeps a form from being saved', () => {
  // The fact f1 still exists, but its value doesn't say this text.
  const gone = JSON.stringify({ fact_id: 'f1', text: '耐热' });
  const cases: [Partial<T1Form>, RegExp][] = [
    [{ primary: '' }, /请选择主照片/],
    [{ footer: '' }, /请选择底部总结/],
    [{ subtitle: gone }, /副标题依据的商品事实有改动/],
    [{ cards: [card(STEEL, 'b'), card(THICK, 'x'), card(GRIP, 'd')] }, /卡片2的照片已不能使用/],
    [{ cards: [card(STEEL, 'b'), card(THICK, 'b'), card(GRIP, 'd')] }, /同一张照片只能用一次/],
  ];
  // Each case spoils one thing in a valid form, so the problem found can only come from that
  // change.
  for (const [change, problem] of cases) {
    const result = recipeOf({ ...FORM, ...change }, MATERIALS);
    assert.match('problem' in result ? result.problem : 'none', problem);
  }
});

test('a plain main image becomes a marketing image only in a plan without any', () => {
  const plain = { id: 'plain', kind: 'main' } as ImageSlot;
  const marketing = { ...plain, id: 'marketing', purpose: 'marketing' };
  const slots = (plan: ProductPlan) => marketingSlots(plan).map(({ id }) => id);
  // Of two plain images only the first is offered.
  assert.deepEqual(slots({ image_system_version: 1, images: [plain, { ...plain, id: 'other' }] }), ['plain']);
  assert.deepEqual(slots({ image_system_version: 1, images: [plain, marketing] }), ['marketing']);
  assert.deepEqual(slots({ image_system_version: 2, images: [plain] }), []);
});
