/*
 * Compares what the seller adopted with what the listing's draft says now, and returns one row for
 * each mismatch, with both sides already written as display text. Changes to images and the rows
 * from differencesOf come first. Prices, stock and targets follow only when there is an adopted
 * version that isn't limited to the product plan. Rows are compared after formatting, so one
 * remains only when the seller would read two different texts.
 */
import { categoryNames, type DraftAttribute, targetStores } from '../../../contract/drafts.ts';
import type { PlannedJob } from '../open-product/index.ts';
import { type Difference, differencesOf } from './adopted-plan.ts';

/** What the listing's draft says otherwise than the adopted plan. */
export function differences(job: PlannedJob, storeName: (id: string) => string): Difference[] {
  const { form, preparation } = job;
  const {
    adopted,
    adopted_version: version,
    image_anchor_reclassification,
  } = preparation.operation_plan ?? {};
  // An empty list also stands for a product without an adopted plan, so callers can't tell that
  // apart from a draft that agrees.
  if (!adopted) return [];
  return [
    ...(image_anchor_reclassification
      ? [{ name: '商品照片', adopted: '采用时的用途', draft: '用途或SKU有改动' }]
      : []),
    ...differencesOf(job, form),
    // Without stores, the seller settles all else in the listing builder.
    ...(version && !version.product_plan_only
      ? [...offerDifferences(job), ...targetDifferences(job, storeName)]
      : []),
  ];
}

/** What buyers pay, and how much there is. */
function offerDifferences({ form, preparation }: PlannedJob): Difference[] {
  const planned = preparation.operation_plan?.adopted?.sku_plan?.combinations ?? [];
  return planned.flatMap(({ sku_id, sku_code, price, inventory_policy: policy }) => {
    const sku = form.skus?.find(({ id }) => id === sku_id);
    // A planned SKU that the draft no longer has gives no rows here.
    if (!sku) return [];
    const name = sku_code || sku.code;
    const prices = { name: `${name} 售价`, adopted: yuan(price), draft: yuan(sku.price) };
    // Only a policy of sku_stock has a planned number. For others the draft's own stock stands on
    // both sides, so the filter below drops the row.
    const stock = policy.source === 'sku_stock' ? policy.stock : sku.stock;
    const stocks = { name: `${name} 库存`, adopted: String(stock), draft: String(sku.stock) };
    return [prices, stocks].filter(({ adopted, draft }) => adopted !== draft);
  });
}

function targetDifferences(
  { form, preparation }: PlannedJob,
  storeName: (id: string) => string,
): Difference[] {
  const adopted = preparation.operation_plan?.adopted_version?.builder_snapshot;
  if (!adopted) return [];
  // The order of the ids counts, since the joined names are compared as one text.
  const stores = (ids: string[]) => ids.map(storeName).join('、');
  const attributes = (list: DraftAttribute[]) =>
    list.map(({ name, value }) => `${name}：${value}`).join('；');
  const rows: Difference[] = [
    { name: '目标店铺', adopted: stores(adopted.store_ids), draft: stores(targetStores(form)) },
    { name: '发布日期', adopted: adopted.publish_date, draft: form.publish_date ?? '' },
    { name: '类目', adopted: adopted.category.join(' / '), draft: categoryNames(form).join(' / ') },
    { name: '商品属性', adopted: attributes(adopted.attributes), draft: attributes(form.attributes ?? []) },
  ];
  return rows.filter(({ adopted, draft }) => adopted !== draft);
}

function yuan(price: number | null): string {
  // A missing price reads 没有, while a price of 0 reads 0.00 元, so the two count as different.
  return price === null ? '没有' : `${price.toFixed(2)} 元`;
}
