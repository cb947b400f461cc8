/*
 * Boils the automatic check and the hints down to one listing step through a chain of early
 * returns, so the order of the tests decides what the seller reads. Missing stores, a failed check
 * and an outdated result come first, because errors and warnings count only for a current check.
 * Errors then win over warnings, and advice from the store reviews is joined to the messages.
 */
import { type Draft, type DraftCheck, targetStores } from '../../contract/drafts.ts';
import type { CheckIssue } from '../../contract/readiness/index.ts';
import { type EditorState, everyWarning } from '../builder/draft-editor/index.ts';
import { isAboutImages, isFault, type ListingStep } from './steps.ts';

interface Review extends Pick<EditorState, 'check' | 'checkCurrent'> {
  draft: Draft;
  /** Why the last automatic check has failed. */
  checkFailure: string;
}

/** What the automatic check has found beside the fields. Other steps name those. */
export function reviewStep(
  { draft, check, checkCurrent, checkFailure }: Review,
  hints: CheckIssue[],
): ListingStep {
  const step = { key: 'review', name: '资料审核' } as const;
  if (targetStores(draft.form).length === 0)
    return { ...step, state: 'later', text: '选好店铺后，每次改动都会自动审核' };
  if (checkFailure) return { ...step, state: 'open', text: checkFailure };
  if (!check || !checkCurrent) return { ...step, state: 'working', text: '正在按所选店铺审核…' };
  const faults = hints.filter(isFault);
  // The fields step leaves out faults with the target 'formal', so this step has to list them.
  const others = faults.filter(({ target }) => target === 'formal');
  const warnings = everyWarning(check);
  if (check.errors.length > 0 && faults.every(isAboutImages))
    return { ...step, state: 'later', text: '图片完成后自动审核' };
  if (others.length > 0)
    return {
      ...step,
      state: 'open',
      text: '请先处理：',
      lines: others.map(({ message }) => withAdvice(message, check)),
    };
  if (check.errors.length > 0) return { ...step, state: 'later', text: '前面几步完成后自动审核' };
  if (warnings.length === 0) return { ...step, state: 'done', text: `${check.store_count} 家店铺审核通过` };
  return {
    ...step,
    state: 'warned',
    text: `${warnings.length} 条预警，创建前将一次性确认：`,
    lines: warnings,
  };
}

/** The check may know what settles an error. */
function withAdvice(error: string, { store_reviews }: DraftCheck): string {
  const found = store_reviews.flatMap(({ blocking_items }) => blocking_items);
  // The first item whose reason occurs in the error gives the advice. Without a match, suggestion
  // is undefined and the filter below drops it.
  const { suggestion } = found.find(({ reason }) => error.includes(reason)) ?? {};
  return [error, suggestion].filter(Boolean).join('；');
}
