import type { ProductFact } from '../../../../contract/products/preparation.ts';

/** Where facts of the seller's own come from. */
export const TYPED = '手动填写';

/** What the seller says of the product needs no further confirmation. */
export function typedFact(field: string, value: string): ProductFact {
  return { id: crypto.randomUUID(), field, value, source: TYPED, status: 'confirmed' };
}

/** Where the page keeps the names of the facts that images ask for. */
export function wantedFacts(product: string): string {
  return `facts.wanted:${product}`;
}
