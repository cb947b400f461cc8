/*
 * Gives the types of four functions about rule words and hits; each throws as soon as it is
 * called, so callers never get a result.
 */
import type { ProductPlan } from '../../../contract/product-plan.ts';
import type { RuleHit, RuleWords } from '../../../contract/rule-hits.ts';

export function ruleWords(_value: unknown): RuleWords {
  throw new Error('not built yet');
}
export function lawRuleWords(): RuleWords {
  throw new Error('not built yet');
}
export function ruleHits(
  _plan: ProductPlan | undefined,
  _words: unknown,
  _options?: { image_only?: boolean },
): RuleHit[] {
  throw new Error('not built yet');
}
export function blockingRuleHits(_hits: unknown): RuleHit[] {
  throw new Error('not built yet');
}
