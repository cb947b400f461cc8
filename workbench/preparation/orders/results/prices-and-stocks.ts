/*
 * Turns the prices and stocks of a receipt into a new form, or refuses the receipt as a whole.
 * Rows are paired with SKUs by id, and the mode of the pricing rule picks the check for each
 * price. For source pricing the SKUs are first projected again from the source table, and the rows
 * are compared with those. The accepted offers are collected first and laid over the SKUs at the
 * end, so a refused row leaves nothing half done.
 */
import type { Payload } from '../../../../contract/commands/index.ts';
import type { DraftForm, DraftSku } from '../../../../contract/listings/drafts.ts';
import { money, price as priceOf, yuan } from '../../../../contract/money.ts';
import { asList, isRecord } from '../../../../contract/payload.ts';
import { ownCode } from '../../../../contract/skus/codes.ts';
import type { PricingRule } from '../../../../contract/skus/skus-from-tables.ts';
import { same } from '../../../../platform/digest.ts';
import { refuse } from '../../../../platform/refusal.ts';
import { project } from '../../../../skus/tables/sop-source-skus/index.ts';
import { SOURCE_CHANGED } from '../../readiness.ts';
import type { ProductDraft } from '../../record.ts';
import { withPricedSkus } from '../../skus/store-prices.ts';
import { matrixProjection } from '../../skus/table-prices.ts';
import type { Services, Work } from '../../work.ts';

const OTHER_SOURCE_PRICE = 'SKU计价与本款来源成本或快递费不一致';

/** What the price of a SKU is calculated from. */
type Calculated = Pick<DraftSku, 'cost' | 'freight' | 'cost_numerator' | 'cost_denominator'>;

/** Fails when a row of a receipt doesn't have the price that the product's pricing rule gives the SKU. */
type PriceCheck = (price: number, row: Payload, sku: DraftSku, pricing: PricingRule) => void;

const PRICE_CHECKS: Record<NonNullable<PricingRule['mode']>, PriceCheck> = {
  // Any price that has passed the general checks in withPrices is accepted here.
  direct() {},
  cost_plus: checkCostPrice,
  source_plus: checkSourcePrice,
};

/** The draft's form with the prices and the stocks of a receipt. */
export async function withPrices(work: Work, services: Services): Promise<DraftForm> {
  const { job, draft, body } = work;
  const { pricing } = job.preparation;
  if (!pricing.confirmed || !pricing.source) throw refuse('计价规则尚未确认，请先确认计价规则及其来源');
  const checkPrice = pricing.mode && PRICE_CHECKS[pricing.mode];
  if (!checkPrice) throw refuse('计价方式无效，请重新选择计价方式');
  const rows = asList(body.skus);
  // The count alone isn't enough: with SKUs s1 and s2, two rows for s1 pass here, and the second
  // is refused below because s1 already has an offer.
  if (rows.length !== draft.form.skus.length) throw refuse('SKU数量不匹配');

  const skus = pricing.mode === 'source_plus' ? await sourcedSkus(work, services) : draft.form.skus;
  const offers = new Map<string, Partial<DraftSku>>();
  for (const row of rows) {
    const sku = isRecord(row) && skus.find(({ id }) => id === row.id);
    if (!sku || offers.has(sku.id) || !isSameSku(draft, row, sku))
      throw refuse('回执中的SKU与当前SKU不一致，请按当前SKU重新提交');
    const price = yuan(money(row.price));
    const { stock } = row;
    // A SKU may be sold out, so a stock of 0 is valid, but a price of 0 isn't.
    if (price === 0 || !isCount(stock, 0)) throw refuse('SKU售价库存无效');
    checkPrice(price, row, sku, pricing);
    // What was missing for a price that the source had to give doesn't matter any more.
    const offer: Partial<DraftSku> = { price, stock };
    // Only a SKU that has this field gets it emptied. The others don't gain a field that they
    // never had.
    if (sku.pricing_errors !== undefined) offer.pricing_errors = [];
    offers.set(sku.id, offer);
  }
  // The offer is spread last, so its price and stock replace those of the SKU.
  const priced = skus.map(sku => ({ ...sku, ...offers.get(sku.id) }));
  return withPricedSkus(work, draft.form, priced);
}

/** The SKUs as the source table prices them now, not as it did when they were made from it. */
async function sourcedSkus(work: Work, services: Services): Promise<DraftSku[]> {
  const { matrix } = work.job.preparation;
  if (!matrix || !('version' in matrix)) throw refuse(SOURCE_CHANGED);
  const priced = project(await matrixProjection(work, services, matrix), work.draft.form);
  if (priced.some(({ pricing_errors }) => pricing_errors.length > 0)) throw refuse(OTHER_SOURCE_PRICE);
  return priced;
}

/**
 * The costs come from the row itself, so this proves that the price follows from them by the rule.
 * A cost of 0 is accepted; a null, absent or empty one isn't.
 */
function checkCostPrice(
  price: number,
  { quantity, cost, cost_source }: Payload,
  _sku: DraftSku,
  { fee, multiplier }: PricingRule,
): void {
  if (!isCount(quantity, 1) || !cost_source || (cost ?? '') === '')
    throw refuse('SKU缺少成本、成本依据或数量');
  // With cost 10.00, quantity 2, fee 5.00 and multiplier 1.5 the price has to be (10 × 2 + 5) ×
  // 1.5 = 37.5. An empty multiplier counts as 1.
  if (price !== priceOf(cost, quantity, fee, multiplier || '1'))
    throw refuse('SKU售价与成本计价规则不一致，请重新计算');
}

/**
 * An equal price isn't enough. A row with cost 10 and freight 5 is refused for a SKU with cost 5
 * and freight 10, even if both lead to the same price.
 */
function checkSourcePrice(price: number, row: Payload, sku: DraftSku): void {
  const calculation = ({ cost, freight, cost_numerator, cost_denominator }: Calculated) => [
    cost,
    freight,
    cost_numerator,
    cost_denominator,
  ];
  if (price !== sku.price || !same(calculation(row), calculation(sku))) throw refuse(OTHER_SOURCE_PRICE);
}

/**
 * Both codes go through ownCode before they are compared, while the two values have to match
 * exactly.
 */
function isSameSku(draft: ProductDraft, row: Payload, { code, value1, value2 }: DraftSku): boolean {
  return ownCode(draft, row.code) === ownCode(draft, code) && row.value1 === value1 && row.value2 === value2;
}

/**
 * Numbers in text, such as "7", fail as well as fractions, since nothing is converted before the
 * test.
 */
function isCount(value: unknown, least: number): value is number {
  return Number.isSafeInteger(value) && Number(value) >= least;
}
