import type { Draft, DraftCheck } from '../listings/drafts.ts';
import { rowsOf, textsOf, trimmed } from './draft-parts.ts';
import { currentCheck, hasPassed, type LastCheck, warningHints } from './formal-check.ts';
import type { CheckIssue, ListingReadiness } from './index.ts';
import { builderSkuIssues } from './skus.ts';

/** What is missing or contradicts itself. A listing can't be created with it. */
export function isFault({ kind }: CheckIssue): boolean {
  return kind === '缺失' || kind === '冲突';
}

/** Everything that is still open, each with the section where the seller can fix it. */
export function builderCheckHints(
  item: Draft,
  readiness: ListingReadiness,
  check?: DraftCheck | null,
  { checkCurrent = false }: Pick<LastCheck, 'checkCurrent'> = {},
): CheckIssue[] {
  const hints = new Map<string, CheckIssue>();
  const add = (hint: CheckIssue) => {
    if (!hints.has(hint.message)) hints.set(hint.message, hint);
  };
  /** Replaces a hint with the same text: an issue also names its field. */
  const replace = (issue: CheckIssue) => {
    hints.delete(issue.message);
    hints.set(issue.message, issue);
  };

  const current = currentCheck({ check, checkCurrent });
  for (const { key, hints: found } of readiness.sections)
    for (const hint of found) {
      // What the check refuses is more than the reminder that the page had for it.
      if (key === 'formal') hints.set(hint.message, hint);
      else add(hint);
    }
  if (current) warningHints(current).forEach(add);
  const errors = textsOf(current?.errors);
  for (const issue of readiness.attributeIssues) {
    // The check also names the stores that require the attribute.
    const message = errors.find(error => error.startsWith(issue.message)) ?? issue.message;
    replace({ ...issue, message });
  }
  const passed = hasPassed(current);
  for (const issue of builderSkuIssues(item).flatMap(({ issues }) => issues)) {
    // The check itself reports codes that are used twice, once for each code.
    if (current && issue.kind === '需确认') continue;
    if (passed && issue.kind === '预警') {
      // The check lists approved warnings, too.
      hints.delete(issue.message);
      replace(approved(issue));
    } else replace(issue);
  }

  if (rowsOf(item.form.skus).some(({ code }) => !trimmed(code)))
    add({
      kind: '可自动处理',
      target: 'sku',
      message: 'SKU编码留空：正式检查时按现有规则生成，无需手工补齐',
    });
  if (rowsOf(item.assets).some(({ category }) => category === 'unused'))
    add({ kind: '建议', target: 'materials', message: '有已停用的图片，不会用于商品' });
  for (const message of textsOf(item.dimension_notices)) add({ kind: '建议', target: 'sku', message });
  return [...hints.values()];
}

function approved(warning: CheckIssue): CheckIssue {
  return { ...warning, kind: '建议', message: `${warning.message}（已确认）` };
}
