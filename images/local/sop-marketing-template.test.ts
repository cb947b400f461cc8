/*
 * Checks how a T1 marketing image is tied to the product behind it: its texts come from its
 * recipe, and its recipe must agree with the facts, photos and SKUs. The cases start from one
 * valid set of data, change it in place and compare the reason of the refusal, where no reason
 * means that the image is accepted. Because of these changes, each case needs a new set.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import type { T1Recipe } from '../../contract/images/marketing-image.ts';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { fact, photo, sku } from '../design/sop-image-director/test-suite.ts';
import { SCENE, type T1Context, textForT1 } from './sop-marketing-template.ts';
import { sceneCards, validateSceneCards } from './sop-t1-scenes.ts';

/**
 * The subtitle and all three card labels are quoted from this text, so a change here must keep
 * "防水", "轻便" and "可折叠" in it.
 */
const FEATURES = '防水、轻便，可折叠';
/**
 * A confirmed fact that says the opposite when only its end is quoted. The case with the footer
 * "木板" relies on that.
 */
const LIMIT = '不适用于墙纸、木板';
/**
 * Spread wherever it is used, so that no card shares the object. One more key, such as a seed, is
 * already refused.
 */
const AI_SCENE = { method: 'ai_scene', version: 1 };

/**
 * Builds valid data anew on each call. The cases pick facts, cards and photos by position, so
 * their order here matters: the feature is fact 1, the main photo is source 1 and the photo of the
 * third card is source 3.
 */
function box(): Required<T1Context> & { recipe: T1Recipe; slot: ImageSlot } {
  const feature = { fact_id: 'feature', text: FEATURES };
  // Number 2 gives "card-2" with the photo "style-2". No card has a generation at first; tests
  // that need one add it.
  const card = (number: number, label: string) => ({
    card_id: `card-${number}`,
    selling_point_id: 'fact:feature',
    asset_id: `style-${number}`,
    asset_sha: `style-${number}`,
    label,
    fact_source: { ...feature },
    status: 'ready' as const,
  });
  // The spaces around the title are deliberate input: they are trimmed in the copy and the image
  // is still accepted, whereas a card label with a leading space is refused.
  const recipe: T1Recipe = {
    template_id: 'T1',
    version: 1,
    primary_asset_id: 'main',
    title: { text: ' 收纳箱 ', fact_source: { fact_id: 'name', text: '收纳箱' } },
    subtitle: { text: '防水', fact_source: { ...feature } },
    footer: { text: FEATURES, fact_source: { ...feature } },
    cards: [card(1, '防水'), card(2, '轻便'), card(3, '可折叠')],
  };
  // The main photo belongs to "s1" alone. That is why the image may be narrowed to "s1" but not to
  // "s2".
  return {
    sources: [
      photo('style-1', 'style_reference'),
      photo('main', 'product_primary', { sku_ids: ['s1'] }),
      photo('style-2', 'style_reference'),
      photo('style-3', 'style_reference'),
    ],
    facts: [
      fact('name', '商品名称', '收纳箱'),
      fact('feature', '特点', FEATURES),
      fact('limit', '注意事项', LIMIT),
    ],
    skus: [sku('s1', '小号'), sku('s2', '大号')],
    recipe,
    slot: {
      id: 'main-1',
      kind: 'main',
      purpose: 'marketing',
      image_type: 'marketing_hero',
      order: 1,
      width: 1024,
      height: 1024,
      sku_ids: [],
      ...textForT1(recipe),
      reference_ids: ['main', 'style-1', 'style-2', 'style-3'],
      recipe: { ...recipe },
    },
  };
}

/** Why the image is refused after a change. Its texts follow its recipe, unless they were changed themselves. */
function faultAfter(change: (data: ReturnType<typeof box>) => unknown): string | undefined {
  const data = box();
  // Changes are made in place, so only a deep copy can show afterwards whether the slot was
  // touched.
  const before = structuredClone(data.slot);
  change(data);
  const { slot, recipe } = data;
  try {
    // A new footer leaves the slot as it was, so the texts are derived again and the fault found
    // is that of the footer, not of an outdated copy. A slot with a changed copy keeps it, or the
    // case would test nothing.
    const texts = isDeepStrictEqual(slot, before) ? textForT1(recipe) : {};
    validateSceneCards({ ...slot, ...texts, recipe: { ...recipe } }, data);
  } catch (error) {
    // Any other error fails the test. Otherwise a mistake in the test data could pass for a
    // refusal.
    assert.ok(error instanceof NeedsReviewError, String(error));
    return error.analysis.reason;
  }
}

