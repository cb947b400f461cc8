import { categoryNames, type DraftForm, type DraftSku } from '../../../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import type { PreparationRecord } from '../../../../contract/products/preparation.ts';
import { trimmed } from '../../../../contract/readiness/draft-parts.ts';
import type { SkuCombination, SkuPlan, SkuRuleEvidence } from '../../../../contract/skus/spec-names.ts';
import { same } from '../../../kit/merge-changes.ts';
import type { UnsavedInput } from '../../open-product/index.ts';

/** One of the two things that buyers choose a SKU by. */
export interface Spec {
  caption: string;
  /** What it is called on the marketplace, as the seller has it on screen. */
  name: string;
  savedName: string;
  /** Before anybody has changed it. */
  originalName: string;
  suggestedName: string;
}

export interface PlannedSku {
  id: string;
  code: string;
  values: string[];
  price: number | null;
  /** Null when the store's usual stock counts. */
  stock: number | null;
  /** What the plan says of it, as the seller has it on screen. */
  text: string;
  savedText: string;
  /** How many images are planned for it. */
  images: number;
}

type Unsaved = Pick<UnsavedInput, 'spec_names' | 'sale_contents'>;

const CAPTIONS = ['规格一', '规格二'];

/** The specs of the plan. A plan without any still needs one, or two when the SKUs have two values. */
export function specsOf({ sku_plan }: ProductPlan, form: DraftForm, { spec_names }: Unsaved): Spec[] {
  const { dimensions = [] } = sku_plan ?? {};
  const count = dimensions.length || (form.skus?.some(({ value2 }) => trimmed(value2)) ? 2 : 1);
  // The plan may have got another spec since.
  const typed = spec_names?.length === count ? spec_names : undefined;
  return CAPTIONS.slice(0, count).map((caption, index) => {
    const { spec_name, decision } = dimensions[index] ?? {};
    const savedName = spec_name ?? trimmed([form.spec1, form.spec2][index]);
    return {
      caption,
      name: typed?.[index] ?? savedName,
      savedName,
      originalName: decision?.original_name ?? savedName,
      suggestedName: decision?.ai_suggested_name ?? '',
    };
  });
}

/** The SKUs that the product has now, with what the plan says of them. */
export function currentSkus(
  { sku_plan, sku_copy, images = [] }: ProductPlan,
  { skus = [] }: DraftForm,
  { sale_contents = {} }: Unsaved,
): PlannedSku[] {
  const planned = new Map(sku_plan?.combinations.map(sku => [sku.sku_id, sku]));
  const hasOwnTexts = sku_plan?.rule_evidence.sku_source === 'current_builder';
  const texts = new Map(hasOwnTexts ? [] : sku_copy?.map(row => [row.id, row]));
  const shown = images.filter(({ kind }) => kind === 'sku');
  return skus.map(sku => {
    const { id, code, price, stock } = sku;
    const known = planned.get(id);
    const values = valuesOf({ ...sku, ...texts.get(id) }, sku_plan);
    const savedText = known && isOwnText(known) ? known.sale_content : saleText(values);
    return {
      id,
      values,
      savedText,
      text: sale_contents[id] ?? savedText,
      code: trimmed(code) || known?.sku_code || '',
      price: numberIn(price),
      stock: numberIn(stock),
      images: shown.filter(({ sku_ids }) => sku_ids.includes(id)).length,
    };
  });
}

/** The SKUs as they were adopted. */
export function adoptedSkus({ sku_plan }: ProductPlan): PlannedSku[] {
  return (sku_plan?.combinations ?? []).map(sku => ({
    id: sku.sku_id,
    code: sku.sku_code ?? '',
    values: sku.spec_values,
    price: sku.price,
    stock: stockOf(sku),
    text: sku.sale_content,
    savedText: sku.sale_content,
    images: sku.image_plan_ids.length,
  }));
}

/** Whether SKUs have changed since they were planned. */
export function areSkusOutdated({ sku_plan }: ProductPlan, skus: PlannedSku[]): boolean {
  const planned = sku_plan?.combinations.map(sku => [sku.sku_id, sku.spec_values, sku.price, stockOf(sku)]);
  return !same(
    planned,
    skus.map(({ id, values, price, stock }) => [id, values, price, stock]),
  );
}

/** Whether the marketplace's names in the plan are those for the store and the category that the listing has now. */
export function areNamesCurrent(rules: SkuRuleEvidence | undefined, form: DraftForm): boolean {
  return (
    rules?.complete === true &&
    rules.store_id === trimmed(form.store_id) &&
    same(rules.category, categoryNames(form))
  );
}

/** Whether the product has the marketplace's rules that its SKUs are planned with. */
export function hasCategoryRules(
  { category_rules: rules }: PreparationRecord<unknown>,
  form: DraftForm,
): boolean {
  return (
    rules?.store_id === form.store_id &&
    same(rules?.category, categoryNames(form)) &&
    Number(rules?.expires_at) * 1000 > Date.now()
  );
}

/** Why the names can't be saved. Empty when they can. `offered` are those that the marketplace has, as far as they are known. */
export function nameProblem(specs: Spec[], offered: string[]): string {
  return nameFault(specs, offered)?.text ?? '';
}

/** The same with the spec whose name has to be chosen. */
export function nameFault(specs: Spec[], offered: string[]): { spec: Spec; text: string } | undefined {
  const empty = specs.find(({ name }) => !name);
  if (empty) return { spec: empty, text: `请选择${empty.caption}的名称` };
  const repeated = specs.find(({ name }, index) => specs.findIndex(other => other.name === name) < index);
  if (repeated) return { spec: repeated, text: '两个规格的名称相同，请选择不同的名称' };
  const unknown = offered.length > 0 && specs.find(({ name }) => !offered.includes(name));
  return unknown ? { spec: unknown, text: `“${unknown.name}”不在平台规格类型中，请重新选择` } : undefined;
}

/** The id of the field for a spec's name. */
export function nameField({ caption }: Spec): string {
  return `plan-editor-name-${caption}`;
}

/** The id of the place where the marketplace's names are read, as long as there are none to choose from. */
export const NAMES_READ = 'plan-editor-names';

/** The kinds of values that the SKUs have. A kind that the marketplace doesn't have any more gives way to the chosen name. */
export function specTypes({ sku_plan }: ProductPlan, specs: Spec[], offered: string[]): string[] {
  const names = specs.map(({ name }) => name);
  const types = sku_plan?.dimensions.map(({ spec_type }) => spec_type) ?? [];
  return types.length === names.length && types.every(type => offered.includes(type)) ? types : names;
}

function valuesOf({ value1, value2 }: Partial<DraftSku>, plan: SkuPlan | undefined): string[] {
  return [value1, value2].slice(0, plan?.dimensions.length || undefined).map(trimmed);
}

function saleText(values: string[]): string {
  return values.filter(Boolean).join(' / ');
}

/** The seller has written it. Other texts follow the SKU's values. */
function isOwnText({ sale_content, spec_values }: SkuCombination): boolean {
  return sale_content !== saleText(spec_values);
}

function stockOf({ inventory_policy: policy }: SkuCombination): number | null {
  return policy.source === 'sku_stock' ? policy.stock : null;
}

/** Local clients may have stored it as a text. */
function numberIn(value: unknown): number | null {
  const text = trimmed(value);
  return text === '' || Number.isNaN(Number(text)) ? null : Number(text);
}
