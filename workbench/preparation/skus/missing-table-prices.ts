import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { skuTitle } from '../../../contract/readiness/skus.ts';
import { same } from '../../../platform/digest.ts';
import { OTHER_TEXTS, UNBOUND } from '../../../skus/tables/sop-source-skus/index.ts';

/** Why SKUs have no valid price from their source. Each fault names its SKU. */
export function priceFaults(skus: DraftSku[], counts = (_fault: string) => true): string[] {
  return skus.flatMap((sku, index) =>
    faultsOf(sku)
      .filter(counts)
      .map(fault => `${sku.source_sku_code || skuTitle(sku, index)}：${fault}`),
  );
}

/** The listing builder's page adds SKUs and changes their texts, but prices none of them. */
function faultsOf(sku: DraftSku): string[] {
  const { source_sku_code, source_pricing, pricing_errors, value1, value2 } = sku;
  if (Array.isArray(pricing_errors) && pricing_errors.length > 0) return pricing_errors.map(String);
  if (!source_sku_code) return [UNBOUND];
  return source_pricing && !same(source_pricing.values, [value1, value2]) ? [OTHER_TEXTS] : [];
}