test('an image has the texts of its recipe from top to bottom, and each fact once', () => {
  // "防水" stands twice in the copy, as subtitle and as first card, but "feature" is listed once,
  // although five parts cite it.
  const { recipe } = box();
  assert.deepEqual(textForT1(recipe), {
    copy: `收纳箱\n防水\n防水\n轻便\n可折叠\n${FEATURES}`,
    scene: SCENE,
    fact_ids: ['name', 'feature'],
  });
});

test('an image is refused as soon as the product supports one of its parts no more', () => {
  // Every part except the title cites this fact, so one change to it takes the support from all of
  // them.
  const feature = (data: ReturnType<typeof box>) => data.facts[1] as (typeof data.facts)[number];
  // The middle card, "轻便" with the photo "style-2". Giving it "style-1" or "card-1" repeats what
  // the first card has.
  const card = (data: ReturnType<typeof box>) => data.recipe.cards[1] as T1Recipe['cards'][number];
  // Results of the changes are ignored. In the case that joins two steps with &&, push returns the
  // new length 1, so shift runs too and the slot names an SKU that the product no longer has.
  const cases: [fault: string | undefined, change: (data: ReturnType<typeof box>) => unknown][] = [
    [undefined, () => {}],
    [undefined, ({ slot }) => slot.reference_ids.reverse()],
    [undefined, ({ slot }) => slot.sku_ids.push('s1')],

    ['missing_fact', data => Object.assign(feature(data), { status: 'pending' })],
    ['missing_fact', data => Object.assign(feature(data), { sku_ids: ['s1'] })],
    ['fact_changed', data => Object.assign(feature(data), { value: `${FEATURES}，带盖` })],
    ['text_not_confirmed', data => Object.assign(card(data), { label: '轻便、防水' })],
    ['text_not_confirmed', data => Object.assign(card(data), { label: ' 轻便' })],
    [
      'text_not_confirmed',
      ({ recipe }) => (recipe.footer = { text: '木板', fact_source: { fact_id: 'limit', text: LIMIT } }),
    ],
    ['missing_text', ({ recipe }) => Object.assign(recipe.subtitle, { text: ' ' })],

    ['source_missing', ({ sources }) => sources.pop()],
    ['source_changed', ({ sources }) => Object.assign(sources[3] ?? {}, { sha256: 'other' })],
    ['source_id_not_unique', ({ sources }) => sources.push(photo('main', 'style_reference'))],
    ['source_identity', ({ sources }) => Object.assign(sources[1] ?? {}, { role: 'product_front' })],
    ['source_identity', data => Object.assign(card(data), { asset_id: 'style-1', asset_sha: 'style-1' })],
    ['source_identity', ({ slot }) => slot.sku_ids.push('s2')],
    ['source_identity', ({ slot, skus }) => slot.sku_ids.push('s1') && skus.shift()],

    ['invalid_contract', ({ slot }) => Object.assign(slot, { width: 800 })],
    ['invalid_contract', ({ slot }) => Object.assign(slot, { copy: '收纳箱' })],
    ['invalid_contract', ({ slot }) => slot.fact_ids.push('name')],
    ['invalid_contract', ({ slot }) => slot.reference_ids.pop()],
    ['invalid_contract', ({ recipe }) => recipe.cards.pop()],
    ['invalid_contract', data => Object.assign(card(data), { card_id: 'card-1' })],
    ['invalid_contract', data => Object.assign(card(data), { status: 'draft' })],
    ['invalid_contract', data => Object.assign(card(data), { selling_point_id: 'fact:name' })],
    ['invalid_contract', ({ recipe }) => Object.assign(recipe, { version: 2 })],

    ['invalid_generation', data => Object.assign(card(data), { generation: null })],
    ['invalid_generation', data => Object.assign(card(data), { generation: { ...AI_SCENE, seed: 1 } })],
    [
      'invalid_card_id',
      data => Object.assign(card(data), { card_id: '../card', generation: { ...AI_SCENE } }),
    ],
  ];
  // The source of the change serves as the message, since the cases have no names and several
  // expect the same fault.
  for (const [fault, change] of cases) assert.equal(faultAfter(change), fault, String(change));
});

test('only the marked cards get a scene from a model', () => {
  const { recipe } = box();
  // The first two cards stay without a generation, so the expected list holds the third alone.
  Object.assign(recipe.cards[2] ?? {}, { generation: { ...AI_SCENE } });
  assert.deepEqual(sceneCards(recipe), [recipe.cards[2]]);
});
