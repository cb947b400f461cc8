/*
 * Turns a source snapshot and one chosen SPU into a priced SKU matrix. `matrix` first checks the
 * request as a whole, then checks and prices each row from `sourceRows`, and last checks the row
 * count and the ids. The first refusal ends the work, so a partial matrix is never returned.
 */
import { MOST_SKUS } from '../../../contract/limits.ts';
import { isFilled, isGiven, isRecord } from '../../../contract/payload.ts';
import type {
  PricingRule,
  SingleSpuMapping,
  SingleSpuMatrix,
} from '../../../contract/skus/skus-from-tables.ts';
import { messageOf } from '../../../platform/failure.ts';
import { refuse } from '../../../platform/refusal.ts';
import { type SourcedProduct, sourceRows } from '../sku-rows.ts';
import { read } from './check-table.ts';

/**
 * `snapshot` and `mapping` are unknown because `matrix` checks them itself. The caller passes in
 * the price formula.
 */
interface SingleSpuRequest extends SourcedProduct {
  snapshot: unknown;
  spu_code: string;
  mapping: unknown;
  pricing: PricingRule;
  /** The exact price in yuan. Fails when there is none. */
  price(cost: unknown, quantity: number, fee: unknown, multiplier: string): number;
}

/**
 * Typed as unknown so that `includes` accepts a value that hasn't been checked yet.
 */
const SPECIFICATIONS: unknown[] = ['source_specification_description', 'source_specification_name'];

/** Makes the SKUs of one SPU with the two specifications that the source gives them. The first fault stops it. */
export function matrix(request: SingleSpuRequest): SingleSpuMatrix {
  const { spu_code, mapping, pricing, price, attachment } = request;
  const snapshot = read(request.snapshot);
  const spu = snapshot.spus.find(({ code }) => code === spu_code);
  if (!spu) throw refuse('来源快照没有所选SPU，请重新选择', 400);
  if (!isConfirmed(mapping)) throw refuse('请为两级规格选择不同的来源规格字段，并确认', 400);
  if (pricing.confirmed !== true || pricing.mode !== 'cost_plus' || !pricing.source)
    throw refuse('请先确认成本加价规则，并填写成本来源', 400);
  const { cost_quantity } = mapping;
  // `isConfirmed` lets any quantity through, so 0, 1.5 and '2' are stopped here, before a price is
  // made from them.
  if (!Number.isSafeInteger(cost_quantity) || cost_quantity < 1)
    throw refuse('请明确一次销售使用多少个来源规格成本单位', 400);

  const rows = sourceRows(snapshot, [spu], request).map(({ sku, row }) => {
    const { code, cost_display_yuan: cost } = sku;
    const { stock } = row;
    // The mapping holds field names: with `value1: 'source_specification_name'`, the SKU's text in
    // that field becomes `value1`.
    const value1 = sku[mapping.value1];
    const value2 = sku[mapping.value2];
    if (!isFilled(value1) || !isFilled(value2)) throw refuse(`来源规格缺失：${code}`, 400);
    if (!isGiven(cost)) throw refuse(`来源成本缺失：${code}`, 400);
    // This also narrows the type, which is why `stock` is set again after `...row`.
    if (stock === null) throw refuse(`来源库存格式错误：${code}`, 400);
    return {
      ...row,
      stock,
      value1,
      value2,
      price: priceOf(code, () => price(cost, cost_quantity, pricing.fee, pricing.multiplier || '1')),
      cost,
      quantity: cost_quantity,
      cost_source: `${pricing.source}；${snapshot.sku_source_url}；${code}`,
    };
  });
  if (rows.length < 1 || rows.length > MOST_SKUS) throw refuse(`本SPU需1至${MOST_SKUS}条SKU`, 400);
  // `findIndex` gives the first row with the same id. For ids rec1, rec1 the second row has index
  // 1 but finds 0, so it is the repeated one.
  const repeated = rows.find(({ id }, index) => rows.findIndex(row => row.id === id) < index);
  if (repeated) throw refuse(`来源记录身份重复，请修正来源表后重新导出：${repeated.source_sku_code}`, 400);

  return {
    spu_code,
    name: spu.name ?? '',
    source: snapshot.spu_source_url,
    rows,
    mapping,
    source_hash: attachment.sha256,
    source_attachment_id: attachment.id,
  };
}

/**
 * Takes a callback so that the formula runs inside the `try`, and its error gets the code of the
 * SKU in front.
 */
function priceOf(code: string, price: () => number): number {
  try {
    return price();
  } catch (error) {
    throw refuse(`${code}：${messageOf(error)}`, 400);
  }
}

/** The quantity isn't checked yet. */
function isConfirmed(mapping: unknown): mapping is SingleSpuMapping {
  // The two fields must differ, else both levels would show the same text.
  return (
    isRecord(mapping) &&
    mapping.confirmed === true &&
    mapping.value1 !== mapping.value2 &&
    SPECIFICATIONS.includes(mapping.value1) &&
    SPECIFICATIONS.includes(mapping.value2)
  );
}
