import type {
  BlockingItem,
  ReadinessResult,
  ReadinessSection,
} from '../../../contract/products/plan-readiness.ts';
import { Refusal } from '../../../platform/refusal.ts';

/** Something that a plan relies on. It only has a reason as long as it isn't settled. */
export type Point = [code: string, field: string, reason: string | false | undefined, user_action: string];

export function blockingItems(section: ReadinessSection, points: Point[]): BlockingItem[] {
  return points.flatMap(([code, field, reason, user_action]) =>
    reason ? { code, section, field, reason, user_action } : [],
  );
}

export function readinessOf(
  blocking_items: BlockingItem[],
  rule_evidence: ReadinessResult['rule_evidence'] = {},
  warnings: string[] = [],
): ReadinessResult {
  return { execution_ready: blocking_items.length === 0, blocking_items, warnings, rule_evidence };
}

/** Why a check refuses. Undefined when it passes. */
export function refusalOf(check: () => unknown): string | undefined {
  try {
    check();
    return undefined;
  } catch (error) {
    if (error instanceof Refusal) return error.message;
    throw error;
  }
}
