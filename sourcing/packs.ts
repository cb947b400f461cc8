import { LONGEST_SPEC_VALUE, MOST_SKUS } from '../contract/limits.ts';
import type {
  ExpandedRow,
  RowOverride,
  SourcingContent,
  SourcingRow,
  TemplateRow,
} from '../contract/sourcing/preview.ts';
import { refuse } from '../platform/refusal.ts';
import { isAmount, sellingPrice } from './selling-price.ts';
import { hasLongText, rowFaults } from './sku-faults.ts';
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

/** What several pieces cost, exactly, with as many decimals as one piece has. */
export function bundleCost(cost: unknown, quantity: number): string | null {
  if (!isAmount(cost)) return null;
  const [whole = '', fraction = ''] = String(cost).split('.');
  const digits = String(BigInt(whole + fraction) * BigInt(quantity)).padStart(fraction.length + 1, '0');
  const point = digits.length - fraction.length;
  return fraction ? `${digits.slice(0, point)}.${digits.slice(point)}` : digits;
}
