/*
 * Takes the prices and stocks of a receipt into a copy of the draft's form, after checking them
 * row by row. The pricing mode of the product selects one check before the loop, and the source
 * table is read at that point, once for all rows. A single bad row refuses the whole receipt.
 * Nothing is saved here: the caller gets the new form.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftForm, DraftSku } from '../../../contract/drafts.ts';
import { money, price as priceOf, yuan } from '../../../contract/money.ts';
import { isRecord } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';
import { project } from '../../sources/sop-source-skus/index.ts';
import { ownCode, same } from '../digests.ts';
import { matrixProjection } from '../matrix-projection.ts';
import { SOURCE_CHANGED } from '../readiness.ts';
import type { ProductDraft } from '../record.ts';
import type { Services, Work } from '../work.ts';

/** Fails when a row of a receipt doesn't have the price that the product's pricing rule gives. */
type PriceCheck = (row: Payload, price: number) => void;

/** The draft's form with the prices and the stocks of a receipt. */
export async function withPrices(work: Work, services: Services): Promise<DraftForm> {
  const { job, draft, body } = work;
  const { pricing } = job.preparation;
  if (!pricing.confirmed || !pricing.source) throw refuse('计价规则尚未确认，请先确认计价规则及其来源');
  const { skus } = draft.form;
  // A body without a list counts as zero rows, which fits only a draft without SKUs.
  const rows = Array.isArray(body.skus) ? body.skus : [];
  if (rows.length !== skus.length) throw refuse('SKU数量不匹配');

  const checkPrice = await priceCheck(work, services);
  const offers = new Map<string, Pick<DraftSku, 'price' | 'stock'>>();
  for (const row of rows) {
    const sku = isRecord(row) && skus.find(({ id }) => id === row.id);
    // Equal counts and no repeated ID together mean that every SKU of the draft gets exactly one
    // offer.
    if (!sku || offers.has(sku.id) || !isSameSku(draft, row, sku))
      throw refuse('回执中的SKU与当前SKU不一致，请按当前SKU重新提交');
    const price = yuan(money(row.price));
    const { stock } = row;
    // A stock of 0 is fine, but a price of 0 isn't.
    if (price === 0 || !isCount(stock, 0)) throw refuse('SKU售价库存无效');
    checkPrice(row, price);
    offers.set(sku.id, { price, stock });
  }
  // SKUs keep their order and other fields; only price and stock are replaced.
  return { ...draft.form, skus: skus.map(sku => ({ ...sku, ...offers.get(sku.id) })) };
}

async function priceCheck(work: Work, services: Services): Promise<PriceCheck> {
  const { mode, fee, multiplier } = work.job.preparation.pricing;
  // In this mode there is no rule to compare with, so any price that passed the loop's own checks
  // is accepted.
  if (mode === 'direct') return () => {};
  if (mode === 'cost_plus') return costPriceCheck(fee, multiplier);
  if (mode === 'source_plus') return sourcePriceCheck(work, services);
  throw refuse('计价方式无效，请重新选择计价方式');
}

function costPriceCheck(fee: unknown, multiplier: unknown): PriceCheck {
  return ({ quantity, cost, cost_source }, price) => {
    // A cost of 0 counts as given, while null, undefined and empty text don't. The quantity must
    // be at least 1.
    if (!isCount(quantity, 1) || !cost_source || (cost ?? '') === '')
      throw refuse('SKU缺少成本、成本依据或数量');
    // An empty or missing multiplier counts as 1.
    if (price !== priceOf(cost, quantity, fee, multiplier || '1'))
      throw refuse('SKU售价与成本计价规则不一致，请重新计算');
  };
}

/** The prices come from the source table as it is now, not as it was when the SKUs were made from it. */
async function sourcePriceCheck(work: Work, services: Services): Promise<PriceCheck> {
  const { matrix } = work.job.preparation;
  if (!matrix || !('version' in matrix)) throw refuse(SOURCE_CHANGED);
  const priced = project(await matrixProjection(work, services, matrix), work.draft.form);
  // The price is compared together with the costs behind it. A row with the right price but an
  // outdated freight is refused too.
  const calculation = (price: unknown, row: Payload) => [
    price,
    row.cost,
    row.freight,
    row.cost_numerator,
    row.cost_denominator,
  ];
  return (row, price) => {
    const current = priced.find(({ id }) => id === row.id);
    if (
      !current ||
      current.pricing_errors.length > 0 ||
      !same(calculation(price, row), calculation(current.price, current))
    )
      throw refuse('SKU计价与本款来源成本或快递费不一致');
  };
}

/**
 * Codes are compared after `ownCode` on both sides, but the two values must be identical,
 * including spaces.
 */
function isSameSku(draft: ProductDraft, row: Payload, { code, value1, value2 }: DraftSku): boolean {
  return ownCode(draft, row.code) === ownCode(draft, code) && row.value1 === value1 && row.value2 === value2;
}

/**
 * Text such as '5' and fractions such as 1.5 fail, because `isSafeInteger` doesn't convert its
 * argument.
 */
function isCount(value: unknown, least: number): value is number {
  return Number.isSafeInteger(value) && Number(value) >= least;
}
