import type { ProductFact } from '../../contract/preparation.ts';
import { refuse } from '../../platform/refusal.ts';

const MOST_FACTS = 100;

/** Fails when a product has too many facts. Those that were made with its SKUs don't count. */
export function requireFewFacts(facts: readonly ProductFact[]): void {
  if (facts.filter(({ matrix }) => !matrix).length > MOST_FACTS)
    throw refuse(`每个商品最多${MOST_FACTS}条商品事实，请先删除不需要的`, 400);
}
