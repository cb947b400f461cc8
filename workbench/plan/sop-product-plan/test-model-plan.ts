/*
 * Builds a plan for tests from the facts and SKUs of the given product, so the ids in its selling
 * points and SKU texts are ones the product has.
 */
import type { ImageKind, ImageSlot } from '../../../contract/images/planned-image.ts';
import type { ProductPlan } from '../../../contract/products/plan.ts';
import { factsOf, type PlannedProduct, skusOf } from '../../../images/plans/planned-product.ts';

/** A plan as a model proposes it: it only describes the images. */
export function modelPlan(product: PlannedProduct): ProductPlan {
  // Each SKU gives one row of text and one image, so a product without SKUs gets only the three
  // main and three detail images.
  const skus = skusOf(product);
  const points = factsOf(product).map(({ id, value }) => ({ text: value, fact_ids: [id] }));
  return {
    schema_version: 1,
    direction: '围绕收纳介绍商品',
    title: '折叠收纳箱'.repeat(6),
    audiences: [{ description: '注重整洁的家庭', status: 'hypothesis' }],
    selling_points: points,
    sku_copy: skus.map(({ id, value1, value2 }) => ({ id, value1, value2, fact_ids: [] })),
    images: [
      ...[1, 2, 3].map(order => image('main', order)),
      ...[1, 2, 3].map(order => image('detail', order)),
      ...skus.map(({ id }, index) => ({ ...image('sku', index + 1), sku_ids: [id] })),
    ],
  };
}

/**
 * The fact and reference ids are fixed, so they only point at something in a product that has
 * `feature` and `front`. `sku_ids` starts empty, and the caller fills it for SKU images.
 */
function image(kind: ImageKind, order: number): ImageSlot {
  const size = kind === 'detail' ? { width: 750, height: 1000 } : { width: 1024, height: 1024 };
  const content = {
    copy: '可折叠，带盖',
    scene: '商品居中',
    fact_ids: ['feature'],
    reference_ids: ['front'],
  };
  return { id: `${kind}-${order}`, kind, order, sku_ids: [], ...size, ...content, status: 'planned' };
}
