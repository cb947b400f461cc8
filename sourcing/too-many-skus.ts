import { MOST_SKUS } from '../contract/limits.ts';
import { type ExpandedRow, type SourcingFindings, specAt } from '../contract/sourcing/preview.ts';

/** The values of a spec whose rows can be taken out, the most frequent ones first. */
export function reductionSuggestions(active: ExpandedRow[]): SourcingFindings['reduction_suggestions'] {
  let excess = active.length - MOST_SKUS;
  if (excess <= 0) return [];
  // Where all rows have the same first value, nothing would be left without it.
  const level = [0, 1, 2].find(level => new Set(active.map(row => specAt(row, level))).size > 1) ?? 0;
  // An object has its whole numbers first and in order, so that of sizes the smallest is suggested.
  const groups = Object.entries(Object.groupBy(active, row => specAt(row, level)));
  const suggestions: SourcingFindings['reduction_suggestions'] = [];
  for (const [value, rows = []] of groups.toSorted(
    ([, one = []], [, other = []]) => other.length - one.length,
  )) {
    if (excess <= 0) break;
    const count = rows.length;
    suggestions.push({ value, count, reason: `移出“${value}”可减少 ${count} 个 SKU` });
    excess -= count;
  }
  return suggestions;
}
