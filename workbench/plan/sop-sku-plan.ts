import { isDeepStrictEqual } from 'node:util';
import type { ImageSlot } from '../../contract/images/planned-image.ts';
import { categoryNames, type DraftForm } from '../../contract/listings/drafts.ts';
import { trimmed } from '../../contract/readiness/draft-parts.ts';
import { codedSkus } from '../../contract/skus/codes.ts';
import {
  NAME_SOURCES,
  type NameSource,
  type PlannedDimension,
  type SkuCombination,
  type SkuPlan,
  type SkuRuleEvidence,
  type SkuRuleOptions,
  type SkuTextRow,
} from '../../contract/skus/spec-names.ts';
import { refuse } from '../../platform/refusal.ts';

/** What the SKUs of a plan are made from. */
export interface SkuPlanParts {
  form: DraftForm;
  /** The texts of the plan. A SKU without a row has those of the draft. */
  rows?: SkuTextRow[];
  images?: ImageSlot[];
  item_code?: string;
}

/** The marketplace's names are known only from one of these. */
const PLATFORM_SOURCES = ['platform_live', 'platform_cache'];

/** With `spec_types` in the options, the draft's own types don't count. */
export function build(parts: SkuPlanParts, options: SkuRuleOptions = {}): SkuPlan {
  const { form } = parts;
  const { spec_types = [] } = options;
  const [spec1 = '', spec2 = ''] = spec_types;
  const types = specTypes(spec_types.length > 0 ? { ...form, spec1, spec2 } : form);
  if (!form.skus?.length || types.includes('')) throw refuse('SKU dimensions are incomplete');
  const complete = areKnown(options);
  if (complete && types.length > Number(options.max_dimensions))
    throw refuse('SKU dimensions exceed current platform category rule');

  const combinations = combine(parts, types.length, options.sku_source === 'current_builder');
  const distinct = new Set(combinations.map(({ spec_values }) => JSON.stringify(spec_values)));
  if (types.length > 0 && distinct.size < combinations.length)
    throw refuse('Duplicate SKU specification combination');
  return {
    schema_version: 1,
    dimensions: types.map((type, index) => newDimension(type, index, combinations)),
    combinations,
    rule_evidence: evidenceFor(form, { ...options, complete }),
  };
}

/** Whether rules tell all names that the marketplace has. */
export function areKnown({ complete, source_kind = '', max_dimensions }: SkuRuleOptions): boolean {
  return (
    complete === true &&
    PLATFORM_SOURCES.includes(source_kind) &&
    Number.isInteger(max_dimensions) &&
    Number(max_dimensions) > 0
  );
}

/**
 * The plan for a draft, texts or images that have changed. What the seller has decided stays: the names of specs that are
 * still the same, and edited sale texts. The marketplace's rules stay for the store and the category that they are from.
 */
export function rebuild(plan: SkuPlan, parts: SkuPlanParts): SkuPlan {
  const { dimensions, combinations, rule_evidence } = plan;
  const { sku_source } = rule_evidence;
  // The names of an adopted plan are in the draft. From then on, they are its types.
  const isNamed = isDeepStrictEqual(
    specTypes(parts.form),
    dimensions.map(({ spec_name }) => spec_name),
  );
  const spec_types = isNamed ? [] : rule_evidence.spec_types;
  const rules = isFor(rule_evidence, parts.form) ? optionsOf(rule_evidence) : { sku_source };
  const current = build(parts, { ...rules, spec_types });
  const texts = new Map(combinations.filter(isEdited).map(sku => [sku.sku_id, sku.sale_content]));
  return {
    ...current,
    dimensions: current.dimensions.map((dimension, index): PlannedDimension => {
      const before = dimensions[index];
      if (!before || ![before.spec_type, before.spec_name].includes(dimension.spec_type)) return dimension;
      return { ...dimension, spec_name: before.spec_name, decision: before.decision };
    }),
    combinations: current.combinations.map(
      (sku): SkuCombination => ({
        ...sku,
        sale_content: texts.get(sku.sku_id) ?? sku.sale_content,
      }),
    ),
  };
}

/** Names the specs, one name for each. The original names need no `names`. */
export function setNames(plan: SkuPlan, names: unknown, source: NameSource): SkuPlan {
  const { dimensions, rule_evidence } = plan;
  if (!NAME_SOURCES.includes(source)) throw refuse('请重新选择规格名称');
  if (!rule_evidence.complete) throw refuse('平台规格类型还没有读全，请先读取平台规格类型，再选择规格名称');
  const chosen =
    source === 'restore_original' ? dimensions.map(({ decision }) => decision.original_name) : names;
  if (!Array.isArray(chosen) || chosen.length !== dimensions.length) throw refuse('请为每个规格选择一个名称');
  const texts = chosen.map(trimmed);
  if (new Set(texts).size < texts.length) throw refuse('两个规格的名称相同，请选择不同的名称');
  if (!texts.every(name => rule_evidence.allowed_names.includes(name)))
    throw refuse('Specification type is not in current platform options');
  return {
    ...plan,
    dimensions: dimensions.map((dimension, index): PlannedDimension => {
      const name = texts[index] ?? '';
      const decision: typeof dimension.decision = { ...dimension.decision, final_name: name, source };
      if (source === 'ai') decision.ai_suggested_name = name;
      return { ...dimension, spec_name: name, decision };
    }),
  };
}

/**
 * Fails when the plan doesn't fit the draft, the texts and the images as they are now. With `requireRule`, changed names
 * must rest on rules of the marketplace that still hold.
 */
