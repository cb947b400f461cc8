import { price as costPrice, money, yuan } from '../../../contract/money.ts';
import { isGiven } from '../../../contract/payload.ts';
import type {
  PricingRule,
  SkuMapping,
  SkuMatrixRow,
  SourcePricing,
} from '../../../contract/skus/skus-from-tables.ts';
import { messageOf } from '../../../platform/failure.ts';
import type { SourceRow } from '../sku-rows.ts';
import { field } from './mapped-columns.ts';
import { calculate } from './price-formula.ts';

/** What a price is calculated from. */
type Basis = Pick<SourcePricing, 'cost' | 'freight' | 'numerator' | 'denominator' | 'multiplier'>;

/** The most columns that a text of a SKU is made from. */
const MOST_COLUMNS = 4;

/** Gives a SKU its texts and its price. Without a price, the row says why; all other faults are added to the conflicts. */
export function matrixRow(
  source: SourceRow,
  mapping: SkuMapping,
  pricing: PricingRule,
  conflicts: string[],
): SkuMatrixRow {
  const { sku, row } = source;
  const values = specifications(source, mapping, conflicts);
  if (row.stock === null) conflicts.push(`来源库存格式错误：${sku.code}`);

  const cost_field = mapping.cost_field || 'cost_display_yuan';
  const freight_field = mapping.freight_field || '';
  const isSameUnit = mapping.unit_mode === 'same';
  const basis: Basis = {
    cost: field(source, cost_field),
    freight: field(source, freight_field),
    numerator: isSameUnit ? 1 : field(source, mapping.sale_quantity_field),
    denominator: isSameUnit ? 1 : field(source, mapping.cost_quantity_field),
    multiplier: pricing.multiplier,
  };
  let price: number | null = null;
  const pricing_errors: string[] = [];
  try {
    price = priceOf(source, mapping, pricing, basis);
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
    cost: basis.cost,
    freight: basis.freight,
    quantity: quantityOf(basis),
    cost_numerator: basis.numerator,
    cost_denominator: basis.denominator,
    cost_field,
    freight_field,
    cost_source: `${row.source_url}；${sku.source_record_id || sku.code}`,
    source_image: sku.image || sku.image_url || sku.images || null,
    source_pricing: {
      ...(pricing.mode === 'direct' &&
        ({
          mode: 'direct',
          approved_price: price,
          price_source: pricing.source,
        } satisfies Partial<SourcePricing>)),
      ...basis,
      source_sha256: row.source_sha256,
      values,
    },
    pricing_errors,
  };
}

function specifications(source: SourceRow, mapping: SkuMapping, conflicts: string[]): [string, string] {
  const value1 = specification(source, mapping.value1, conflicts);
  const value2 = specification(source, mapping.value2, conflicts);
  // Without the first text, the second one would be taken for it.
  return [value1, value1 && value2];
}

/** A SKU's text from the columns that the seller has chosen for it; empty when one of them has no value. */
function specification(source: SourceRow, selection: unknown, conflicts: string[]): string {
  const names = Array.isArray(selection) ? selection : [selection];
  if (!names[0] || names.length > MOST_COLUMNS || new Set(names).size < names.length) {
    conflicts.push(`每维选择1至${MOST_COLUMNS}个真实来源字段`);
    return '';
  }
  const texts = names.map(name => cellText(field(source, name)));
  const missing = names.filter((_, index) => !texts[index]);
  conflicts.push(...missing.map(name => `来源规格字段缺失：${source.sku.code} ${name}`));
  return missing.length > 0 ? '' : texts.join(' / ');
}

function cellText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}

/** How many units of the supplier one sale uses. */
function quantityOf({ numerator, denominator }: Basis): number | string {
  if (numerator === denominator) return 1;
  const quantity = Number(numerator) / Number(denominator);
  return Number.isSafeInteger(quantity) ? quantity : `${numerator}/${denominator}`;
}

/** In the direct mode, the source itself has the price. Otherwise it is calculated. */
function priceOf(source: SourceRow, mapping: SkuMapping, pricing: PricingRule, basis: Basis): number {
  if (pricing.mode === 'cost_plus') {
    if (!isGiven(basis.numerator)) throw new Error('销售数量缺失');
    // The seller has named one fee for all SKUs.
    return costPrice(basis.cost, quantityOf(basis), pricing.fee, pricing.multiplier || '1');
  }
  if (pricing.mode !== 'direct') {
    if (!mapping.freight_field) throw new Error('尚未选择来源快递费字段');
    return calculate(basis.cost, basis.freight, basis.multiplier, basis.numerator, basis.denominator);
  }
  if (pricing.confirmed !== true || !pricing.source || !mapping.price_field)
    throw new Error('请选择来源售价字段，并填写、确认售价来源');
  const cents = money(field(source, mapping.price_field));
  if (cents === 0) throw new Error('来源售价必须大于0');
  return yuan(cents);
}
