import type { DraftSku } from '../../../contract/listings/drafts.ts';
import type { DecidedPricing, PricingRule } from '../../../contract/skus/skus-from-tables.ts';
import { project } from '../../../skus/tables/sop-source-skus/index.ts';
import { currentMatrix } from '../readiness.ts';
import type { ProductDraft } from '../record.ts';
import { withPricedSkus } from '../skus/store-prices.ts';
import { matrixProjection } from '../skus/table-prices.ts';
import type { Services, Work } from '../work.ts';

const MULTIPLIER = /^\d+(?:\.\d{1,6})?$/;

/** Prices from a source need nothing but a multiplier. */
export function pricingRule(pricing: PricingRule): PricingRule {
  if (pricing.mode !== 'source_plus') return pricing;
  const multiplier = String(pricing.multiplier ?? '');
  return {
    mode: 'source_plus',
    multiplier,
    confirmed: MULTIPLIER.test(multiplier) && Number(multiplier) > 0,
    source: '逐SKU来源成本与快递费；一次运费；成本加价系数；四舍五入两位',
  } satisfies DecidedPricing;
}

/** What a SKU has before it is bound to a source. */
const UNPRICED: Required<Pick<DraftSku, 'price' | 'pricing_errors'>> = {
  price: null,
  pricing_errors: ['先绑定并审核来源SKU'],
};

/** The form with prices from the source, when its SKUs are made from it. Then a price that a client sends counts nothing. */
export async function priceSkus(
  work: Work,
  services: Services,
  form: ProductDraft['form'],
): Promise<ProductDraft['form']> {
  const { job, draft } = work;
  const { pricing, matrix } = job.preparation;
  if (pricing.mode !== 'source_plus') return form;
  const source = currentMatrix(job.preparation);
  if (source) {
    const skus = project(await matrixProjection(work, services, source), form);
    return withPricedSkus(work, form, skus);
  }

  // Until the seller has applied the source that was chosen since, the earlier prices stay.
  const priced = new Map(matrix && draft.form.skus.map(sku => [sku.id, sku]));
  const skus = form.skus.map((sku): DraftSku => {
    const { price, pricing_errors } = priced.get(sku.id) ?? UNPRICED;
    return { ...sku, price, pricing_errors };
  });
  return { ...form, skus };
}
