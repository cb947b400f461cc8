import { count, requiredText } from '../../contract/payload.ts';
import type { SkuCopyCandidate, SkuCopyOrder } from '../../contract/sku-copy.ts';
import { type LengthBudget, count as lengthOf } from '../../contract/sop-sku-limits.ts';
import { modelProposal } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';

/** The short ones are for texts with hardly any room left. */
const PREFIXES = ['优选', '精选', '实用', '新', '优', '精'];
const SUFFIXES = ['款', '装', '套'];

const BEFORE = PREFIXES.map(prefix => ({ prefix, suffix: '' }));
const BEHIND = SUFFIXES.map(suffix => ({ prefix: '', suffix }));
const AROUND = SUFFIXES.flatMap(suffix => PREFIXES.map(prefix => ({ prefix, suffix })));

/** Suggests words that fit every product. There are fewer than requested when no others fit into the texts. */
export function suggestSkuCopy(
  order: SkuCopyOrder,
  sidecar: Sidecar,
): Promise<{ candidates: SkuCopyCandidate[] }> {
  findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const { context, request } = order;
  const candidates = candidatesAt(request.position)
    .filter(candidate => fits(candidate, context.length_budget))
    .slice(0, count(request, 'candidate_count', 3));
  return modelProposal({ candidates }, sidecar);
}

function candidatesAt(position: SkuCopyOrder['request']['position']): SkuCopyCandidate[] {
  if (position === 'suffix') return BEHIND;
  // Where there is no room on both sides, a word on one of them is better than none.
  return position === 'both' ? [...AROUND, ...BEFORE, ...BEHIND] : BEFORE;
}

function fits({ prefix, suffix }: SkuCopyCandidate, budget: LengthBudget): boolean {
  const { method, remaining, platform_rule, platform_remaining } = budget;
  const added = prefix + suffix;
  const platformLength = platform_rule ? lengthOf(added, platform_rule.method) : 0;
  return lengthOf(added, method) <= remaining && platformLength <= (platform_remaining ?? 0);
}
