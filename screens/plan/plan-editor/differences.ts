import { categoryNames, type DraftSku, skuLabel, targetStores } from '../../../contract/drafts.ts';
import type { ProductPlan, ProductPlanRecord } from '../../../contract/product-plan.ts';
import { same } from '../../kit/record-parts.ts';
import type { PlannedJob } from '../open-product/index.ts';

/** Something that the listing's draft says otherwise than the adopted plan. */
export interface Difference {
  name: string;
  adopted: string;
  now: string;
}

/** What has changed in the draft since the plan was adopted. */
export function differences({ form, preparation }: Pick<PlannedJob, 'form' | 'preparation'>): Difference[] {
  const { adopted, adopted_version: version }: ProductPlanRecord = preparation.operation_plan ?? {};
  if (!adopted) return [];
  const rows: Difference[] = [
    { name: '标题', adopted: adopted.title ?? '', now: form.title ?? '' },
    { name: '商品描述', adopted: adopted.description ?? '', now: form.description ?? '' },
    ...skuRows(form.skus ?? [], adopted),
  ];
  const { builder_snapshot: snapshot, product_plan_only } = version ?? {};
  if (snapshot && !product_plan_only)
    rows.push(
      { name: '发布日期', adopted: snapshot.publish_date, now: form.publish_date ?? '' },
      // The seller sees their names above.
      {
        name: '店铺',
        adopted: '采用时的店铺',
        now: same(snapshot.store_ids, targetStores(form)) ? '采用时的店铺' : '换了店铺',
      },
      { name: '类目', adopted: snapshot.category.join(' / '), now: categoryNames(form).join(' / ') },
    );
  return rows.filter(({ adopted, now }) => adopted !== now);
}

function skuRows(skus: DraftSku[], { sku_plan }: ProductPlan): Difference[] {
  const planned = sku_plan?.combinations ?? [];
  const codes = [...new Set([...planned.map(({ sku_id }) => sku_id), ...skus.map(({ id }) => id)])];
  return codes.map(id => {
    const before = planned.find(({ sku_id }) => sku_id === id);
    const now = skus.find(sku => sku.id === id);
    const texts = before?.spec_values.filter(Boolean).join(' / ');
    const stock = before?.inventory_policy.source === 'sku_stock' ? before.inventory_policy.stock : undefined;
    return {
      name: `SKU ${before?.sku_code ?? now?.code ?? ''}`,
      adopted: before
        ? offerText(texts || (now && skuLabel(now)), before.price, stock ?? now?.stock)
        : '没有',
      now: now ? offerText(skuLabel(now), now.price, now.stock) : '已删除',
    };
  });
}

function offerText(texts = '', price: number | null, stock?: number): string {
  return `${texts} · ${price?.toFixed(2) ?? '—'} 元 · 库存 ${stock ?? '—'}`;
}