export function verify(
  plan: SkuPlan,
  parts: SkuPlanParts,
  { requireRule = false }: { requireRule?: boolean } = {},
): true {
  const { dimensions, combinations, rule_evidence } = plan;
  const { complete, expires_at, allowed_names } = rule_evidence;
  if (
    plan.schema_version !== 1 ||
    !combinations.every(({ sale_content }) => typeof sale_content === 'string')
  )
    throw refuse('SKU规格方案的内容不完整，请更新SKU规格方案');
  if (requireRule && dimensions.some(({ spec_name, spec_type }) => spec_name !== spec_type)) {
    if (!complete) throw refuse('改过的规格名称还没有按平台规格类型核对，请更新SKU规格方案');
    if (Number(expires_at) * 1000 <= Date.now()) throw refuse('平台规格类型已过期，请更新SKU规格方案');
  }
  // Before they are known, the seller is free to choose another store or category.
  if (complete && !isFor(rule_evidence, parts.form))
    throw refuse('SKU platform rule does not match current store/category');
  if (!isDeepStrictEqual(factsOf(build(parts, optionsOf(rule_evidence))), factsOf(plan)))
    throw refuse('SKU facts changed since this plan version');
  const names = dimensions.map(({ spec_name }) => spec_name);
  const isNamed =
    new Set(names).size === names.length &&
    dimensions.every(({ spec_name, decision }) => decision.final_name === spec_name) &&
    (!complete || names.every(name => allowed_names.includes(name)));
  if (!isNamed) throw refuse('规格名称重复，或不在平台规格类型中，请重新选择规格名称');
  return true;
}

/**
 * The draft's types in their order. A type that is missing before another one is an empty text. Local clients may have added
 * more than the program offers.
 */
function specTypes(form: DraftForm): string[] {
  const fields: Record<string, unknown> = { ...form };
  const filled = Object.keys(fields).filter(key => /^spec[1-9]\d*$/.test(key) && trimmed(fields[key]));
  return filled.map((_, index) => trimmed(fields[`spec${index + 1}`]));
}

function combine(
  { form, rows = [], images = [], item_code }: SkuPlanParts,
  dimensions: number,
  withOwnTexts: boolean,
): SkuCombination[] {
  const { skus = [] } = form;
  const texts = new Map(withOwnTexts ? [] : rows.map(row => [row.id, row]));
  const skuImages = images.filter(({ kind }) => kind === 'sku');
  return (item_code ? codedSkus({ code: item_code, form }) : skus).map((sku, position) => {
    const values: Record<string, unknown> = { ...sku, ...texts.get(sku.id) };
    const spec_values = Array.from({ length: dimensions }, (_, index) =>
      trimmed(values[`value${index + 1}`]),
    );
    const stock = numberIn(sku.stock);
    return {
      sku_id: sku.id,
      sku_code: trimmed(sku.code) || null,
      price: numberIn(sku.price),
      inventory_policy: stock === null ? { source: 'store_default' } : { source: 'sku_stock', stock },
      spec_values,
      sale_content: saleText(spec_values),
      image_plan_ids: skuImages.filter(({ sku_ids }) => sku_ids.includes(sku.id)).map(({ id }) => id),
      position,
    };
  });
}

/** Local clients may leave out prices and stocks, or store them as texts. */
function numberIn(value: unknown): number | null {
  const number = Number(trimmed(value) || Number.NaN);
  return Number.isFinite(number) ? number : null;
}

function saleText(values: string[]): string {
  return values.filter(Boolean).join(' / ');
}

function isEdited({ sale_content, spec_values }: SkuCombination): boolean {
  return sale_content !== saleText(spec_values);
}

function newDimension(type: string, index: number, combinations: SkuCombination[]): PlannedDimension {
  const values = combinations.map(({ spec_values }) => spec_values[index] ?? '').filter(Boolean);
  return {
    dimension: `spec${index + 1}`,
    spec_type: type,
    spec_name: type,
    spec_values: [...new Set(values)],
    decision: { original_name: type, ai_suggested_name: '', final_name: type, source: 'original' },
  };
}

function evidenceFor(form: DraftForm, options: SkuRuleOptions & { complete: boolean }): SkuRuleEvidence {
  const { complete, names = [] } = options;
  const category = categoryNames(form);
  return {
    store_id: trimmed(form.store_id),
    category,
    category_id: options.category_id ?? null,
    category_path: options.category_path ?? category,
    rule_hash: options.rule_hash ?? '',
    spec_types: options.spec_types ?? [],
    sku_source: options.sku_source ?? '',
    source_kind: options.source_kind ?? '',
    captured_at: options.captured_at || null,
    expires_at: options.expires_at || null,
    max_dimensions: options.max_dimensions ?? null,
    complete,
    allowed_names: complete ? names : [],
  };
}

/** The rules of a plan, to make its SKUs anew. */
function optionsOf({ allowed_names, ...evidence }: SkuRuleEvidence): SkuRuleOptions {
  return { ...evidence, names: allowed_names };
}

function isFor({ store_id, category }: SkuRuleEvidence, form: DraftForm): boolean {
  return store_id === trimmed(form.store_id) && isDeepStrictEqual(category, categoryNames(form));
}

/** What must not change while the seller decides. Names and sale texts are such decisions. */
function factsOf({ dimensions, combinations }: SkuPlan): unknown {
  return [
    dimensions.map(({ dimension, spec_type, spec_values }) => [dimension, spec_type, spec_values]),
    combinations.map(({ sale_content, ...facts }) => facts),
  ];
}
