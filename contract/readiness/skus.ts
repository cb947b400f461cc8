import {
  type Draft,
  type DraftForm,
  type DraftSku,
  isPrice,
  LOW_PRICE,
  skuLabel,
  USUAL_STOCK,
} from '../drafts.ts';
import { yuanText } from '../money.ts';
import { rowsOf, trimmed } from './draft-parts.ts';
import { usableImages } from './images.ts';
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
  specs: '规格名称或规格值未填',
  image: '缺少对应图片',
  price: '价格必须大于0，最多两位小数',
  lowPrice: (price: number) => `价格 ${yuanText(price)}，低于 ${LOW_PRICE} 元，请核对`,
  repeated: '规格组合重复',
};

/** How a fault names its SKU. */
export function skuTitle(sku: SkuRow, index: number): string {
  return `第${index + 1}个SKU（${skuLabel(sku)}）`;
}

/** What is wrong with each SKU, in their order. */
export function builderSkuIssues({ form, assets }: DraftSkus): SkuIssues[] {
  const skus = rowsOf(form.skus);
  const images = usableImages({ assets });
  const sameValues = Map.groupBy(skus, valuesKey);
  const sameCode = Map.groupBy(skus, ({ code }) => trimmed(code));
  return skus.map((sku, index) => {
    const { id = '', price, image, code } = sku;
    const stock = stockOf(sku);
    const issues: CheckIssue[] = [];
    const marks = emptyValues(sku, form);
    const add = (kind: IssueKind, text: string, field: SkuField, mark: string) => {
      issues.push({ kind, target: 'sku', message: `${skuTitle(sku, index)}：${text}`, sku_id: id });
      marks[field] ??= mark;
    };
    if (!images.has(image)) add('缺失', SKU_FAULTS.image, 'image', '缺图');
    if (!hasPrice(sku)) add('缺失', SKU_FAULTS.price, 'price', trimmed(price) ? '无效' : '未填写');
    else if (Number(price) < LOW_PRICE)
      add('预警', SKU_FAULTS.lowPrice(Number(price)), 'price', `低于${LOW_PRICE}元`);
    if (!Number.isSafeInteger(stock) || stock <= 0)
      add('缺失', '库存必须是大于0的整数', 'stock', stock === 0 ? '应大于0' : '无效');
    if (sameValues.get(valuesKey(sku))?.length !== 1)
      add('冲突', SKU_FAULTS.repeated, trimmed(form.spec2) ? 'value2' : 'value1', '重复');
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
  const hints: CheckIssue[] = [];
  const issues: string[] = [];
  const addHint = (message: string, sku_id?: string) => {
    issues.push(message);
    hints.push({ kind: '缺失', target: 'sku', message, sku_id });
  };
  if (skus.length === 0) addHint('SKU：没有填写');
  for (const [index, sku] of skus.entries()) {
    const name = `第${index + 1}个SKU`;
    if (!fitsSpecNames(sku, item.form, skus.length))
      addHint(`${skuTitle(sku, index)}：${SKU_FAULTS.specs}`, sku.id);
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

/** Marks the values that the SKU still needs. The section lists them as one issue. */
function emptyValues(sku: SkuRow, { spec1, spec2 }: DraftForm): SkuIssues['marks'] {
  const isEmpty = (name: unknown, value: unknown) => trimmed(name) !== '' && trimmed(value) === '';
  return {
    ...(isEmpty(spec1, sku.value1) && { value1: '未填写' }),
    ...(isEmpty(spec2, sku.value2) && { value2: '未填写' }),
  };
}

/** A SKU needs a value for each spec name, and a spec name for each value. */
export function fitsSpecNames(sku: SkuRow, { spec1, spec2 }: DraftForm, count: number): boolean {
  const [first, second] = [trimmed(spec1) !== '', trimmed(spec2) !== ''];
  if (first !== (trimmed(sku.value1) !== '') || second !== (trimmed(sku.value2) !== '')) return false;
  // Only a product with a single SKU needs no specs.
  return first || (count === 1 && !second);
}

function hasPrice({ price }: SkuRow): boolean {
  return isPrice(Number(price));
}

function stockOf({ stock }: SkuRow): number {
  return trimmed(stock) ? Number(stock) : USUAL_STOCK;
}

/** SKUs with the same key look the same to a buyer. */
export function valuesKey({ value1, value2 }: SkuRow): string {
  return JSON.stringify([trimmed(value1), trimmed(value2)]);
}
