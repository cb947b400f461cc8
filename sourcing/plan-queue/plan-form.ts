/*
 * Fills the form of an existing plan with the rows as the seller has them now, and saves it. Each
 * row is first matched to the SKU that the plan already has for it; prices, texts, categories,
 * attributes and spec names are then laid over what the plan holds. The save sends along the
 * revisions of the plan that was read and compares the SKUs in the answer with those sent. Rows
 * that can't be matched one to one are refused before anything is written.
 */
import { isDeepStrictEqual } from 'node:util';
import type { DraftForm, DraftSku } from '../../contract/listings/drafts.ts';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import type { SourcingPreview, TemplateRow } from '../../contract/sourcing/preview.ts';
import type { QueuedPreview } from '../../contract/sourcing/records.ts';
import { refuse } from '../../platform/refusal.ts';
import { templateRows } from '../packs.ts';
import { attributesOf } from './category-properties.ts';
import type { PlanSurroundings } from './surroundings.ts';

/**
 * The SKUs of a plan in the order of the rows as the seller has them now. `before` are the rows with which the plan was
 * created.
 */
export function mapBuilderSkuRows(
  { form, preparation }: Pick<ProductView, 'form' | 'preparation'>,
  rows: readonly TemplateRow[],
  before: readonly TemplateRow[] | undefined,
): DraftSku[] {
  // The template's row numbers and `before` are paired by position alone, so lists of different
  // length can't be matched.
  const numbers = preparation.material_template?.skus;
  if (!form.skus || !numbers || !before || numbers.length !== before.length)
    throw refuse('原方案缺少已保存的模板行对应，请打开预览核对');
  const skus = new Map<string, DraftSku>();
  for (const [index, { row }] of numbers.entries()) {
    const [sku, another] = form.skus.filter(
      ({ source_template_row }) => String(source_template_row) === String(row),
    );
    if (another) throw refuse('原方案模板行对应不唯一，请核对原方案');
    const { row_key } = before[index] as TemplateRow;
    // With keys A, B, C before, template rows 2, 3, 4 and SKUs only for 2 and 4, the map holds A
    // and C. The gap at B does no harm unless the seller still has B.
    if (sku && skus.has(row_key)) throw refuse('原确认的 SKU 对应重复，请核对');
    if (sku) skus.set(row_key, sku);
  }
  return rows.map(({ row_key }) => {
    const sku = skus.get(row_key);
    if (!sku) throw refuse('修改后的 SKU 在原方案没有对应行，请核对原组合装或规格设置');
    // Each SKU is given out once. A second row with the same key finds nothing and is refused.
    skus.delete(row_key);
    return sku;
  });
}

/** The plan's form with the rows as the seller has last seen them. */
export async function filledForm(
  surroundings: PlanSurroundings,
  product: ProductView,
  preview: QueuedPreview,
): Promise<DraftForm> {
  const rows = templateRows(preview);
  const skus = mapBuilderSkuRows(product, rows, preview.queue_template_rows).map((sku, index) => ({
    ...sku,
    ...skuFields(rows[index] as TemplateRow),
  }));
  // A path with fewer than three parts leaves the rest undefined, which also replaces the plan's
  // former categories.
  const [category1, category2, category3] = preview.category_path.split(' → ');
  const form: DraftForm = { ...product.form, skus, category1, category2, category3 };
  // The attributes are worked out from the form with the new SKUs and categories, not from the
  // plan's old one.
  const attributes = await attributesOf(surroundings, product, form);
  return { ...form, ...specNames(preview, form), attributes };
}

function skuFields(row: TemplateRow): Partial<DraftSku> {
  return {
    value1: row.value1,
    value2: row.value2,
    price: row.price,
    stock: row.stock,
    cost: Number(row.cost),
    shipping_fee: Number(row.shipping_fee),
    pricing_factor: String(row.multiplier),
    source_specification: row.specification,
    // As the texts of packs count them.
    source_unit: row.unit || '件',
    source_quantity: row.quantity,
    source_note: row.note,
  };
}

/**
 * What the two texts of the SKUs stand for, as the marketplace calls it in most categories. A store's own names are known only
 * when the seller has chosen it.
 */
export function specNames({ source }: SourcingPreview, { spec1, skus = [] }: DraftForm): Partial<DraftForm> {
  // Names that the plan already has are kept.
  if (spec1) return {};
  const [first, second] = (source.skus[0]?.specs ?? []).map(({ name }) => usualName(name ?? ''));
  const names = { spec1: first ?? '规格', spec2: second ?? '数量' };
  // The two names must differ: 颜色 and 花色 both become 颜色分类, so the second turns into 规格.
  if (names.spec1 === names.spec2) names.spec2 = names.spec1 === '规格' ? '款式' : '规格';
  return skus.some(({ value2 }) => value2) ? names : { spec1: names.spec1 };
}

/**
 * The first match wins, so 颜色款式 counts as a colour.
 */
function usualName(name: string): string {
  if (/颜色|花色|色号/.test(name)) return '颜色分类';
  if (/尺寸|尺码|大小|口径/.test(name)) return '尺寸';
  if (/款|型号|样式/.test(name)) return '款式';
  return /数量|件数|装/.test(name) ? '数量' : '规格';
}

export async function saveForm(
  { invoke }: PlanSurroundings,
  { id, revision, preparation }: ProductView,
  form: DraftForm,
): Promise<ProductView> {
  const saved = await invoke('sop.preparation_save', {
    id,
    revision,
    preparation_revision: preparation.revision,
    form,
  });
  const { skus = [] } = form;
  // The answer may add fields to a SKU, but what was sent must come back unchanged and in the same
  // order.
  const isSame = (sku: DraftSku, index: number) => isDeepStrictEqual({ ...sku, ...skus[index] }, sku);
  if (saved.form.skus?.length !== skus.length || !saved.form.skus.every(isSame))
    throw refuse('SKU没有完整写入方案，没有请求模型。请重新生成');
  return saved;
}
