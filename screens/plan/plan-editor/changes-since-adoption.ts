import {
  categoryNames,
  type DraftAttribute,
  type DraftForm,
  type DraftSku,
  targetStores,
} from '../../../contract/listings/drafts.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';
import { imageSource } from '../image-source.ts';
import type { PlannedJob } from '../open-product/index.ts';

/** A text that isn't the same in the adopted plan and in the draft. Undefined where the text doesn't exist. */
export interface Difference {
  name: string;
  adopted?: string;
  draft?: string;
}

export const TITLE = '商品标题';

/** What the listing's draft says otherwise than the adopted plan. */
export function differences(job: PlannedJob, storeName: (id: string) => string): Difference[] {
  const { form, preparation } = job;
  const {
    adopted,
    adopted_version: version,
    image_anchor_reclassification,
  } = preparation.operation_plan ?? {};
  if (!adopted) return [];
  return [
    ...(image_anchor_reclassification
      ? [{ name: '商品照片', adopted: '采用时的用途', draft: '用途或SKU有改动' }]
      : []),
    ...textDifferences(job, form),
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
    if (!sku) return [];
    const name = sku_code || sku.code;
    const prices = { name: `${name} 售价`, adopted: yuan(price), draft: yuan(sku.price) };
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
  return price === null ? '没有' : `${price.toFixed(2)} 元`;
}

/**
 * The texts that were changed in the draft since the plan was adopted. A listing with the seller's own images can also have
 * other SKUs than its plan.
 */
export function textDifferences(job: PlannedJob, { title = '', skus = [] }: DraftForm): Difference[] {
  const { preparation } = job;
  const { adopted: plan, adopted_version: version } = preparation.operation_plan ?? {};
  const { title: planned = '', sku_copy = [] } = plan ?? {};
  const canHaveOthers = version?.product_plan_only && imageSource(job) !== 'made';
  const adopted = new Map(sku_copy.map(row => [row.id, row]));
  const own = new Map(skus.map(sku => [sku.id, sku]));
  const rows = [...new Set([...adopted.keys(), ...own.keys()])].map((id, index) => ({
    name: `SKU ${index + 1}`,
    adopted: textOf(adopted.get(id)),
    draft: textOf(own.get(id)),
  }));
  return [
    ...(title === planned ? [] : [{ name: TITLE, adopted: planned, draft: title }]),
    ...rows
      .filter(({ adopted, draft }) => adopted !== draft)
      .filter(({ adopted, draft }) => !canHaveOthers || (adopted !== undefined && draft !== undefined)),
  ];
}

/**
 * Gives the draft the adopted texts again, and a spec that the seller has given up its name. SKUs that were added or removed
 * stay so.
 */
export function withAdoptedTexts({ preparation }: PlannedJob): (form: DraftForm) => Partial<DraftForm> {
  const { title, sku_copy = [], sku_plan } = preparation.operation_plan?.adopted ?? {};
  const adopted = new Map(sku_copy.map(({ id, value1, value2 }) => [id, { value1, value2 }]));
  const nameOf = (spec: string) =>
    sku_plan?.dimensions.find(({ dimension }) => dimension === spec)?.spec_name ?? '';
  return ({ spec1, spec2, skus = [] }): DraftForm => ({
    title,
    spec1: spec1 || nameOf('spec1'),
    spec2: spec2 || nameOf('spec2'),
    skus: skus.map((sku): DraftSku => ({ ...sku, ...adopted.get(sku.id) })),
  });
}

function textOf(sku: { value1: string; value2: string } | undefined): string | undefined {
  return sku && skuLabel(sku);
}
