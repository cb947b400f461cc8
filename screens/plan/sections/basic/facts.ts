import type { DraftAttribute } from '../../../../contract/drafts.ts';
import type { ProductFact } from '../../../../contract/preparation.ts';
import type { PlannedJob } from '../../open-product/index.ts';

/** Where facts of the seller's own come from. */
export const TYPED = '手动填写';

/** The fact that only repeats the product's name. */
export const PRODUCT_NAME = 'product-name';

/** The fact with all that the seller has written about the product. */
const WHOLE_TEXT = 'material-text';

/** What the seller says of the product needs no further confirmation. */
export function typedFact(field: string, value: string): ProductFact {
  return { id: crypto.randomUUID(), field, value, source: TYPED, status: 'confirmed' };
}

/** Where the page keeps the names of the facts that images ask for. */
export function wantedFacts(product: string): string {
  return `facts.wanted:${product}`;
}

/** Confirmed facts that can be the value of an attribute. */
export function knownProperties({ preparation }: PlannedJob): DraftAttribute[] {
  return (preparation.facts ?? [])
    .filter(({ id, status, matrix }) => {
      return status === 'confirmed' && !matrix && id !== PRODUCT_NAME && id !== WHOLE_TEXT;
    })
    .map(({ field, value }) => ({ name: field, value }));
}
