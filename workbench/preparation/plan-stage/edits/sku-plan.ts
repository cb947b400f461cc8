/*
 * Changes the SKU part of the plan that the seller has been shown, and stores the result as a new
 * revision. Either the dimensions that the plan has get other names, or the SKUs are planned anew
 * from the draft. The second way takes two steps: readSpecRules gathers the category's rules and
 * the marketplace's options, and refreshSkuPlan builds from them. The other parts of the plan are
 * carried over in both cases.
 */
import type { Sent } from '../../../../contract/commands/on-products.ts';
import type { SpecOptions } from '../../../../contract/listings/category-rules.ts';
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { asList, asText, isFilled, isRecord } from '../../../../contract/payload.ts';
import type { ProductView } from '../../../../contract/products/listing-jobs.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { productCode } from '../../../../contract/skus/codes.ts';
import type {
  NameSource,
  SkuCombination,
  SkuPlan,
  SkuRuleOptions,
} from '../../../../contract/skus/spec-names.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { withCurrentSkus } from '../../../plan/current-skus.ts';
import { areKnown, build, type SkuPlanParts, setNames } from '../../../plan/sop-sku-plan.ts';
import { currentRules } from '../../product-basics/category-rules.ts';
import type { ActionStep, Services, Step, Work } from '../../work.ts';
import { changePlan, type RevisedRecord, shownPlan, storeRevision } from '../revise.ts';

/** What the marketplace says about the SKUs of a category. */
type SpecRules = SpecOptions & SkuRuleOptions;

/**
 * The SKU plan is brought in line with the draft before it is named. A SKU whose price has become
 * 45 since is therefore stored with 45, though the seller changed only names.
 */
export const setSpecNames: ActionStep<'plan_spec_names_set'> = (work, services) => {
  const { names, source } = work.body;
  const proposed = changePlan(work, (plan, product): ProductPlan => {
    // A removed SKU may come back, so its texts and images stay in the plan.
    const { sku_plan } = withCurrentSkus(plan, product);
    if (!sku_plan) throw refuse('方案里还没有SKU规格，请先点“更新SKU规格方案”');
    return { ...plan, sku_plan: setNames(sku_plan, names, source as NameSource) };
  });
  const provenance = { source: 'product_plan.spec_names_set', generated_by: asText(source) };
  return storeRevision(work, services, { proposed }, provenance);
};

/** Asks which types the marketplace has for the SKUs of the draft's category. */
export const readSpecRules: Step<SpecRules> = async (work, { invoke }): Promise<SpecRules> => {
  // The result isn't needed. A request that this call turns down ends before the marketplace is
  // asked.
  shownPlan(work);
  const { job, draft } = work;
  const rules = currentRules(job.preparation, draft);
  if (!rules) throw refuse('当前店铺与类目规则证据无效，请先重新读取');
  const { store_id, category_id, category_path, rules_hash: rule_hash } = rules;
  const options = await invoke('builder.spec_options', { store_id, categories: categoryNames(draft.form) });
  // An empty list has to stop here. Otherwise refreshSkuPlan would find none of the chosen types
  // in it and blame the seller's choice.
  if (!areKnown(options) || options.names.length === 0)
    throw refuse('当前平台规格类型规则未核验，不能刷新SKU方案');
  return { ...options, category_id, category_path, rule_hash, sku_source: 'current_builder' };
};

/** Plans the draft's SKUs anew, with the types, the names and the sale texts that the seller has chosen. */
export function refreshSkuPlan(
  work: Work<Sent<'plan_sku_refresh'>>,
  services: Services,
  rules: SpecRules,
): Promise<ProductView> {
  const { draft, body } = work;
  const { form } = draft;
  const { proposed } = shownPlan(work);
  // Without a list from the seller, the draft's own specs count, leaving out an empty one.
  const spec_types = Array.isArray(body.spec_types)
    ? body.spec_types
    : [form.spec1, form.spec2].filter(isFilled);
  // The set drops repeated types as well as those that the marketplace doesn't offer. The same
  // type twice gives a size of 1 against a length of 2, and so does one unknown type of two.
  const offered = new Set(spec_types.filter(type => rules.names.includes(type)));
  if (![1, 2].includes(spec_types.length) || offered.size < spec_types.length)
    throw refuse('请选择一到两个不同的平台规格类型');
  const parts: SkuPlanParts = { form, images: proposed.images, item_code: productCode(draft) };
  // Without names of their own, the dimensions are called like their types.
  const names = Array.isArray(body.spec_names) ? body.spec_names : spec_types;
  const named = setNames(build(parts, { ...rules, spec_types }), names, 'manual');
  // The plan's former SKU plan isn't read, so this also works for a plan that has none, where
  // setSpecNames refuses.
  const changes: RevisedRecord = { proposed: { ...proposed, sku_plan: withSaleTexts(named, body.rows) } };
  const provenance = { source: 'product_plan.sku_plan_refresh', generated_by: 'operator' };
  return storeRevision(work, services, changes, provenance);
}

/** Takes exactly one row for each SKU. */
function withSaleTexts(plan: SkuPlan, rows: unknown): SkuPlan {
  const given = asList(rows).filter(isRecord);
  // A later row replaces an earlier one with the same id. Rows for s1, s2 and s2 leave two texts
  // for two SKUs, so only the count of 3 below shows the repetition.
  const texts = new Map(given.map(({ sku_id, sale_content }) => [sku_id, sale_content]));
  const combinations = plan.combinations.map((sku): SkuCombination => {
    const text = texts.get(sku.sku_id);
    // Tests for a string and not for content, because a sale text may be empty.
    if (typeof text !== 'string' || given.length !== plan.combinations.length)
      throw refuse('SKU刚刚有改动，请重新打开这个商品，再更新SKU规格方案');
    return { ...sku, sale_content: text.trim() };
  });
  return { ...plan, combinations };
}
