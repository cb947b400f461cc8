import type { PlannedSkuText, ProductPlan } from '../../../contract/products/plan.ts';
import { values } from '../../../contract/skus/sop-sku-limits.ts';
import { Refusal, refuse } from '../../../platform/refusal.ts';
import { skuFactIds } from '../../../skus/tables/sku-facts.ts';
import { engineFor } from '../skus/change-sku-texts.ts';
import type { Services, Work } from '../work.ts';

/** The texts of a plan's SKUs, one row for each SKU of the draft. */

/** The texts that a plan has for the SKUs. Some may be newer than the plan: they keep their own. */
export function settledRows(work: Work, { sku_copy }: ProductPlan): PlannedSkuText[] {
  const adopted = new Set(work.job.preparation.copy_skills?.sku_copy?.adopted?.value.map(({ id }) => id));
  const proposed = new Map(sku_copy?.map(row => [row.id, row]));
  return presentRows(work).map(row => (adopted.has(row.id) ? row : (proposed.get(row.id) ?? row)));
}

/** The texts that the SKUs have now. */
export function presentRows({ job: { preparation }, draft }: Pick<Work, 'job' | 'draft'>): PlannedSkuText[] {
  const adopted = new Map(preparation.copy_skills?.sku_copy?.adopted?.value.map(row => [row.id, row]));
  const skus = new Map(draft.form.skus.map(sku => [sku.id, sku]));
  return values(draft.form).map(own => {
    const fact_ids = skuFactIds(preparation, skus.get(own.id) ?? {});
    const { id, value1, value2, ...row } = { fact_ids, ...(adopted.get(own.id) ?? own) };
    return { id, value1, value2, fact_ids: row.fact_ids };
  });
}

/**
 * Planned texts as the draft would take them, and whether it can. Refuses those that say more than is known, or replaces them
 * with the SKUs' own.
 */
export function fitTexts(
  work: Work,
  services: Services,
  planned: PlannedSkuText[] | undefined,
  { preserve_unsupported = false } = {},
) {
  const request = { rows: planned, preserve_unsupported, persist: false };
  const { rows, repairs, length_check } = engineFor(work, services).preview(work.job, work.draft, request);
  const facts = new Map(planned?.map(({ id, fact_ids }) => [id, fact_ids]));
  const texts = rows.map(({ id, value1, value2 }): PlannedSkuText => {
    return { id, value1, value2, fact_ids: facts.get(id) ?? [] };
  });
  return { texts, repairs, fit: length_check.can_apply };
}

/** Nobody is asked for texts of SKUs that there aren't. */
export function requireSkus({ form }: Work['draft']): void {
  if (form.skus.length === 0) throw refuse('还没有SKU，请先添加SKU，再生成SKU文案');
}

/** Why nothing can be written around the texts that the SKUs have. Then they stay as the seller has made them. */
export function skuTextFault(work: Work, services: Services): string | undefined {
  const { job, draft } = work;
  if (draft.form.skus.length === 0) return undefined;
  try {
    const copy: Work = { ...work, job: structuredClone(job) };
    const { fit } = fitTexts(copy, services, presentRows(work), { preserve_unsupported: true });
    return fit ? undefined : '有规格文字过长或含有不允许的内容';
  } catch (error) {
    if (error instanceof Refusal) return error.message;
    throw error;
  }
}
