/*
 * Checks how editRecipes turns a plain main image into a marketing image, and when it refuses to.
 * The recipe isn't written by hand: autoTypeUnifiedImages makes it for the same plan and product,
 * and the test sends it back as a seller's wish.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SellingPoint } from '../../../../contract/images/planned-image.ts';
import { testAttachment, testPlannedProduct } from '../../../../images/plans/test-planned-product.ts';
import { autoTypeUnifiedImages } from '../../../plan/sop-product-plan/index.ts';
import { modelPlan } from '../../../plan/sop-product-plan/test-model-plan.ts';
import { editRecipes } from './image-edits.ts';

const POINTS: SellingPoint[] = [
  { text: '可折叠', fact_ids: ['feature'] },
  { text: '带盖', fact_ids: ['feature'] },
  { text: 'PP塑料', fact_ids: ['material'] },
];

test('one plain main image can become the marketing image, with nothing but what its recipe says', () => {
  const styles = ['a', 'b', 'c'];
  const attachments = styles.map(id => testAttachment(id, 'style_reference'));
  const product = testPlannedProduct({
    attachments: [testAttachment('front', 'product_primary'), ...attachments],
  });
  const plan = { ...modelPlan(product), selling_points: POINTS, image_system_version: 1 as const };
  // Each selling point is bound to the style photo at the same index: the first to 'a', the last
  // to 'c'.
  const bindings = POINTS.map(({ text }, index) => {
    return { attachment_id: styles[index] ?? '', kind: '参考图', note: text };
  });
  const { images } = autoTypeUnifiedImages(plan, product, bindings);
  const recipe = images?.find(({ image_type }) => image_type === 'marketing_hero')?.recipe;
  const wish = (id: string, changes: object = {}) => ({
    id,
    image_type: 'marketing_hero',
    recipe,
    ...changes,
  });

  // The edit returns a new plan. The original stays plain, and the refusals below start from it
  // again.
  const edited = editRecipes(plan, [wish('main-1')], product);
  const [hero] = edited.images ?? [];
  assert.deepEqual([hero?.purpose, hero?.reference_ids], ['marketing', ['front', ...styles]]);
  assert.match(hero?.copy ?? '', /^折叠收纳箱\n可折叠\n/);
  // Repeating the edit works, because an image that already is a marketing image needn't qualify
  // as a plain one.
  editRecipes(edited, [wish('main-1')], product);

  const second = /不能改为营销主图/;
  // The limit holds across calls and within one: in the next case, the second entry already sees
  // the marketing image that the first has made.
  assert.throws(() => editRecipes(edited, [wish('main-2')], product), second);
  assert.throws(() => editRecipes(plan, [wish('main-1'), wish('main-2')], product), second);
  const ownText = [wish('main-1', { copy: '新品' })];
  assert.throws(() => editRecipes(plan, ownText, product), /不允许直接修改文案或引用素材/);
  const otherFact = { ...recipe, title: { text: '防水', fact_source: { fact_id: 'feature', text: '防水' } } };
  assert.throws(() => editRecipes(plan, [wish('main-1', { recipe: otherFact })], product), /商品事实已修改/);
});
