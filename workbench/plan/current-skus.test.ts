/*
 * Runs plans through `withCurrentSkus`, once by way of `promote` and once directly, and has
 * `verify` or `validate` judge the result against the product's form.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { operate, promote } from '../../images/plans/sop-image-workbench/index.ts';
import { testAttachment, testPlannedProduct } from '../../images/plans/test-planned-product.ts';
import { planning, withCurrentSkus } from './current-skus.ts';
import { modelPlan } from './sop-product-plan/test-model-plan.ts';
import { validate } from './sop-product-plan/validate.ts';
import { build, verify } from './sop-sku-plan.ts';

test("finished images become those of the plan's SKUs", () => {
  const product = testPlannedProduct();
  const { preparation, form, item_code } = product;
  Object.assign(form, { spec1: '颜色分类', spec2: '规格' });
  const { draft } = operate(product, { operation: 'create', image_system_version: 2 }, planning);
  assert.ok(draft);
  // The SKU plan is built without images, so the image ids checked below have to come from
  // `promote`, which gets `planning` for this.
  preparation.operation_plan = { proposed: { sku_plan: build({ form, item_code }) } };
  const { sku_plan, images } = promote(product, draft, planning).proposed ?? {};
  assert.ok(sku_plan);
  assert.ok(sku_plan.combinations.every(({ image_plan_ids }) => image_plan_ids.length === 1));
  assert.equal(verify(sku_plan, { form, images, item_code }), true);
});

test('a proposed plan stays valid when the seller removes a SKU', () => {
  const attachments = [testAttachment('front', 'product_primary')];
  const product = testPlannedProduct({ attachments });
  const plan = modelPlan(product);
  // The plan was made before this line and still has the first SKU, which the form now loses.
  Object.assign(product.form, { skus: product.form.skus?.slice(1), spec1: '颜色分类', spec2: '规格' });
  // The old plan has to be refused first. Otherwise the next line would pass even if
  // `withCurrentSkus` did nothing.
  assert.throws(() => validate(plan, product), /SKU/);
  validate(withCurrentSkus(plan, product), product);
});
