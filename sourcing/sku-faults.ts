import { LONGEST_SPEC_VALUE } from '../contract/limits.ts';
import type { ExpandedRow } from '../contract/sourcing/preview.ts';
import { isAmount, isSellingPrice } from './selling-price.ts';

/** What the seller has to correct in a row. */
export function rowFaults(row: ExpandedRow): string[] {
  const faults: string[] = [];
  const hasBasis = [row.cost, row.shipping_fee, row.multiplier].every(isAmount);
  if (!row.value1) faults.push('请填写规格一');
  if (!hasBasis) faults.push('请补齐成本、运费和加价系数');
  if (!isStock(row.stock)) faults.push('库存必须是非负整数');
  // Without them there is no price, and the seller has been told.
  if (hasBasis && !isSellingPrice(row.price))
    faults.push('售价须为 0.01 至 9999999.99 元，请检查成本和加价系数');
  return row.specification ? faults.map(fault => `${row.specification}：${fault}`) : faults;
}

/** What is wrong with the rows as a whole; empty when they can be sold side by side. */
export function rowsFault(rows: ExpandedRow[]): string {
  const active = rows.filter(row => row.active);
  if (active.length === 0) return '请至少保留一个SKU';
  if (active.some(hasLongText)) return `每级规格不得超过${LONGEST_SPEC_VALUE}个Unicode字符`;
  const texts = new Set(active.map(({ value1, value2 }) => `${value1}\0${value2}`));
  return texts.size < active.length ? '规格一和规格二组合重复，不能生成' : '';
}

export function isStock(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

export function hasLongText({ value1, value2 }: ExpandedRow): boolean {
  return [value1, value2].some(text => [...text].length > LONGEST_SPEC_VALUE);
}
