import type { Draft, DraftSku } from '../listings/drafts.ts';
import { trimmed } from '../readiness/draft-parts.ts';

/** Before the commit, the draft's code is the product's code with this text in front. */
export const DRAFT_MARK = '草稿-';

/** The code of the draft's product, also before the product is created. */
export function productCode({ code }: Pick<Draft, 'code'>): string {
  return code.replace(DRAFT_MARK, '');
}

/** Whether the code of a SKU was made from the product's code. Any other code comes from the seller. */
export function isMadeCode(draft: Pick<Draft, 'code'>, skuCode: unknown): boolean {
  const product = productCode(draft);
  const made = productCode({ code: trimmed(skuCode) });
  return made.startsWith(product) && !/^\d/.test(made.slice(product.length));
}

/** The code of a SKU, without one that the formal check has made by itself. That changes nothing for the seller. */
export function ownCode<Code>(draft: Pick<Draft, 'code'>, code: Code): Code | '' {
  return isMadeCode(draft, code) ? '' : code;
}

export function withOwnCodes(draft: Pick<Draft, 'code'>, skus: DraftSku[]): DraftSku[] {
  return skus.map(sku => ({ ...sku, code: ownCode(draft, sku.code) }));
}

/** All SKUs with a code: the product's code and the SKU's position, or the next free number. */
export function codedSkus(draft: Pick<Draft, 'code' | 'form'>): DraftSku[] {
  const { skus = [] } = draft.form;
  const taken = new Set(skus.map(({ code }) => code));
  return skus.map((sku, index): DraftSku => {
    if (sku.code) return sku;
    let number = index + 1;
    while (taken.has(`${productCode(draft)}-${number}`)) number += 1;
    const code = `${productCode(draft)}-${number}`;
    taken.add(code);
    return { ...sku, code };
  });
}
