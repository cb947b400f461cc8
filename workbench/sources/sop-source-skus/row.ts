import { money, yuan } from '../../../contract/money.ts';
import type { PricingRule, SkuMapping, SkuMatrixRow } from '../../../contract/sku-matrix.ts';
import { messageOf } from '../../../platform/failure.ts';
import type { LinkedSku, SourceRow } from '../source-rows.ts';
import { calculate } from './calculate.ts';
import { field } from './columns.ts';

/** The most columns that a text of a SKU is made from. */
const MOST_COLUMNS = 4;

/** Gives a SKU its texts and its price. Without a price, the row says why; all other faults are added to the conflicts. */
export function matrixRow(
  { row, ...linked }: SourceRow,
  mapping: SkuMapping,
  pricing: PricingRule,
  conflicts: string[],
): SkuMatrixRow {
  const { sku } = linked;
  const values = specifications(linked, mapping, conflicts);
  if (row.stock === null) conflicts.push(`来源库存格式错误：${sku.code}`);

  const cost_field = mapping.cost_field || 'cost_display_yuan';
  const freight_field = mapping.freight_field || '';
  const isSameUnit = mapping.unit_mode === 'same';
  const basis = {
    cost: field(linked, cost_field),
    freight: field(linked, freight_field),
    numerator: isSameUnit ? 1 : field(linked, mapping.sale_quantity_field),
    denominator: isSameUnit ? 1 : field(linked, mapping.cost_quantity_field),
    multiplier: pricing.multiplier,
  };
  const { cost, freight, numerator, denominator, multiplier } = basis;
  const isDirect = pricing.mode === 'direct';
  let price: number | null = null;
  const pricing_errors: string[] = [];
  try {
    if (!isDirect && !freight_field) throw new Error('尚未选择来源快递费字段');
    price = isDirect
      ? approvedPrice(linked, mapping, pricing)
      : calculate(cost, freight, multiplier, numerator, denominator);
  } catch (error) {
    pricing_errors.push(messageOf(error));
  }

  return {
    ...row,
    value1: values[0],
    value2: values[1],
    price,
    stock: row.stock ?? 0,
    source_business_code: sku.business_code ?? null,
    cost,
    freight,
    quantity: numerator === denominator ? 1 : `${numerator}/${denominator}`,
    cost_numerator: numerator,
    cost_denominator: denominator,
    cost_field,
    freight_field,
    cost_source: `${row.source_url}；${sku.source_record_id || sku.code}`,
    source_image: sku.image || sku.image_url || sku.images || null,
    source_pricing: {
      ...(isDirect && { mode: 'direct', approved_price: price, price_source: pricing.source }),
      ...basis,
      source_sha256: row.source_sha256,
      values,
    },
    pricing_errors,
  };
}

function specifications(linked: LinkedSku, mapping: SkuMapping, conflicts: string[]): [string, string] {
  const value1 = specification(linked, mapping.value1, conflicts);
  const value2 = specification(linked, mapping.value2, conflicts);
  // Without the first text, the second one would be taken for it.
  return [value1, value1 && value2];
}

/** A SKU's text from the columns that the seller has chosen for it; empty when one of them has no value. */
function specification(linked: LinkedSku, selection: unknown, conflicts: string[]): string {
  const names = Array.isArray(selection) ? selection : [selection];
  if (!names[0] || names.length > MOST_COLUMNS || new Set(names).size < names.length) {
    conflicts.push(`每维选择1至${MOST_COLUMNS}个真实来源字段`);
    return '';
  }
  const texts = names.map(name => cellText(field(linked, name)));
  const missing = names.filter((_, index) => !texts[index]);
  conflicts.push(...missing.map(name => `来源规格字段缺失：${linked.sku.code} ${name}`));
  return missing.length > 0 ? '' : texts.join(' / ');
}

function cellText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}

/** A price that the source itself has. */
function approvedPrice(linked: LinkedSku, mapping: SkuMapping, pricing: PricingRule): number {
  if (pricing.confirmed !== true || !pricing.source || !mapping.price_field)
    throw new Error('请选择来源售价字段，并填写、确认售价来源');
  const cents = money(field(linked, mapping.price_field));
  if (cents === 0) throw new Error('来源售价必须大于0');
  return yuan(cents);
}
