import { LONGEST_SPEC_VALUE, MOST_SKUS } from '../contract/limits.ts';
import type {
  ExpandedRow,
  RowOverride,
  SourcingContent,
  SourcingRow,
  TemplateRow,
} from '../contract/sourcing/preview.ts';
import { refuse } from '../platform/refusal.ts';
import { bundleCost, isAmount, isSellingPrice, sellingPrice } from './amounts.ts';
import { finalValues } from './spec-texts.ts';

const PACK_NOTE = '组合装，件数见规格';

export function rowKey({ id }: Pick<SourcingRow, 'id'>, quantity = 1): string {
  return `${id}:${quantity}`;
}

/** How many pieces each SKU is sold in. */
export function packSizes({ bundle, bundle_quantities }: SourcingContent): number[] {
  if (!bundle) return [1];
  const sizes = Array.isArray(bundle_quantities) ? bundle_quantities : [];
  return [...new Set(sizes.filter(size => Number.isSafeInteger(size) && size > 0))];
}

/** All rows that can be sold, also those that the seller has taken out. */
export function expandedRows(preview: SourcingContent): ExpandedRow[] {
  const sizes = packSizes(preview);
  return preview.skus.flatMap(row => {
    const single = preview.row_overrides[rowKey(row)];
    // What one piece costs holds for all packs, whenever the seller has corrected it.
    const packed = { ...row, ...single?.packs, cost: single?.cost ?? row.cost, manual_price: false };
    return sizes.map(size => {
      const override = preview.row_overrides[rowKey(row, size)];
      return expandedRow(size === 1 ? row : packed, override, preview.bundle, size);
    });
  });
}

/** The rows that go into the product template. Refuses what the seller would have to correct first. */
export function templateRows(preview: SourcingContent): TemplateRow[] {
  const rows = expandedRows(preview).filter(row => row.active);
  if (rows.some(hasLongText)) throw refuse(`组合装展开后每级规格不得超过${LONGEST_SPEC_VALUE}个Unicode字符`);
  if (rows.length > MOST_SKUS) throw refuse(`组合装展开后最多${MOST_SKUS}条 SKU`);
  return rows.map(row => {
    const [fault] = rowFaults(row);
    if (fault) throw refuse(fault);
    const note = [row.note, preview.bundle ? PACK_NOTE : ''].filter(text => text !== '').join('；');
    return { ...row, price: Number(row.price), note };
  });
}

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

function expandedRow(
  base: SourcingRow,
  { packs: _, ...override }: RowOverride = {},
  isPack: boolean,
  quantity: number,
): ExpandedRow {
  const row = {
    ...base,
    ...finalValues([base.value1, base.value2], isPack, quantity),
    cost: isPack ? bundleCost(base.cost, quantity) : base.cost,
    quantity,
    ...override,
  };
  return {
    ...row,
    row_key: rowKey(base, quantity),
    excluded: !row.active,
    price: row.manual_price ? row.price : sellingPrice(row),
  };
}

function hasLongText({ value1, value2 }: ExpandedRow): boolean {
  return [value1, value2].some(text => [...text].length > LONGEST_SPEC_VALUE);
}
