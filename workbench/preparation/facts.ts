import { randomUUID } from 'node:crypto';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { refuse } from '../../platform/refusal.ts';

const MOST_FACTS = 100;

/** Fails when a product has too many facts. Those that were made with its SKUs don't count. */
export function requireFewFacts(facts: readonly ProductFact[]): void {
  if (facts.filter(({ matrix }) => !matrix).length > MOST_FACTS)
    throw refuse(`每个商品最多 ${MOST_FACTS} 条商品事实，请先移除不需要的`, 400);
}

/** What a file or a record says about the product. The seller has to confirm it. */
export function candidateFacts(fields: Record<string, unknown>, source: string): ProductFact[] {
  return Object.entries(fields).map(([field, value]) => ({
    id: randomUUID(),
    field,
    value: typeof value === 'string' ? value : JSON.stringify(value),
    source,
    status: 'pending',
  }));
}
