import { LOW_PRICE } from '../limits.ts';
import type { Draft, DraftForm, DraftSku } from '../listings/drafts.ts';
import { EMOJI, specValueFault } from '../listings/emoji-and-length.ts';
import { isLoss, isPrice, LOSS, yuanText } from '../money.ts';
import { USUAL_STOCK } from '../skus/new-sku.ts';
import { skuLabel } from '../skus/shown-name.ts';
import { rowsOf, trimmed } from './draft-parts.ts';
import { usableImages } from './image-categories.ts';
import type { CheckIssue, IssueKind } from './index.ts';
import type { Judgement } from './judgement.ts';

type SkuRow = Partial<DraftSku>;
type DraftSkus = Pick<Draft, 'form' | 'assets'>;

export type SkuField = 'value1' | 'value2' | 'price' | 'stock' | 'image' | 'code';

export interface SkuIssues {
  id: string;
  issues: CheckIssue[];
  /** What is wrong with a field, in a word that fits beside its value. */
  marks: Partial<Record<SkuField, string>>;
}

/** The formal check uses the same texts, so that each of them is shown only once. */
export const SKU_FAULTS = {
  image: '缺少对应图片',
  noPrice: '没有填写价格',
  price: '价格必须大于0，最多两位小数',
  lowPrice: (price: number) => `价格 ${yuanText(price)}，低于 ${LOW_PRICE} 元，请核对`,
  noStock: '库存是 0，请补库存或移除',
  repeated: '规格组合重复',
};

/** What is wrong with a price that can't be used. */
export function priceFault(price: unknown): string {
  return trimmed(price) ? SKU_FAULTS.price : SKU_FAULTS.noPrice;
}

const SPECS = [
  { name: 'spec1', value: 'value1', label: '规格一' },
  { name: 'spec2', value: 'value2', label: '规格二' },
] as const;

/** The spec names that nobody has chosen although the SKUs need them: one fault for all SKUs together. */
export function missingSpecNames(form: DraftForm): string[] {
  const skus = rowsOf(form.skus);
  return SPECS.filter(({ name, value }) => {
    if (trimmed(form[name])) return false;
    // Only a product with a single SKU needs no specs.
    const needed = name === 'spec1' && (skus.length > 1 || trimmed(form.spec2) !== '');
    return needed || skus.some(sku => trimmed(sku[value]) !== '');
  }).map(({ label }) => `${label}名称`);
}

/** Returns the function that finds the specs of a SKU that have a name, but no value. */
export function emptySpecs(form: DraftForm) {
  const named = SPECS.filter(({ name }) => trimmed(form[name])).map(({ value, label }) => ({
    field: value,
    fault: `${label}没有填写`,
  }));
  return (sku: SkuRow) => named.filter(({ field }) => !trimmed(sku[field]));
}

/** The texts of a SKU that no store takes. Fields refuse them, but a product that was read or copied may have them. */
export function unfitSpecs(sku: SkuRow) {
  return SPECS.flatMap(({ value: field, label }) => {
    const text = trimmed(sku[field]);
    const fault = specValueFault(text, label);
    return fault ? [{ field, fault, mark: EMOJI.test(text) ? '有表情' : '太长' }] : [];
  });
}

/** How a fault names its SKU. The rows on a page can have another order, so only one without a text needs its number. */
export function skuTitle(sku: SkuRow, index: number): string {
  const label = skuLabel(sku);
  return `${label === skuLabel({}) ? `第 ${index + 1} 个` : ''}SKU“${label}”`;
}

