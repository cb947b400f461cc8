/*
 * Collects everything that still keeps a plan from being carried out. executionReadiness gathers
 * the findings on platform, policy, facts, title, SKUs and images into one result, in that order,
 * with the warnings and the evidence of the rules used. The helpers return points whose reason is
 * falsy once settled; blockingItems drops those, and readinessOf calls the plan ready when no item
 * is left. No check stops the others, so the seller sees all open points at once.
 */
import { TITLE_LENGTH } from '../../../contract/limits.ts';
import { isRecord } from '../../../contract/payload.ts';
import { confirmedFacts } from '../../../contract/products/confirmed-facts.ts';
import type { ExecutionPolicy, ProductPlan } from '../../../contract/products/plan.ts';
import type { ReadinessResult, RuleEvidence } from '../../../contract/products/plan-readiness.ts';
import type { SkuCombination } from '../../../contract/skus/spec-names.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import type { PlannedProduct } from '../../../images/plans/planned-product.ts';
import { verifySkus } from '../current-skus.ts';
import { blockingItems, type Point, readinessOf, refusalOf } from './blocking-items.ts';
import { imageReadiness } from './images/readiness.ts';
import { p2Readiness } from './platform-readiness.ts';
import { policyPoints } from './publishing-readiness.ts';

/** Whether a whole plan can be carried out. */
export function executionReadiness(
  plan: ProductPlan,
  product: PlannedProduct,
  stores: StoreRecord[],
): ReadinessResult {
  const { preparation, form } = product;
  const platform = p2Readiness({ form, stores, categoryRules: preparation.category_rules });
  const images = imageReadiness(plan, product);
  // Anything but a record becomes null, so policyPoints and the evidence below both see one form
  // of a missing policy.
  const policy = isRecord(plan.execution_policy) ? (plan.execution_policy as ExecutionPolicy) : null;
  return readinessOf(
    [
      ...platform.blocking_items,
      ...blockingItems('execution_policy', policyPoints(policy)),
      ...blockingItems('facts', factPoints(plan, product)),
      ...blockingItems('title', [titlePoint(plan)]),
      ...blockingItems('sku', skuPoints(plan, product)),
      ...images.blocking_items,
    ],
    { ...platform.rule_evidence, images: images.rule_evidence, policy: policy && evidenceOf(policy) },
    [...platform.warnings, ...images.warnings],
  );
}

function factPoints({ selling_points: points }: ProductPlan, { preparation }: PlannedProduct): Point[] {
  const facts = new Set(confirmedFacts(preparation.facts).map(({ id }) => id));
  // The length has to be checked, as `every` is true for an empty list: a selling point without
  // fact ids would pass as supported.
  const isSupported = (ids: unknown) =>
    Array.isArray(ids) && ids.length > 0 && ids.every(id => facts.has(id));
  // A plan whose list of selling points is empty passes, but one without a list doesn't.
  const areSupported = Array.isArray(points) && points.every(({ fact_ids }) => isSupported(fact_ids));
  return [
    ['facts_missing', 'facts', facts.size === 0 && '缺少已确认商品事实', '请填写并确认商品事实'],
    [
      'selling_points_unsupported',
      'selling_points',
      !areSupported && '方案卖点没有完整事实依据',
      '核对卖点与已确认商品事实的关联',
    ],
  ];
}

function titlePoint({ title = '', title_decision }: ProductPlan): Point {
  // Spreading counts code points, not UTF-16 units: 𠮷 is one character here, though its `length`
  // is 2. The title must also equal the one that was decided on, so a later edit of either opens
  // the point again.
  const isFinal = [...title].length === TITLE_LENGTH && title_decision?.final_title === title;
  return [
    'title_not_final',
    'final_title',
    !isFinal && `最终标题尚未确定或不是${TITLE_LENGTH}字`,
    '保存并核对最终标题',
  ];
}

function skuPoints(plan: ProductPlan, product: PlannedProduct): Point[] {
  const { sku_plan } = plan;
  // Without a SKU plan the other SKU checks have nothing to look at, so this point is reported
  // alone.
  if (!sku_plan) return [['sku_plan_missing', 'sku_plan', '缺少完整SKU方案', '请点“更新SKU规格方案”']];
  const { dimensions = [], combinations = [] } = sku_plan;
  const needed: Needed = {
    // Without the names of the specs, the plan has no texts of the SKUs, whatever they say.
    specs: dimensions.length > 0,
    // The seller has images of their own. They are looked for in the draft before it is published.
    images: plan.execution_policy?.ai_image_generation !== false,
  };
  // Only the first incomplete SKU is named, with all its missing parts; the next one shows up once
  // that is fixed.
  const incomplete = combinations.find(sku => missingIn(sku, needed).length > 0);
  // A Refusal by verifySkus becomes the reason of the point. Any other error is thrown on by
  // refusalOf and ends the whole check.
  return [
    skuPlanPoint(refusalOf(() => verifySkus(plan, product, { requireRule: true }))),
    [
      'spec_names_missing',
      'dimensions',
      !needed.specs && !product.form.spec1 && '还没有选择规格名称',
      '请选择规格名称，再点“更新SKU规格方案”',
    ],
    [
      'sku_fields_incomplete',
      'combinations',
      incomplete
        ? `SKU“${incomplete.sale_content || incomplete.sku_code}”缺少${missingIn(incomplete, needed).join('、')}`
        : combinations.length === 0 && '方案里还没有SKU',
      '请补齐SKU的资料，再点“更新SKU规格方案”',
    ],
  ];
}

/** Refreshing helps only once the SKUs themselves can be told apart. */
export function skuPlanPoint(refusal: string | undefined): Point {
  // An undefined refusal leaves the point without a reason, so blockingItems drops it.
  return ['sku_plan_invalid', 'sku_plan', refusal, '请先核对商品的SKU和规格，再点“更新SKU规格方案”'];
}

/** What each SKU of a plan must have, beside its code, price and stock. */
interface Needed {
  specs: boolean;
  images: boolean;
}

function missingIn(sku: SkuCombination, needed: Needed): string[] {
  const { sku_code, spec_values, sale_content, image_plan_ids, price, inventory_policy } = sku;
  // Names go straight into the seller's message. A price may be numeric text: '12.5' passes, while
  // null becomes 0 and 'abc' becomes NaN, and both count as missing.
  const parts: [name: string, isThere: boolean][] = [
    ['编码', Boolean(sku_code)],
    ['规格', !needed.specs || (spec_values?.length > 0 && spec_values.every(Boolean))],
    ['销售内容', !needed.specs || Boolean(sale_content)],
    ['售价', Number.isFinite(Number(price)) && Number(price) > 0],
    ['库存', ['store_default', 'sku_stock'].includes(inventory_policy?.source)],
    ['图片规划', !needed.images || image_plan_ids?.length > 0],
  ];
  return parts.filter(([, isThere]) => !isThere).map(([name]) => name);
}

/**
 * Keeps just the publishing, retry, stock and exception settings as evidence; the image settings
 * of the policy are left out.
 */
function evidenceOf(policy: ExecutionPolicy): RuleEvidence['policy'] {
  const { publish_mode, retry_policy, inventory_policy, exception_policy } = policy;
  return { publish_mode, retry_policy, inventory_policy, exception_policy };
}
