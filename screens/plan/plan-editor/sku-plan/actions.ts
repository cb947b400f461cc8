import { settleTyping } from '../../../kit/typed-text.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { shownPlan } from '../shown-plan.ts';
import { currentSkus, hasCategoryRules, type Spec, specsOf, specTypes } from './sku-plan.ts';

export const NAMES_PLACE = 'editor.spec_names';
export const UPDATE_PLACE = 'editor.sku_plan';

export function saveNames(product: OpenProduct, specs: Spec[]) {
  return product.act(
    'sop.preparation_plan_spec_names_set',
    { names: specs.map(({ name }) => name), source: 'manual' },
    { place: NAMES_PLACE, saves: ['spec_names'] },
  );
}

export function restoreNames(product: OpenProduct, specs: Spec[]) {
  return product.act(
    'sop.preparation_plan_spec_names_set',
    { names: specs.map(({ originalName }) => originalName), source: 'restore_original' },
    { place: NAMES_PLACE, saves: ['spec_names'] },
  );
}

/** Each answer makes a new revision of the plan, so the next request is another one. One that got no answer is repeated. */
export function suggestNames(product: OpenProduct) {
  const revision = product.state().job?.preparation.operation_plan?.revision;
  return product.act(
    'sop.preparation_plan_generate',
    { content: `按SKU内容，从平台规格类型中为每个规格选择名称（方案第${revision}版）`, scope: 'spec_names' },
    { place: NAMES_PLACE, work: '正在生成规格名称', saves: ['spec_names'] },
  );
}

/** Plans the SKUs anew, as they are on screen. `offered` are the marketplace's names, as far as they are known. */
export async function updateSkuPlan(product: OpenProduct, offered: string[]): Promise<void> {
  // The seller may have typed something just before the click.
  settleTyping();
  const { job, unsaved } = product.state();
  const plan = job && shownPlan(job).plan;
  if (!plan) return;
  const specs = specsOf(plan, job.form, unsaved);
  const rows = currentSkus(plan, job.form, unsaved);
  const place = UPDATE_PLACE;
  const spec_types = specTypes(plan, specs, offered);
  // Stores are asked about the draft's names.
  const [spec1 = '', spec2 = ''] = spec_types;
  product.editForm({ spec1, spec2 });
  // They hold for a day only. The seller needn't know them.
  if (
    !hasCategoryRules(job.preparation, job.form) &&
    !(await product.act('sop.preparation_category_rules', {}, { place }))
  )
    return;
  await product.act(
    'sop.preparation_plan_sku_refresh',
    {
      spec_types,
      spec_names: specs.map(({ name }) => name),
      rows: rows.map(({ id, text }) => ({ sku_id: id, sale_content: text })),
    },
    { place, saves: ['spec_names', 'sale_contents'] },
  );
}