/** What is wrong with each SKU, in their order. */
export function builderSkuIssues({ form, assets }: DraftSkus): SkuIssues[] {
  const skus = rowsOf(form.skus);
  const images = usableImages({ assets });
  const sameValues = Map.groupBy(skus, valuesKey);
  const sameCode = Map.groupBy(skus, ({ code }) => trimmed(code));
  const emptyIn = emptySpecs(form);
  return skus.map((sku, index) => {
    const { id = '', price, image, code } = sku;
    const stock = stockOf(sku);
    const issues: CheckIssue[] = [];
    const marks: SkuIssues['marks'] = {};
    const add = (kind: IssueKind, text: string, field: SkuField, mark: string) => {
      issues.push({ kind, target: 'sku', message: `${skuTitle(sku, index)}：${text}`, sku_id: id });
      marks[field] ??= mark;
    };
    for (const { field, fault } of emptyIn(sku)) add('缺失', fault, field, '未填写');
    for (const { field, fault, mark } of unfitSpecs(sku)) add('冲突', fault, field, mark);
    if (!images.has(image)) add('缺失', SKU_FAULTS.image, 'image', '缺图');
    if (!hasPrice(sku)) add('缺失', priceFault(price), 'price', trimmed(price) ? '无效' : '未填写');
    else if (Number(price) < LOW_PRICE)
      add('预警', SKU_FAULTS.lowPrice(Number(price)), 'price', `低于${LOW_PRICE}元`);
    if (isSoldAtLoss(sku)) add('提醒', '价格低于成本加运费，请核对', 'price', LOSS);
    if (!Number.isSafeInteger(stock) || stock <= 0)
      add(
        '缺失',
        stock === 0 ? SKU_FAULTS.noStock : '库存必须是大于0的整数',
        'stock',
        stock === 0 ? '没货请移除' : '无效',
      );
    if (sameValues.get(valuesKey(sku))?.length !== 1)
      add('冲突', SKU_FAULTS.repeated, trimmed(form.spec2 || sku.value2) ? 'value2' : 'value1', '重复');
    if (trimmed(code) && sameCode.get(trimmed(code))?.length !== 1)
      add('需确认', 'SKU编码与其他SKU相同', 'code', '重复');
    return { id, issues, marks };
  });
}

/** With `warningsPassed`, low prices were approved in a check that is still valid. */
export function judgeSkus(item: DraftSkus, warningsPassed: boolean): Judgement {
  const skus = rowsOf(item.form.skus);
  const images = usableImages(item);
  const found = builderSkuIssues(item).flatMap(({ issues }) => issues);
  const emptyIn = emptySpecs(item.form);
  const hints: CheckIssue[] = [];
  const issues: string[] = [];
  const addHint = (message: string) => {
    issues.push(message);
    hints.push({ kind: '缺失', target: 'sku', message });
  };
  if (skus.length === 0) addHint('SKU：没有填写');
  for (const name of missingSpecNames(item.form)) addHint(`${name}：没有选择`);
  for (const [index, sku] of skus.entries()) {
    const name = `第 ${index + 1} 个SKU`;
    issues.push(...emptyIn(sku).map(({ fault }) => name + fault));
    if (!hasPrice(sku)) issues.push(`${name}价格无效`);
    if (sku.stock === 0) issues.push(`${name}库存为0`);
    const stock = stockOf(sku);
    if (!Number.isSafeInteger(stock) || stock < 0) issues.push(`${name}库存无效`);
    if (!images.has(sku.image)) issues.push(`${name}缺少图片`);
  }
  issues.push(...found.filter(({ kind }) => kind === '冲突').map(({ message }) => message));

  if (issues.length > 0) return { status: 'blocked', issues, hints };
  const warned = !warningsPassed && found.some(({ kind }) => kind === '预警');
  return { status: warned ? 'warning' : 'ready', issues, hints };
}

/** A supplier's table has the cost of its own unit, and prices the SKU by its rule. */
export function isSoldAtLoss(sku: SkuRow): boolean {
  const { price, cost, shipping_fee, source_sku_code } = sku;
  return !source_sku_code && isLoss({ price, cost, shipping_fee });
}

function hasPrice({ price }: SkuRow): boolean {
  return isPrice(Number(price));
}

function stockOf({ stock }: SkuRow): number {
  return trimmed(stock) ? Number(stock) : USUAL_STOCK;
}

/** The SKUs that a buyer can't tell from one before them. Those without a text lack more than that. */
export function repeatedSkus(skus: DraftSku[] = []): DraftSku[] {
  const named = skus.filter(({ value1 }) => trimmed(value1) !== '');
  return [...Map.groupBy(named, valuesKey).values()].flatMap(([, ...others]) => others);
}

/** SKUs with the same key look the same to a buyer. */
export function valuesKey({ value1, value2 }: SkuRow): string {
  return JSON.stringify([trimmed(value1), trimmed(value2)]);
}
