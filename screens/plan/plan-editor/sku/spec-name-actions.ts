import { categoryNames, type DraftForm } from '../../../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { invokeInBackground } from '../../../kit/command.ts';
import { same } from '../../../kit/merge-changes.ts';
import { SERVICE_READ_LIMIT } from '../../../kit/time-limit.ts';
import { settleTyping } from '../../../kit/unsaved-texts.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { shownPlan } from '../shown-plan.ts';
import {
  areNamesCurrent,
  currentSkus,
  hasCategoryRules,
  NAMES_READ,
  nameFault,
  nameField,
  type PlannedSku,
  type Spec,
  specsOf,
  specTypes,
} from './sku-plan.ts';

export function saveNames(product: OpenProduct, specs: Spec[]) {
  return setNames(
    product,
    specs.map(({ name }) => name),
    'manual',
  );
}

export function restoreNames(product: OpenProduct, specs: Spec[]) {
  return setNames(
    product,
    specs.map(({ originalName }) => originalName),
    'restore_original',
  );
}

function setNames(product: OpenProduct, names: string[], source: 'manual' | 'restore_original') {
  return product.act(
    'sop.preparation_plan_spec_names_set',
    { names, source },
    { place: 'spec_names', saves: ['spec_names'], isStored: job => hasNames(job, names) },
  );
}

function hasNames(job: PlannedJob, names: string[]): boolean {
  const { plan } = shownPlan(job);
  return same(
    plan?.sku_plan?.dimensions.map(({ spec_name }) => spec_name),
    names,
  );
}

/** Each answer makes a new revision of the plan, so the next request is another one. One that got no answer is repeated. */
export function suggestNames(product: OpenProduct) {
  const revision = product.state().job?.preparation.operation_plan?.revision;
  return product.act(
    'sop.preparation_plan_generate',
    { content: `按SKU内容，从平台规格类型中为每个规格选择名称（方案第${revision}版）`, scope: 'spec_names' },
    { place: 'spec_names', work: '正在生成规格名称', saves: ['spec_names'] },
  );
}

/** Plans the SKUs anew, as they are on screen. `show` leads to the field without which that can't be done. */
export async function updateSkuPlan(product: OpenProduct, show: (field: string) => void): Promise<void> {
  // The seller may have typed something just before the click.
  settleTyping();
  const { job, unsaved } = product.state();
  const plan = job && shownPlan(job).plan;
  if (!plan) return;
  const { form, preparation } = job;
  const place = 'sale_contents';
  const specs = specsOf(plan, form, unsaved);
  const offered = await readNames(plan, form);
  const fault = nameFault(specs, offered);
  if (fault) {
    product.tell('spec_names', { kind: 'warning', text: fault.text });
    return show(offered.length > 0 ? nameField(fault.spec) : NAMES_READ);
  }

  const rows = currentSkus(plan, form, unsaved);
  const spec_types = specTypes(plan, specs, offered);
  // Stores are asked about the draft's names.
  const [spec1 = '', spec2 = ''] = spec_types;
  product.editForm({ spec1, spec2 });
  // They hold for a day only. The seller needn't know them.
  const hasRules = hasCategoryRules(preparation, form);
  if (!hasRules && !(await product.act('sop.preparation_category_rules', {}, { place }))) return;
  const names = specs.map(({ name }) => name);
  await product.act(
    'sop.preparation_plan_sku_refresh',
    {
      spec_types,
      spec_names: names,
      rows: rows.map(({ id, text }) => ({ sku_id: id, sale_content: text })),
    },
    {
      place,
      saves: ['spec_names', 'sale_contents'],
      isStored: job => hasNames(job, names) && hasTexts(job, rows),
    },
  );
}

function hasTexts(job: PlannedJob, rows: PlannedSku[]): boolean {
  const { plan } = shownPlan(job);
  const texts = new Map(plan?.sku_plan?.combinations.map(sku => [sku.sku_id, sku.sale_content]));
  return rows.every(({ id, text }) => texts.get(id) === text.trim());
}

/** The marketplace's names, as far as they are known. The host checks the chosen ones again. */
async function readNames({ sku_plan }: ProductPlan, form: DraftForm): Promise<string[]> {
  const rules = sku_plan?.rule_evidence;
  if (rules && areNamesCurrent(rules, form)) return rules.allowed_names;
  const { store_id = '' } = form;
  const asked = { store_id, categories: categoryNames(form) };
  const options = invokeInBackground('builder.spec_options', asked, SERVICE_READ_LIMIT);
  return options.then(
    ({ complete, names }) => (complete ? names : []),
    () => [],
  );
}
